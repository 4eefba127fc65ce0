import { askAgainIfEmpty, askTwice } from '@/common/timing';
import { type Borrowed, borrowed } from '@/ext-framework/core/runs/borrowed';
import { waitForMode } from '../checks/settle';
import { DEFAULT_EXPOSURE } from '../model/calibration-constants';
import { UvDeviceState, WORKING_STATUSES } from '../model/device-states';
import { haltHead, leavesOff, notLeftOff } from '../motion/halt-head';
import type { UvPrinter } from '../uv-printer';

/** No calibration and no scan of the plate takes longer, in ms. */
const LONGEST = { Calibration: 3_600_000, Measure: 600_000 };
const endings = { Calibration: 'cancelCalibration', Measure: 'cancelMeasure' } as const;
/** Modes that the printer stays in until it is told to leave them: meanwhile it refuses everything else. */
export type OpenMode = keyof typeof endings;
export const isOpenMode = (mode: string): mode is OpenMode => Object.hasOwn(endings, mode);

/** What the printer may still be at by itself when the app comes back. */
const passing: readonly string[] = [
  UvDeviceState.MOTION,
  UvDeviceState.SCAN,
  UvDeviceState.MEASURE,
  UvDeviceState.CLEAN,
];
const STATE_MS = 5000;
/** Between two steps of a run it rests for less. */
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
  // Another phone's run, or a filling of this one that takes longer than expected: the next look tells.
  if (isPassing && !isInMode) throw new Error(`the printer is at work: ${currentDeviceMode}`);
  return isInMode && !(await waitForMode(ext, (now) => now !== '' && now !== mode, ABANDONED_MS));
}

/** Fails also when the printer has answered and stays in the mode. On its way home it has left it. */
export async function leaveMode(ext: UvPrinter, mode: OpenMode): Promise<void> {
  const road = await haltHead(ext, endings[mode]);
  const isOver = (current: string) => current !== mode && !passing.includes(current);
  // Its own report comes by the silent one.
  if (road === 'cloud' || (await leavesOff(ext, isOver))) return;
  const { currentDeviceMode } = ext.deviceInfo;
  if (currentDeviceMode !== UvDeviceState.MOTION) throw notLeftOff(ext, `it stays in ${currentDeviceMode}`);
}

/** Something moves for somebody, whoever has ordered it. */
const isAtWork = (ext: UvPrinter) =>
  WORKING_STATUSES.includes(ext.deviceInfo.currentStatus) || ext.runs.isUnderWay();

/** The orders that begin a mode differ; `begin` sends them. */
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
  // What the app knows of it may be from before it was given back the last time.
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
    // A calibration tries dozens of them.
    write: (exposure) => askTwice(() => ext.setDeviceConfig({ [EXPOSURE]: exposure }, { isBorrowed: true })),
  });
}

/** All that a run may have left in the printer when the link was lost or the app closed. */
export const borrowedStates = (ext: UvPrinter): Borrowed[] => [
  openMode(ext, 'Calibration'),
  openMode(ext, 'Measure'),
  sensorExposure(ext),
];
