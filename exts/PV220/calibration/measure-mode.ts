import { failureRecord } from '@/common/failure-text';
import type { UvPrinter } from '../uv-printer';
import { cancelMeasureMode, finishMeasureMode, noteOpenMode } from './open-mode';

/** Older firmware measures without being told. */
async function startMeasureMode(ext: UvPrinter): Promise<void> {
  try {
    await ext.apis!.startMeasure();
  } catch (error) {
    ext.logWarn('[pv220][check]', 'startMeasure', failureRecord(error));
  }
}

/**
 * Runs a scan in the printer's measuring mode, and leaves the mode however that ends; without a link the next connection
 * does. `onFailure` may still move the head: nothing has been cancelled, and nobody reaches into the printer.
 */
export async function withMeasureMode<T>(
  ext: UvPrinter,
  signal: AbortSignal,
  scan: () => Promise<T>,
  onFailure?: () => Promise<void>,
): Promise<T> {
  signal.throwIfAborted();
  noteOpenMode(ext, 'Measure');
  try {
    await startMeasureMode(ext);
    signal.throwIfAborted();
    const result = await scan();
    signal.throwIfAborted();
    await finishMeasureMode(ext);
    return result;
  } catch (error) {
    if (!signal.aborted) await onFailure?.();
    await cancelMeasureMode(ext);
    throw error;
  }
}
