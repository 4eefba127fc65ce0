import { watchForSleep } from '@/common/sleep-watch';
import type { UvPrinter } from '../uv-printer';
import { watchPlate } from './plate-watch';

/** The phone has slept since the user ordered the print. */
export const SLEPT = 'device.pv220.start_dropped_asleep';
/** The heads are sent to the height of what was measured. */
export const OPENED = 'device.pv220.start_dropped_opened';

/** Watches, while a print is on its way, for what keeps it from beginning by itself. */
export function watchObstacles(ext: Pick<UvPrinter, 'deviceInfo'>, isTouched: boolean) {
  let hasSlept = false;
  const sleepWatch = watchForSleep(() => {
    hasSlept = true;
  });
  const plate = watchPlate(ext, isTouched);
  return {
    /** Behind another print it waits for its turn, and the printer is opened for that one. */
    find(isNext: boolean): string | undefined {
      sleepWatch.check();
      if (hasSlept) return SLEPT;
      return isNext && plate.isTouched ? OPENED : undefined;
    },
    end() {
      sleepWatch.end();
      plate.end();
    },
  };
}
