import { borrowed } from '@/ext-framework/core/runs/borrowed';
import { offerToEnd } from '@/ext-framework/core/runs/offer-to-end';
import type { Cm420Ext } from './cm420-ext';
import type { RunningStatus } from './cm420-info';

/** An area photo takes a few minutes, and nothing longer. */
const LONGEST_MS = 600_000;

const MEASURING = 'Measure';

/** Settings of a Gavro that a run changes, and that are restored afterwards. */
export const gavroStates = (ext: Cm420Ext) => ({
  /** The machine only measures in this mode, and takes no job in it. */
  measuringMode: borrowed<boolean>({
    name: 'measuringMode',
    longestMs: LONGEST_MS,
    former: () => false,
    async current() {
      const { state } = (await ext.apis!.getRunningStatus!<RunningStatus | undefined>()) ?? {};
      return state ? state === MEASURING : undefined;
    },
    write: (isOn) => (isOn ? ext.motion.startMeasureDistance() : ext.motion.stopMeasureDistance()),
  }),
  nearLight: borrowed<number>({
    name: 'nearLight',
    former: () => 0,
    write: (brightness) => ext.settings.setFillLight('near', brightness),
  }),
  /** The aiming laser shows where the frame runs. */
  aimingLaser: borrowed<boolean>({
    name: 'aimingLaser',
    former: () => false,
    write: (isOn) => ext.settings.weakLaser(isOn),
  }),
});

/** Ends a measuring mode that this app has left on because its measurement was cut off. The next attempt may be far away. */
export async function endOwedMeasuring(ext: Cm420Ext, state?: string): Promise<boolean> {
  const isOwed = state === MEASURING && ext.runs.owes(gavroStates(ext).measuringMode.name);
  if (isOwed) await ext.runs.settle();
  return isOwed;
}

/** Another phone may have begun the measurement and then left, so the user may end it. */
export function offerToEndMeasuring(ext: Cm420Ext, state?: string): void {
  if (state !== MEASURING) return;
  const end = async () => {
    await ext.motion.stopMeasureDistance();
    await ext.settings.setFillLight('near', 0);
  };
  offerToEnd(ext, end, () => ext.deviceInfo.status?.workStatus === MEASURING);
}
