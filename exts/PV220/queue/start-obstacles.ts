import { watch } from 'vue';
import { watchForSleep } from '@/common/sleep-watch';
import { LINK_LOST_KEY } from '../calibration/failures';
import { isLanLost } from '../calibration/run-alone';
import type { UvPrinter } from '../uv-printer';
import { watchPlate } from './plate-watch';

/** The phone has slept since the user ordered the print. */
export const SLEPT = 'device.pv220.start_dropped_asleep';
/** The heads are sent to the height of what was measured. */
export const OPENED = 'device.pv220.start_dropped_opened';
/** Who turns to another machine ends the measurement, too. */
export const INTERRUPTED = 'device.pv220.start_dropped_interrupted';

/**
 * For a print or a move of which the printer has nothing yet: after a sleep of the phone or a loss of power somebody may have
 * a hand in the printer.
 */
export function watchForLapse(ext: Pick<UvPrinter, 'deviceInfo'>, onLapse = () => {}) {
  let lapse: string | undefined;
  const note = (reason: string) => {
    lapse ??= reason;
    onLapse();
  };
  const sleepWatch = watchForSleep(() => note(SLEPT));
  const endLink = watch(
    () => isLanLost(ext),
    (isLost) => isLost && note(LINK_LOST_KEY),
    { flush: 'sync' },
  );
  return {
    /** What the user is told. */
    find(): string | undefined {
      sleepWatch.check();
      return lapse;
    },
    end() {
      sleepWatch.end();
      endLink();
    },
  };
}

/** Watches, while a print is on its way, for what keeps it from beginning by itself. */
export function watchObstacles(
  ext: Pick<UvPrinter, 'deviceInfo'>,
  { isTouched, isRoll }: { isTouched: boolean; isRoll: boolean },
) {
  let wasLost = false;
  const sleepWatch = watchForSleep();
  const plate = watchPlate(ext, isTouched);
  // Nobody hears of a lid that is opened meanwhile. A roll stays.
  const endLink = watch(
    () => isLanLost(ext) && !isRoll,
    (isLost) => {
      wasLost ||= isLost;
    },
    { immediate: true, flush: 'sync' },
  );
  return {
    /** Behind another print it waits for its turn, and the printer is opened for that one. */
    find(isNext: boolean): string | undefined {
      if (sleepWatch.hasSlept) return SLEPT;
      if (!isNext) return undefined;
      return plate.isTouched ? OPENED : wasLost ? LINK_LOST_KEY : undefined;
    },
    end() {
      sleepWatch.end();
      plate.end();
      endLink();
    },
  };
}
