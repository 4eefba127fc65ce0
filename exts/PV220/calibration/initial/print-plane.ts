/*
 * Measures the plate's height, lifts the plate until the algorithm finds the picture sharp, and
 * turns the final height into the distance between sensor line and heads. runPrintPlaneHeightPhase
 * takes the base height and the stored offset first, as distanceAt needs both, and findSharpPlane
 * uses that function to check a height before moving there. The accepted distance goes into the
 * device info and is returned. Saving the base height and syncing the calibration data are side
 * steps whose failure doesn't stop the phase.
 */
import { isFilled } from '@/common/records';
import { pause } from '@/common/timing';
import { readOffsets } from '../../api/answers';
import {
  CALIBRATION_MOVE_SPEED,
  FINISHED,
  FIRST_PLANE_LIFT,
  FIRST_SCORE,
  HEAD_DISTANCE,
  HEIGHT_SETTLE_MS,
  MAX_SCANS,
  PLANE_DISTANCES,
  PRINT_PLANE_SCAN,
} from '../../model/calibration-constants';
import { AxisLimits, Z_ZERO } from '../../model/limits';
import { absoluteMoveAndWait } from '../../motion/absolute-move';
import { isCancellation } from '../../motion/cancellation';
import { scanZAxisLiftHeight } from '../../motion/lift-height';
import { formatErrorDetail } from '../../motion/motion-error';
import { type ComScanConfig, resolveComScanConfig } from '../../scan/com-scan-config';
import { CisProcessMode } from '../../scan/scan-modes';
import { failAs } from '../failures';
import { InitCaliError, InitCaliErrorCode } from './init-errors';
import type { InitPrinter } from './init-printer';
import { assertSmallPlate, scanPlate } from './plate-scan';
import { clearScans, invokeInitCalibrationAlgo, saveInitCalibrationImage } from './read-scan';

const TAG = '[pv220][init-calibration][print-plane]';

interface SharpnessResult {
  printplaneZFinish?: number;
  /**
   * Added to the current height to get the next one.
   */
  zStep?: number;
  score?: unknown;
}

/** Tries twice, as the plate may still have been moving. */
async function measurePlate(ext: InitPrinter, signal: AbortSignal): Promise<number> {
  const measure = async () => {
    // Inside the measurement, so that the second try waits for the plate too.
    await pause(HEIGHT_SETTLE_MS);
    const { z_coord } = await scanZAxisLiftHeight(ext, { signal });
    // Without this check, a reading that is no number would spread into every distance worked out
    // from the base.
    if (Number.isFinite(z_coord)) return z_coord;
    const text = `${TAG} lift height data unavailable`;
    throw new InitCaliError(InitCaliErrorCode.PRINT_PLANE_MEASURE_FAILED, text);
  };
  try {
    return await measure().catch((error) => {
      if (isCancellation(error)) throw error;
      // The error may merely follow from a cancel, and then no second measurement may start.
      signal.throwIfAborted();
      ext.logWarn(`${TAG} base measure failed, retry once after settle wait`, error);
      return measure();
    });
  } catch (error) {
    // Cancels and errors that have their code pass unchanged; anything else is wrapped, so that
    // the user gets the text about the height.
    if (isCancellation(error) || error instanceof InitCaliError) throw error;
    const text = `${TAG} height measurement failed: ${formatErrorDetail(error)}`;
    throw new InitCaliError(InitCaliErrorCode.PRINT_PLANE_MEASURE_FAILED, text);
  }
}

/** Stores something that the calibration doesn't depend on: a failure is only logged. */
async function attempt<T>(ext: InitPrinter, failure: string, step: () => Promise<T>): Promise<T | undefined> {
  try {
    // The await is needed: without it a rejected promise would leave the function past the catch.
    return await step();
  } catch (error) {
    ext.logError(`${TAG} ${failure}`, error);
    return undefined;
  }
}

interface PlaneSearch {
  config: ComScanConfig;
  start: number;
  /** The distance from the sensor's line to the heads that this height of the plate would mean. */
  distanceAt(z: number): number;
}

