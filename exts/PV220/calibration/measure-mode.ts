import { failureRecord } from '@/common/failure-text';
import { TakenOverError } from '../motion/cancellation';
import type { UvPrinter } from '../uv-printer';
import { finishMode, leaveMode, openMode } from './borrowed-states';
import { runInMode } from './run-in-mode';

const TAG = '[pv220][measure-mode]';

/** Older firmware measures without this mode, and doesn't know the order. */
async function startMeasureMode(ext: UvPrinter): Promise<void> {
  try {
    await ext.apis!.startMeasure();
  } catch (error) {
    ext.logWarn('[pv220][check]', 'startMeasure', failureRecord(error));
  }
}

async function cancelMeasureMode(ext: UvPrinter): Promise<boolean> {
  try {
    await leaveMode(ext, 'Measure');
    return true;
  } catch (error) {
    ext.logWarn(TAG, 'cancelMeasure failed', error);
    return false;
  }
}

async function finishMeasureMode(ext: UvPrinter): Promise<boolean> {
  try {
    await finishMode(ext, 'Measure');
    return true;
  } catch (error) {
    ext.logWarn(TAG, 'finishMeasure failed, falling back to cancel', error);
    return cancelMeasureMode(ext);
  }
}

/**
 * Runs a scan in the printer's measuring mode, and leaves the mode however the scan ends. If the link is lost, that is done
 * after the next connection. `onFailure` may still move the head. It isn't called after a cancel, as the user may already be
 * reaching into the printer.
 */
export async function withMeasureMode<T>(
  ext: UvPrinter,
  signal: AbortSignal,
  scan: () => Promise<T>,
  onFailure?: () => Promise<void>,
): Promise<T> {
  signal.throwIfAborted();
  return runInMode(
    ext,
    openMode(ext, 'Measure', () => startMeasureMode(ext)),
    {
      async work() {
        signal.throwIfAborted();
        const result = await scan();
        signal.throwIfAborted();
        return result;
      },
      finish: () => finishMeasureMode(ext),
      async cancel() {
        if (signal.reason instanceof TakenOverError) return true;
        if (!signal.aborted) await onFailure?.();
        return cancelMeasureMode(ext);
      },
    },
  );
}
