import { onScopeDispose } from 'vue';
import { sayNotStopped } from '../calibration/calibration-mode';
import { runAlone } from '../calibration/run-alone';
import type { UvPrinterExt } from '../device/uv-printer-ext';
import { stopByMode } from '../motion/stop-by-mode';
import { clearRangingScan } from '../state/device-state';
import type { UvPrinter } from '../uv-printer';

const TAG = '[pv220][debug]';

/** After a single height measurement the printer would look busy for good. */
async function showState(ext: UvPrinter): Promise<void> {
  clearRangingScan(ext);
  await ext.apis!.syncDeviceState({ data: {} }).catch((error) => ext.logError(TAG, 'syncDeviceState', error));
}

/**
 * Runs a step that moves the head. It doesn't begin with an open lid or while something else moves the head, and an opened
 * lid stops it.
 */
export async function runMove<T>(ext: UvPrinter, move: (signal: AbortSignal) => Promise<T>): Promise<T> {
  if (ext.runs.isUnderWay()) throw new Error(ext.formatMsg('device.pv220.calibrating'));
  return runAlone(ext, TAG, async (signal) => {
    let stopped: Promise<unknown> | undefined;
    signal.addEventListener('abort', () => {
      stopped = stopByMode(ext, TAG).catch(() => undefined);
    });
    try {
      return await move(signal);
    } finally {
      await stopped;
      await showState(ext);
    }
  });
}

/** Once the page is closed, nobody could stop the head any more. */
export function stopOnLeaving(ext: UvPrinterExt, isMoving = () => ext.runs.isUnderWay(TAG)): void {
  onScopeDispose(async () => {
    if (!isMoving()) return;
    const { success } = await ext.deviceCtrlStopMove();
    if (!success) sayNotStopped(ext, 'device.pv220.motion_not_stopped');
  });
}
