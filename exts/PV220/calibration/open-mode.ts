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
const RETRY_MS = 5000;

const keyOf = ({ instanceId }: UvPrinter) => `openMode:${instanceId}`;

/** Belongs ahead of the request: whatever ends the app or the link, the next connection ends the mode. */
export const noteOpenMode = (ext: UvPrinter, mode: OpenMode) => ext.storage.set(keyOf(ext), mode);
export const forgetOpenMode = (ext: UvPrinter) => ext.storage.set(keyOf(ext), '');

/** Without an answer the printer may still be in it, and the next connection ends it. */
export async function cancelOpenMode(ext: UvPrinter, mode: OpenMode): Promise<void> {
  await haltHead(ext, endings[mode]);
  forgetOpenMode(ext);
}

const retries = new WeakMap<object, ReturnType<typeof setTimeout>>();

/** A printer that stays in the mode refuses everything else. */
export function cancelModeLater(ext: UvPrinter): void {
  clearTimeout(retries.get(ext));
  retries.set(
    ext,
    setTimeout(() => endAbandonedMode(ext), RETRY_MS),
  );
}

/** Older firmware doesn't know the mode. */
export async function cancelMeasureMode(ext: UvPrinter): Promise<void> {
  try {
    await cancelOpenMode(ext, 'Measure');
  } catch (error) {
    ext.logWarn(TAG, 'cancelMeasure failed', error);
    cancelModeLater(ext);
  }
}

export async function finishMeasureMode(ext: UvPrinter): Promise<void> {
  try {
    await ext.apis!.finishMeasure();
    forgetOpenMode(ext);
  } catch (error) {
    ext.logWarn(TAG, 'finishMeasure failed, falling back to cancel', error);
    await cancelMeasureMode(ext);
  }
}

/** When the link was lost in the middle of a calibration or a scan, or the printer has refused to end it. */
export async function endAbandonedMode(ext: UvPrinter): Promise<void> {
  const mode = ext.storage.get<OpenMode | ''>(keyOf(ext), '');
  const isInUse = () => isRunUnderWay(ext) || ext.inCalibrationSession || ext.inMeasureSession;
  if (!mode || !Object.hasOwn(endings, mode) || isInUse() || ext.isDeviceDisconnected()) return;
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
    cancelModeLater(ext);
  }
}
