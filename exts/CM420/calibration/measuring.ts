import { failureText } from '@/common/failure-text';
import { sleep } from '@/common/timing';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { round3 } from '@/gcode/job/element-values';
import { gavroStates } from '../device/borrowed-states';
import type { Cm420Ext } from '../device/cm420-ext';
import { assertInReach, type Measurement, type Point } from '../device/motion';
import { requireProcessHead } from '../device/order-checks';
import { throwIfCanceled } from '../device/user-operation';
import { headOf, isInkjetHead, isLaserHead } from '../heads';
import { maxZDistance, readHeadCalibration } from './head-calibration';

export interface Diagnosis {
  variant: 'ok' | 'nozzle' | 'zAxisOptic' | 'objectTooThick';
  code: number;
}

/** Lengths in mm. */
export interface MeasureResult extends Measurement {
  thickness: number;
  diagnosis: Diagnosis;
}

const OK: Diagnosis = { variant: 'ok', code: 0 };
const DEFAULT_POINT: Point = { x: 100, y: 100 };
/** The ink cap keeps the tip this far above the material, in mm. */
const CAP_HEIGHT = 9.3;
/** How far below the bed the tip may seem to reach, in mm. Beyond that the reading is wrong, and doesn't mean thin material. */
const BELOW_BED = 10;
const LIFT = { inkjet: 20, laser: 25 };
const SETTLE_MS = 300;

/** What the measured distance says about the machine, for the hint of the native screens. */
export function diagnose(distance: number, mode: 'printer' | 'normal'): Diagnosis {
  if (!Number.isFinite(distance) || distance < 0) return OK;
  if (mode === 'printer') return distance <= 2 ? { variant: 'zAxisOptic', code: 100_001 } : OK;
  if (distance === 0) return { variant: 'nozzle', code: 100_002 };
  if (distance <= 2) return { variant: 'objectTooThick', code: 100_001 };
  return distance <= 5 ? { variant: 'objectTooThick', code: 100_003 } : OK;
}

/**
 * Fails when the machine doesn't tell whether the cap is on: the height would be wrong by the cap, and the job out of focus.
 */
async function withoutCap(ext: Cm420Ext, distance: number): Promise<number> {
  if (!isInkjetHead(headOf(ext).type)) return distance;
  const { capStatus } = await ext.apis!.getPrinterCapStatus!<{ capStatus?: number }>();
  if (capStatus === undefined) throw new Error('the machine does not tell whether the ink cap is on');
  return capStatus === 0 ? round3(distance + CAP_HEIGHT) : distance;
}

async function judge(
  ext: Cm420Ext,
  { code: told, distance: measured }: Measurement,
  signal?: AbortSignal,
): Promise<MeasureResult> {
  if ((await readHeadCalibration(ext)) === undefined) {
    throw new Error('the machine does not tell the calibration of its head');
  }
  const code = measured > maxZDistance(ext) + BELOW_BED ? -1 : told;
  const isValid = code === 0 && measured > 0;
  const distance = isValid ? await withoutCap(ext, measured) : measured;
  throwIfCanceled(signal);
  // Unrounded, 3.2 mm would be shown as 3.1999999999999993.
  const thickness = isValid ? Math.max(0, round3(maxZDistance(ext) - distance)) : 0;
  const mode = isInkjetHead(headOf(ext).type) ? 'printer' : 'normal';
  return { code, distance, thickness, diagnosis: code === 0 ? diagnose(distance, mode) : OK };
}

/** The machine only measures in its measuring mode, and does nothing else in it. */
export async function whileMeasuring<T>(ext: Cm420Ext, work: (run: MachineRun) => Promise<T>): Promise<T> {
  const run = ext.runs.begin('measuring', { second: 'beside' });
  try {
    await run.borrow(gavroStates(ext).measuringMode, true);
    return await work(run);
  } finally {
    await run.end().catch((error) => ext.logWarn('[measure] mode', failureText(error)));
  }
}

/** Measures how thick the material is at the point. */
export async function accurateMeasure(
  ext: Cm420Ext,
  point: Point & { isCancel?: boolean } = DEFAULT_POINT,
  { manageMeasureMode = true, signal }: { manageMeasureMode?: boolean; signal?: AbortSignal } = {},
): Promise<MeasureResult> {
  await requireProcessHead(ext, signal);
  if (point.isCancel) return { code: -1, distance: 0, thickness: 0, diagnosis: OK };
  const place = { x: point.x, y: point.y, z: 0 };
  assertInReach(ext, place);
  const { outOfSight } = ext.camera;
  const measure = async () => {
    throwIfCanceled(signal);
    await ext.motion.gotoPosition(place, { signal });
    throwIfCanceled(signal);
    await ext.motion.homeLaserHead('Z');
    throwIfCanceled(signal);
    const result = await judge(ext, await ext.motion.doMeasureDistance(signal), signal);
    const isMeasured = result.code === 0 && result.distance > 0;
    if (manageMeasureMode && isMeasured) {
      ext.setProcessThickness(result.thickness);
      ext.camera.noteMeasured(outOfSight);
    }
    return result;
  };
  return manageMeasureMode ? whileMeasuring(ext, measure) : measure();
}

const findOrigin = ({ motion }: Cm420Ext, signal: AbortSignal) => [
  () => motion.gotoPosition({ x: 0, y: 0, z: 0 }, { signal }),
  () => motion.homeLaserHead('ALL'),
  () => sleep(SETTLE_MS),
];

/** Moves the Z axis down and up once to free it, and measures whether that has helped. */
export async function selfRepairZAxis(ext: Cm420Ext, signal: AbortSignal): Promise<MeasureResult> {
  // Recognises the head first: an inkjet head that was just put in would be lowered as far as a laser.
  await ext.head.recognise(signal);
  throwIfCanceled(signal);
  const z = isLaserHead(headOf(ext).type) ? LIFT.laser : LIFT.inkjet;
  const moves = [
    ...findOrigin(ext, signal),
    () => ext.motion.gotoPosition({ x: 0, y: 0, z }, { signal }),
    () => ext.motion.gotoPosition({ x: 0, y: 0, z: 0 }, { signal }),
    ...findOrigin(ext, signal),
  ];
  return whileMeasuring(ext, async () => {
    for (const move of moves) {
      signal.throwIfAborted();
      await move();
    }
    return judge(ext, await ext.motion.doMeasureDistance(signal), signal);
  });
}