/** Lifts the plate step by step to the height at which the sensor sees it sharply. */
async function findSharpPlane(
  ext: InitPrinter,
  signal: AbortSignal,
  { config, start, distanceAt }: PlaneSearch,
): Promise<number> {
  let z = start;
  let score: unknown = FIRST_SCORE;
  for (let iteration = 0; iteration < MAX_SCANS; iteration++) {
    // Repeated in each round, as z has just been changed by a step that the algorithm chose.
    assertReachable(z, distanceAt(z));
    await absoluteMoveAndWait(ext, { z, f: CALIBRATION_MOVE_SPEED }, signal);
    const scanFailed = InitCaliErrorCode.PRINT_PLANE_SCAN_FAILED;
    await scanPlate(ext, signal, { config, iteration, tag: TAG, scanFailed });
    await saveInitCalibrationImage(ext, `${z.toFixed(2)}.jpeg`);
    const result = await invokeInitCalibrationAlgo<SharpnessResult>(
      ext,
      CisProcessMode.PRINT_PLANE_HEIGHT_CALIBRATION,
      { score },
      { errorCode: InitCaliErrorCode.PRINT_PLANE_ALGO_FAILED },
    );
    signal.throwIfAborted();
    const { printplaneZFinish, zStep } = result;
    ext.logInfo(`${TAG} iteration result`, { printplaneZFinish, zStep, z });
    // This is the height at which the sharp picture was taken, with no further step added.
    if (printplaneZFinish === FINISHED) return z;
    score = result.score;
    // A missing step makes z NaN, which assertReachable refuses in the next round before the plate
    // moves.
    z += Number(zStep);
  }
  const text = `${TAG} exceeded ${MAX_SCANS} iterations`;
  throw new InitCaliError(InitCaliErrorCode.PRINT_PLANE_MAX_ITERATIONS, text);
}

/** To be called before the move: the plate must not be pressed against the heads. */
function assertReachable(z: number, distance: number): void {
  const { max } = AxisLimits.Z_AXIS;
  // The negated form also catches NaN, for which `z > max` would be false.
  if (!(z <= max)) {
    const text = `${TAG} Z ${z} exceeds max ${max}`;
    throw new InitCaliError(InitCaliErrorCode.PRINT_PLANE_Z_EXCEEDED, text);
  }
  // Only the upper bound is checked on the way. The distance grows with z, so a low start may
  // still climb into the range; the lower bound is checked on the final height.
  if (distance > HEAD_DISTANCE.max) failOutOfRange(distance);
}

function failOutOfRange(distance: number): never {
  const { min, max } = HEAD_DISTANCE;
  const text = `${TAG} linearToHeadDistance ${distance} out of range [${min}, ${max}]`;
  throw new InitCaliError(InitCaliErrorCode.PRINT_PLANE_OUT_OF_RANGE, text);
}

/** From now on, prints and scans use the new distance. */
function updateOffsets(ext: InitPrinter, distance: number): void {
  // Works on a copy with the new distance in it, so the device info stays untouched if the offsets
  // can't be derived.
  const offsets = readOffsets({ ...ext.deviceInfo, linearToHeadDistance: distance });
  if (isFilled(offsets)) ext.updateDeviceInfo(offsets);
  else ext.logWarn(`${TAG} skip derived offset patch: bestPrintHeight/bestScanHeight not cached`);
}

/** Finds how far the heads are from the sensor's line. */
export async function runPrintPlaneHeightPhase(
  ext: InitPrinter,
  signal: AbortSignal,
): Promise<Record<string, unknown>> {
  await assertSmallPlate(ext, TAG, InitCaliErrorCode.PRINT_PLANE_BOARD_NOT_DETECTED);
  await clearScans(ext);
  const { calibDataManager } = ext;
  const config = await resolveComScanConfig(ext, 'getPrintPlaneZ', PRINT_PLANE_SCAN);
  await absoluteMoveAndWait(ext, { z: Z_ZERO, f: CALIBRATION_MOVE_SPEED }, signal);
  await absoluteMoveAndWait(ext, { ...config.scanPosition, f: config.zAxisSpeed }, signal);
  // Measured at the scan position, before any lift: the later heights are counted from here.
  const base = await measurePlate(ext, signal);
  ext.logInfo(`${TAG} base plate height measured`, base);
  await attempt(ext, 'persist initHeightMeasureZ failed', () => calibDataManager.setInitHeightMeasureZ(base));
  // Unlike the base height's storage, this value is required, so a failure to read it ends the
  // phase.
  const offset = await failAs(
    (detail) => new InitCaliError(InitCaliErrorCode.CALIB_DATA_UNAVAILABLE, detail),
    () => calibDataManager.getCisToPrintheadDistOffset(),
  );
  const { focus, measured } = PLANE_DISTANCES;
  // With base 10, focus 5, offset 0.1 and measured 3, a z of 12 would give 12 - 10 + 5 + 0.1 - 3 =
  // 4.1. Rounding to three decimals removes the noise of floating point sums.
  const distanceAt = (z: number) => Math.round((z - base + focus + offset - measured) * 1000) / 1000;
  const finalZ = await findSharpPlane(ext, signal, { config, start: base + FIRST_PLANE_LIFT, distanceAt });
  const linearToHeadDistance = distanceAt(finalZ);
  // Also stops a NaN distance, which the comparison with the maximum lets through.
  if (!(linearToHeadDistance >= HEAD_DISTANCE.min)) failOutOfRange(linearToHeadDistance);
  // Must follow the range check, as later prints would go by a refused distance otherwise.
  updateOffsets(ext, linearToHeadDistance);
  await attempt(ext, 'sync comCalibData to device failed', () => calibDataManager.syncComCalibDataToDevice());
  ext.logInfo(`${TAG} done`, { finalZ, base, linearToHeadDistance, offset });
  return { linearToHeadDistance };
}
