import { watch } from 'vue';
import { watchForSleep } from '@/common/sleep-watch';
import { LINK_LOST_KEY } from '../calibration/failures';
import { isLanLost } from '../calibration/run-alone';
import type { UvPrinter } from '../uv-printer';
import { watchPlate } from './plate-watch';

/** The phone has slept since the user ordered the print. */
export const SLEPT = 'device.pv220.start_dropped_asleep';
/** Since the order, something taller may have been put into the printer than was measured, and the heads would strike it. */
export const OPENED = 'device.pv220.start_dropped_opened';
/** The measurement was ended, for example because the user has turned to another machine. */
export const INTERRUPTED = 'device.pv220.start_dropped_interrupted';

/**
 * For a print or a move that has not reached the printer yet: after a sleep of the phone or a power loss, somebody may have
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
    /** The key of what the user is told; undefined when nothing has happened. */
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

/** Watches, while a print is on its way, for anything after which it must not begin by itself. */
export function watchObstacles(
  ext: Pick<UvPrinter, 'deviceInfo'>,
  { isTouched, isRoll }: { isTouched: boolean; isRoll: boolean },
) {
  let wasLost = false;
  const sleepWatch = watchForSleep();
  const plate = watchPlate(ext, isTouched);
  // While the link is lost, nobody hears of an opened lid. A roll stays in place.
  const endLink = watch(
    () => isLanLost(ext) && !isRoll,
    (isLost) => {
      wasLost ||= isLost;
    },
    { immediate: true, flush: 'sync' },
  );
  return {
    /**
     * A print that waits for another one is not affected by the lid, as the printer is opened for the other print anyway.
     */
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
