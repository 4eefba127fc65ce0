/*
 * Scans the parallel light at its fixed position with the default exposure, and has the algorithm
 * work out the X position from the picture. The result is returned as measureXPos, the name under
 * which runHdrPhase looks up where to place the head. The exposure is borrowed for the scan alone:
 * `keep` is not called, so the former powers return on success as well.
 */
import { DEFAULT_EXPOSURE, PARALLEL_LIGHT } from '../../model/calibration-constants';
import { DeviceResultCode } from '../../model/hardware';
import { absoluteMoveAndWait } from '../../motion/absolute-move';
import { rasterParameters } from '../../scan/scan-algorithm';
import { CisProcessMode } from '../../scan/scan-modes';
import { InitCaliError, InitCaliErrorCode } from './init-errors';
import type { InitPrinter } from './init-printer';
import { clearScans, invokeInitCalibrationAlgo, saveInitCalibrationImage } from './read-scan';
import { tryExposures } from './trial-exposure';

const TAG = '[pv220][init-calibration][optical]';

/** Finds where the sensor sees the light beside the plate. */
export async function runOpticalPathPhase(
  ext: InitPrinter,
  signal: AbortSignal,
): Promise<Record<string, unknown>> {
  return tryExposures(ext, async (trial) => {
    await clearScans(ext);
    await absoluteMoveAndWait(ext, { x: PARALLEL_LIGHT.x, f: PARALLEL_LIGHT.speed }, signal);
    await trial.set(DEFAULT_EXPOSURE);
    signal.throwIfAborted();
    const { sta } = await ext.deviceControl.scanParallelLightX({ signal });
    // A cancel is reported as such, before the scan's result could turn it into a failed scan.
    signal.throwIfAborted();
    if (sta !== DeviceResultCode.SUCCESS) {
      throw new InitCaliError(InitCaliErrorCode.OPTICAL_SCAN_FAILED, `${TAG} parallel light X scan failed`);
    }
    await saveInitCalibrationImage(ext, '1.jpeg');
    const errorCode = InitCaliErrorCode.OPTICAL_ALGO_FAILED;
    const { xPos, noiseFloor } = await invokeInitCalibrationAlgo<{ xPos?: unknown; noiseFloor?: unknown }>(
      ext,
      CisProcessMode.OPTICAL_PATH_CALIBRATION,
      rasterParameters(ext),
      { errorCode },
    );
    // Tests the type and not the truth of the value, as 0 is a position too.
    if (typeof xPos !== 'number') throw new InitCaliError(errorCode, `${TAG} xPos is not a number`);
    // Rounds to two decimals: 12.3456 becomes 1234.56, then 1235, then 12.35.
    const measureXPos = Math.round(xPos * 100) / 100;
    ext.logInfo(`${TAG} done`, { measureXPos, noiseFloor });
    return { measureXPos };
  });
}
