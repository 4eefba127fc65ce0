/*
 * Levels the plate in a loop of scan, evaluation and screw turn, and returns the resulting tilt as
 * a motor command for the settings. runBasePlateLevelingPhase checks the plate, reads the tilt in
 * use, lets `level` add the measured changes to it, checks the sum and homes Z. The steps build on
 * each other: the algorithm's lastResult goes back to it with the next picture, and a new picture
 * is taken only after the screws have settled.
 */
import { askAgainIfEmpty, askTwice, pause } from '@/common/timing';
import {
  CALIBRATION_MOVE_SPEED,
  FINISHED,
  LEVELING_SCAN,
  MAX_PLATE_TILT,
  MAX_SCANS,
  SCREW_SETTLE_MS,
} from '../../model/calibration-constants';
import { absoluteMoveAndWait } from '../../motion/absolute-move';
import { unlessAborted } from '../../motion/cancellation';
import { MotionErrorCode } from '../../motion/device-control';
import { resolveComScanConfig } from '../../scan/com-scan-config';
import { CisProcessMode } from '../../scan/scan-modes';
import { InitCaliError, InitCaliErrorCode } from './init-errors';
import type { InitPrinter } from './init-printer';
import { assertSmallPlate, scanPlate } from './plate-scan';
import { clearScans, invokeInitCalibrationAlgo, saveInitCalibrationImage } from './read-scan';

const TAG = '[pv220][init-calibration][leveling]';
const MAIN_BOARD = 2;

/** What the algorithm says about the plate's tilt, and what to do about it. */
interface LevelingResult {
  levelingFinish?: number;
  /**
   * Not interpreted here, just handed back to the algorithm in the next round.
   */
  lastResult?: unknown;
  /** Degrees. */
  motionCaliZPlaneDegreeChange?: number;
  /**
   * With levelingStep it forms the order for the screw. Both are used only while the levelling is
   * unfinished.
   */
  screwId?: number;
  levelingStep?: number;
}

/** The printer stores the tilt of its plate as the command for its motors. */
const toCommand = (degree: string) => `M2919 S${degree}`;

/**
 * Reads 'M2919 S-0.125' as -0.125. A missing setting or a text without such a number gives
 * undefined, which stays distinct from a stored tilt of 0.
 */
function readDegree(command: unknown): number | undefined {
  const [, degree] = /M2919\s+S(-?\d+(?:\.\d+)?)/.exec(String(command ?? '')) ?? [];
  return degree === undefined ? undefined : Number(degree);
}

/**
 * The measured tilt is added to the one that the printer uses now. It is read anew, as another phone may have levelled the
 * plate since this phone has connected.
 */
async function readStartDegree(ext: InitPrinter): Promise<number> {
  const known = await askAgainIfEmpty(async () => {
    const settings = await ext.getDeviceConfig(['motionCaliZPlaneDegree']);
    if (settings) return readDegree(settings.motionCaliZPlaneDegree);
    const text = `${TAG} the printer does not tell the tilt that it goes by`;
    throw new InitCaliError(InitCaliErrorCode.CALIB_DATA_UNAVAILABLE, text);
  });
  if (known !== undefined) return known;
  // With no readable tilt, the printer is set to 0.0 first, so that it and the sum start from the
  // same value.
  await askTwice(() => ext.setDeviceConfig({ motionCaliZPlaneDegree: toCommand('0.0') }));
  return 0;
}

/** Turns the plate's screws until it is level. Answers the plate's tilt against the motors' axes, in degrees. */
async function level(ext: InitPrinter, signal: AbortSignal, startDegree: number): Promise<number> {
  const config = await resolveComScanConfig(ext, 'getLeveling', LEVELING_SCAN);
  await absoluteMoveAndWait(ext, { y: 0, z: 0, f: CALIBRATION_MOVE_SPEED }, signal);
  await absoluteMoveAndWait(ext, { ...config.scanPosition, f: config.zAxisSpeed }, signal);
  let degree = startDegree;
  // The first round has no earlier result, and sends 0 in its place.
  let lastResult: unknown = 0;
  for (let iteration = 0; iteration < MAX_SCANS; iteration++) {
    const scanFailed = InitCaliErrorCode.LEVELING_SCAN_FAILED;
    await scanPlate(ext, signal, { config, iteration, skipXAxisReset: true, tag: TAG, scanFailed });
    // Padded to two digits, so that the names 00, 01 up to 10 sort in the order of the scans.
    await saveInitCalibrationImage(ext, `${String(iteration).padStart(2, '0')}.jpeg`);
    const result = await invokeInitCalibrationAlgo<LevelingResult>(
      ext,
      CisProcessMode.BASE_PLATE_LEVELING_CALIBRATION,
      { lastResult },
      { errorCode: InitCaliErrorCode.LEVELING_ALGO_FAILED },
    );
    signal.throwIfAborted();
    lastResult = result.lastResult;
    // Added before the check for the end, so that the last round's change counts too. From 0.1,
    // changes of 0.05 and -0.02 give 0.13; a missing change counts as 0.
    degree += Number(result.motionCaliZPlaneDegreeChange ?? 0);
    ext.logInfo(`${TAG} iteration result`, { iteration, result, degree });
    if (result.levelingFinish === FINISHED) return degree;
    const cmd = `M2924 T${result.screwId} D${result.levelingStep}`;
    await ext.apis!.passthroughMCode({ params: { dest: MAIN_BOARD, cmd } });
    await pause(SCREW_SETTLE_MS);
    // The pause doesn't listen to the signal, so a cancel during it is noticed here, before the
    // next scan.
    signal.throwIfAborted();
  }
  const text = `${TAG} exceeded ${MAX_SCANS} iterations`;
  throw new InitCaliError(InitCaliErrorCode.LEVELING_MAX_ITERATIONS, text);
}

export async function runBasePlateLevelingPhase(
  ext: InitPrinter,
  signal: AbortSignal,
): Promise<Record<string, unknown>> {
  await assertSmallPlate(ext, TAG, InitCaliErrorCode.LEVELING_BOARD_NOT_DETECTED);
  await clearScans(ext);
  const degree = await level(ext, signal, await readStartDegree(ext));
  // Written as a negation so that NaN, from a change that is no number, is refused as well.
  if (!(Math.abs(degree) <= MAX_PLATE_TILT)) {
    const range = `[${-MAX_PLATE_TILT}, ${MAX_PLATE_TILT}]`;
    const text = `${TAG} motionCaliZPlaneDegree ${degree} out of range ${range}`;
    throw new InitCaliError(InitCaliErrorCode.LEVELING_OUT_OF_RANGE, text);
  }
  const { success, reason, errCode } = await unlessAborted(ext.deviceControl.homeAxis('z', signal), signal);
  // A plate that already stands at its reset position counts as homed.
  if (!success && errCode !== MotionErrorCode.AT_RESET_POSITION) {
    throw new InitCaliError(InitCaliErrorCode.UNKNOWN, `${TAG} Z home failed: ${reason}`);
  }
  return { motionCaliZPlaneDegree: toCommand(degree.toFixed(3)) };
}
