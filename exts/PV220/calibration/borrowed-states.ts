import { askAgainIfEmpty, askTwice, succeeds } from '@/common/timing';
import { type Borrowed, borrowed } from '@/ext-framework/core/runs/borrowed';
import { waitForMode } from '../checks/settle';
import { DEFAULT_EXPOSURE } from '../model/calibration-constants';
import { UvDeviceState, WORKING_STATUSES } from '../model/device-states';
import { haltHead, leavesOff, notLeftOff } from '../motion/halt-head';
import type { UvPrinter } from '../uv-printer';

/** No calibration and no scan of the plate takes longer than this, in ms. */
const LONGEST = { Calibration: 3_600_000, Measure: 600_000 };
const endings = { Calibration: 'cancelCalibration', Measure: 'cancelMeasure' } as const;
const finishings = { Calibration: 'finishCalibration', Measure: 'finishMeasure' } as const;
/** Modes in which the printer stays until it is told to leave them. Until then it refuses everything else. */
export type OpenMode = keyof typeof endings;
export const isOpenMode = (mode: string): mode is OpenMode => Object.hasOwn(endings, mode);

/** What the printer may still be finishing by itself when the app comes back. */
const passing: readonly string[] = [
  UvDeviceState.MOTION,
  UvDeviceState.SCAN,
  UvDeviceState.MEASURE,
  UvDeviceState.CLEAN,
];
const STATE_MS = 5000;
/** How long a printer may stay in a mode after its end. */
const FINISH_MS = 3000;
/** Between two steps of a run the printer rests for less than this. */
export const ABANDONED_MS = 30_000;
const EXPOSURE = 'cisLinearExposureDpi300';

async function isIn(ext: UvPrinter, mode: OpenMode): Promise<boolean> {
  await ext.apis!.syncDeviceState();
  if (!(await waitForMode(ext, Boolean, STATE_MS)))
    throw new Error('the printer does not tell what it is at');
  const { currentDeviceMode = '' } = ext.deviceInfo;
  const isInMode = currentDeviceMode === mode;
  const isPassing = passing.includes(currentDeviceMode);
  if (Date.now() < ext.modeWatch.ownUntil) return isInMode || isPassing;
  // This may be another phone's run, or a filling by this phone that takes longer than expected. The next check tells.
  if (isPassing && !isInMode) throw new Error(`the printer is at work: ${currentDeviceMode}`);
  return isInMode && !(await waitForMode(ext, (now) => now !== '' && now !== mode, ABANDONED_MS));
}

/** Fails also when the printer has answered but stays in the mode. While it moves its head home, it has left the mode. */
export async function leaveMode(ext: UvPrinter, mode: OpenMode): Promise<void> {
  const road = await haltHead(ext, endings[mode]);
  const isOver = (current: string) => current !== mode && !passing.includes(current);
  // After an answer through the cloud the LAN is silent, and the printer's report of its mode would come that way.
  if (road === 'cloud' || (await leavesOff(ext, isOver))) return;
  const { currentDeviceMode } = ext.deviceInfo;
  if (currentDeviceMode !== UvDeviceState.MOTION) throw notLeftOff(ext, `it stays in ${currentDeviceMode}`);
}

/** A busy printer may confirm the end and stay in the mode, where the next print would wait for ever. So it is told again. */
export async function finishMode(ext: UvPrinter, mode: OpenMode): Promise<void> {
  const finish = () => ext.apis![finishings[mode]]();
  await finish();
  const hasLeft = await waitForMode(ext, (now) => now !== mode, FINISH_MS);
  if (!hasLeft) await succeeds(finish());
}

/** Whether the printer is working, whoever has ordered it. */
const isAtWork = (ext: UvPrinter) =>
  WORKING_STATUSES.includes(ext.deviceInfo.currentStatus) || ext.runs.isUnderWay();

/** `begin` sends the orders that begin the mode, as they differ. */
export const openMode = (ext: UvPrinter, mode: OpenMode, begin?: () => Promise<void>): Borrowed<boolean> =>
  borrowed<boolean>({
    name: mode,
    longestMs: LONGEST[mode],
    isNeeded: () => isAtWork(ext),
    former: () => false,
    current: () => isIn(ext, mode),
    write: (isOn) => (isOn ? begin!() : leaveMode(ext, mode)),
  });

/** The power of the sensor's lights, as the printer keeps it: a text. */
export function sensorExposure(ext: UvPrinter): Borrowed<string> {
  // Asks the printer, as the value that the app knows may be older than the last time it was restored.
  const ask = async () => {
    const settings = await ext.getDeviceConfig([EXPOSURE]);
    if (!settings) throw new Error('the printer does not tell its exposure');
    return (settings[EXPOSURE] as string | undefined) || undefined;
  };
  const read = async () => (await askAgainIfEmpty(ask)) ?? JSON.stringify(DEFAULT_EXPOSURE);
  return borrowed<string>({
    name: EXPOSURE,
    isNeeded: () => isAtWork(ext),
    former: read,
    current: read,
    // A calibration writes dozens of values, and a single lost answer must not end it.
    write: (exposure) => askTwice(() => ext.setDeviceConfig({ [EXPOSURE]: exposure }, { isBorrowed: true })),
  });
}

/** Everything that a run may have left changed in the printer when the link was lost or the app was closed. */
export const borrowedStates = (ext: UvPrinter): Borrowed[] => [
  openMode(ext, 'Calibration'),
  openMode(ext, 'Measure'),
  sensorExposure(ext),
];
