import { waitForMode } from '../gates/settle';
import { UvDeviceState } from '../model/device-states';
import { type Halt, haltHead } from '../motion/halt-head';
import type { UvPrinter } from '../uv-printer';
import { isRunUnderWay } from './sole-run';

/** Modes that the printer stays in until the app ends them, and how it does. */
const endings = { Calibration: 'cancelCalibration', Measure: 'cancelMeasure' } as const satisfies Readonly<
  Record<string, Halt>
>;
export type OpenMode = keyof typeof endings;

/** What the printer may still be at by itself when the app comes back. */
const passing: readonly string[] = [
  UvDeviceState.MOTION,
  UvDeviceState.SCAN,
  UvDeviceState.MEASURE,
  UvDeviceState.CLEAN,
];

const TAG = '[pv220][calibration-mode]';
const STATE_MS = 5000;

const keyOf = ({ instanceId }: UvPrinter) => `openMode:${instanceId}`;

/** Belongs ahead of the request: whatever ends the app or the link, the next connection ends the mode. */
export const noteOpenMode = (ext: UvPrinter, mode: OpenMode) => ext.storage.set(keyOf(ext), mode);
export const forgetOpenMode = (ext: UvPrinter) => ext.storage.set(keyOf(ext), '');

/** Without an answer the printer may still be in it, and the next connection ends it. */
export async function cancelOpenMode(ext: UvPrinter, mode: OpenMode): Promise<void> {
  await haltHead(ext, endings[mode]);
  forgetOpenMode(ext);
}

/** Older firmware doesn't know the mode. */
export const cancelMeasureMode = (ext: UvPrinter): Promise<void> =>
  cancelOpenMode(ext, 'Measure').catch((error) => ext.logWarn(TAG, 'cancelMeasure failed', error));

export async function finishMeasureMode(ext: UvPrinter): Promise<void> {
  try {
    await ext.apis!.finishMeasure();
    forgetOpenMode(ext);
  } catch (error) {
    ext.logWarn(TAG, 'finishMeasure failed, falling back to cancel', error);
    await cancelMeasureMode(ext);
  }
}

/** After a connection, when the last one was lost in the middle of a calibration or a scan. */
export async function endAbandonedMode(ext: UvPrinter): Promise<void> {
  const mode = ext.storage.get<OpenMode | ''>(keyOf(ext), '');
  const isInUse = () => isRunUnderWay(ext) || ext.inCalibrationSession || ext.inMeasureSession;
  if (!mode || !Object.hasOwn(endings, mode) || isInUse()) return;
  try {
    await ext.apis!.syncDeviceState();
    const isTold = await waitForMode(ext, Boolean, STATE_MS);
    if (!isTold || isInUse()) return;
    // It may be at work for somebody else by now.
    const current = ext.deviceInfo.currentDeviceMode ?? '';
    const isLeftBehind = current === mode || passing.includes(current);
    if (isLeftBehind) await cancelOpenMode(ext, mode);
    else forgetOpenMode(ext);
    ext.logInfo(TAG, 'abandoned mode', { mode, current, isLeftBehind });
  } catch (error) {
    ext.logError(TAG, 'the abandoned mode could not be ended', error);
  }
}
