import { cancelMeasureMode, finishMeasureMode, noteOpenMode } from '../calibration/open-mode';
import { tell } from '../gates/height-rules';
import { motionSpeedLimits } from '../model/limits';
import { absoluteMoveAndWait } from '../motion/absolute-move';
import { clearRangingScan } from '../state/device-state';
import type { UvPrinter } from '../uv-printer';

/** Where the plate can be reached, in mm. */
const PARKED_Y = -100;

/**
 * Runs a scan in the printer's measuring mode, and leaves the mode however that ends. Nothing moves after a cancel, with
 * an open lid or without a link; there the next connection ends the mode.
 */
export async function withMeasureMode<T>(
  ext: UvPrinter,
  signal: AbortSignal,
  scan: () => Promise<T>,
): Promise<T> {
  signal.throwIfAborted();
  noteOpenMode(ext, 'Measure');
  ext.inMeasureSession = true;
  try {
    await tell(ext, 'startMeasure');
    signal.throwIfAborted();
    const result = await scan();
    signal.throwIfAborted();
    await finishMeasureMode(ext);
    return result;
  } catch (error) {
    if (!signal.aborted) await park(ext);
    await cancelMeasureMode(ext);
    throw error;
  } finally {
    ext.inMeasureSession = false;
    clearRangingScan(ext);
  }
}

async function park(ext: UvPrinter): Promise<void> {
  try {
    await absoluteMoveAndWait(ext, { y: PARKED_Y, f: motionSpeedLimits.LIMIT_SPEED_2400 });
  } catch (error) {
    ext.logWarn('[pv220][capture] the plate stays where it is', error);
  }
}
