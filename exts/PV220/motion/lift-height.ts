import { filesOf } from '../../printer-core/phone';
import { getCurrentPallet } from '../checks/plates';
import { requireSettings } from '../device/readings';
import { DeviceResultCode, PalletKind } from '../model/hardware';
import { AxisLimits, motionSpeedLimits, PRINT_LIFT_TIMEOUT_MS, Z_ZERO } from '../model/limits';
import {
  MIN_LIFT_Z,
  ROTARY_Z_RESET_SPEED,
  Z_MEASURE_DPI,
  Z_MEASURE_SPEED,
  Z_MEASURE_TIMEOUT_MS,
} from '../model/open-constants';
import { clearRangingScan, markRangingScanStarted } from '../state/device-state';
import type { PushData, UvPrinter } from '../uv-printer';
import { absoluteMoveAndWait, measureXPosOf, moveToMeasureXPos, settle } from './absolute-move';
import { isCancellation, throwIfAborted, unlessAborted } from './cancellation';
import type { LiftHeightData } from './measured-height';
import { formatErrorDetail, MotionError, ScanError } from './motion-error';
import { untilReported } from './reported';

export interface MeasureOptions {
  /** The plate is lifted no higher than this. */
  customZmax?: number;
  speed?: number;
  dpi?: number;
  /** The plate is already lowered. */
  ignoreZreset?: boolean;
  /** Sensor and plate are already in place. */
  skipPrepare?: boolean;
  signal?: AbortSignal;
}

export interface LiftOptions {
  speed?: number;
  /** False for a scan. */
  isPrint?: boolean;
  signal?: AbortSignal;
}

const TAG = '[pv220][nozzle]';
const DEFAULT_MODE = 4;
/** How far the plate may rise above the end of a measurement, in mm. */
const OVERSHOOT = 0.5;

export const getLiftHeightData = ({ height }: UvPrinter): LiftHeightData | undefined => height.known;
export const clearLiftHeightData = ({ height }: UvPrinter): void => height.forget();

/** Notes how many places of the plate were measured, as it may be tilted between them. */
export function recordHeightMeasureChoice({ height }: UvPrinter, heightMeasureChoice: number): void {
  if (height.known) height.known = { ...height.known, heightMeasureChoice };
}

/** Saves the sensor's last picture, which helps to find out why a scan has failed. */
export async function saveScanFailureImage(ext: UvPrinter, fileName: string): Promise<void> {
  const path = `${ext.cisScanResPath}/${fileName}`;
  try {
    await settle();
    const image = await ext.apis!.getScanImage<Blob | undefined>();
    if (!image) {
      ext.logInfo(`${TAG} saveScanFailureImage: no image returned`, fileName);
      return;
    }
    const files = filesOf(ext);
    if (!files.writeData) {
      ext.logInfo(`${TAG} saveScanFailureImage: fileHelper.writeData unavailable, skip`);
      return;
    }
    await files.writeData(path, await image.arrayBuffer());
    ext.logInfo(`${TAG} saveScanFailureImage success`, path, image.size);
  } catch (error) {
    ext.logInfo(`${TAG} saveScanFailureImage error (ignored)`, error);
  }
}

async function prepare(ext: UvPrinter, { ignoreZreset, signal }: MeasureOptions): Promise<void> {
  // Another phone may have calibrated the place of the sensor since.
  const asked = requireSettings(ext, { anew: true }).catch(() => undefined);
  await unlessAborted(asked, signal);
  await moveToMeasureXPos(ext, motionSpeedLimits.LIMIT_SPEED_2400, signal);
  await settle();
  throwIfAborted(signal, 'scan');
  if (ignoreZreset) return;
  const isRotary = ext.currentModeData.mode === 'ROTATE_ATTACHMENT';
  const speed = isRotary ? ROTARY_Z_RESET_SPEED : motionSpeedLimits.LIMIT_SPEED_1200;
  ext.logInfo(`${TAG} scanZAxisLiftHeight z-reset before measure`, { isRotary, speed });
  await absoluteMoveAndWait(ext, { z: Z_ZERO, f: speed }, signal);
}

/** The garment plate would hit the head if it was lifted further, also when it is in the printer by mistake. */
async function findHighestLift(ext: UvPrinter): Promise<number> {
  const { maxDTGLiftHeight, maxPrintLiftHeight } = AxisLimits.Z_AXIS;
  return (await getCurrentPallet(ext)) === PalletKind.DTG ? maxDTGLiftHeight : maxPrintLiftHeight;
}

/** Has the sensor look for the top of what lies under it. */
export async function scanZAxisLiftHeight(
  ext: UvPrinter,
  options: MeasureOptions = {},
): Promise<LiftHeightData> {
  const { speed = Z_MEASURE_SPEED, dpi = Z_MEASURE_DPI, skipPrepare, signal } = options;
  throwIfAborted(signal, 'scan');
  if (!skipPrepare) await prepare(ext, options);
  const highest = await findHighestLift(ext);
  const zMax = Math.min(options.customZmax ?? highest, highest);
  throwIfAborted(signal, 'scan');
  const { zValueOffset = null, scanHeightOffset = null } = ext.deviceInfo;
  ext.logInfo(`${TAG} scanZAxisLiftHeight start`, {
    ...{ zMax, speed, dpi, measureXPos: measureXPosOf(ext), minZ: MIN_LIFT_Z },
    ...{ zValueOffset, scanHeightOffset, defaultOffset: AxisLimits.Z_AXIS.printLiftOffset },
  });
  const push = await measure(ext, { mode: 'z-measure', z: zMax, speed, dpi }, signal);
  ext.logInfo(`${TAG} scanZAxisLiftHeight result`, JSON.stringify(push));
  const data = await readHeight(ext, push, zMax);
  ext.height.known = data;
  ext.logInfo(`${TAG} scanZAxisLiftHeight success`, data);
  saveSuccessImage(ext);
  return data;
}

async function measure(ext: UvPrinter, order: object, signal?: AbortSignal): Promise<PushData> {
  const wait = { topic: 'SCAN_RESULT', ms: Z_MEASURE_TIMEOUT_MS, signal } as const;
  try {
    return await untilReported(ext, wait, async () => {
      await ext.apis!.scanStart({ data: order });
      if (!signal?.aborted) markRangingScanStarted(ext);
    });
  } catch (error) {
    clearRangingScan(ext);
    if (isCancellation(error)) throw error;
    ext.logError(`${TAG} scanZAxisLiftHeight timeout/http`, error);
    const detail = formatErrorDetail(error);
    if (detail.includes('waitForSocketEvent timeout')) {
      throw new ScanError('SCAN_TIMEOUT', `scanZAxisLiftHeight wait SCAN_RESULT timeout: ${detail}`);
    }
    throw new ScanError('SCAN_FAILED', `scanZAxisLiftHeight http failed: ${detail}`);
  }
}

interface ScanInfo {
  is_detect: boolean;
  detect_code: number;
  sta: number;
  z_coord: number;
  y_position: number;
  mode: number;
  msg?: unknown;
}

/**
 * Printers may write numbers as text, and flags as numbers. A height as text would be joined to the head's offset instead of
 * added.
 */
function readInfo(told: Partial<Record<keyof ScanInfo, unknown>>): ScanInfo {
  const { is_detect, detect_code = 0, sta, z_coord, y_position, mode = DEFAULT_MODE, msg } = told;
  return {
    // Some firmware leaves this out.
    is_detect: Number(is_detect ?? true) !== 0,
    detect_code: Number(detect_code),
    sta: Number(sta ?? 0),
    z_coord: Number(z_coord ?? 0),
    y_position: Number(y_position) || 0,
    mode: Number(mode),
    msg,
  };
}

/** Why a measurement can't be used. After most faults the height is no longer known. */
function findFault(
  { is_detect, detect_code, sta, z_coord, msg }: ScanInfo,
  zMax: number,
): ScanError | undefined {
  const { LIGHT_PATH_POLLUTION, SUCCESS } = DeviceResultCode;
  const z = z_coord.toFixed(2);
  if (!is_detect) return new ScanError('SCAN_NO_DETECT', 'scanZAxisLiftHeight: no detection');
  if ([detect_code, sta].includes(LIGHT_PATH_POLLUTION)) {
    const text = `scanZAxisLiftHeight light path pollution (detect_code=${detect_code}, sta=${sta})`;
    return new ScanError('SCAN_LIGHT_PATH_POLLUTION', text, { code: LIGHT_PATH_POLLUTION });
  }
  if (sta !== SUCCESS) {
    const text = `scanZAxisLiftHeight sta=${sta}${msg ? ` msg=${msg}` : ''}`;
    return new ScanError('SCAN_OBSTRUCTION_OR_OVERFLOW', text, { code: sta, z });
  }
  if (!(z_coord >= MIN_LIFT_Z)) {
    const text = `scanZAxisLiftHeight z_coord ${z_coord} < min ${MIN_LIFT_Z}`;
    return new ScanError('SCAN_Z_BELOW_MINIMUM', text, { z_min: MIN_LIFT_Z, z });
  }
  // The plate was not lifted that far. For a print it would be, and be pressed against the heads.
  if (z_coord > zMax + OVERSHOOT) {
    return new ScanError('SCAN_NO_DETECT', `scanZAxisLiftHeight z_coord ${z_coord} > max ${zMax}`);
  }
  return undefined;
}

async function readHeight(ext: UvPrinter, push: PushData, zMax: number): Promise<LiftHeightData> {
  if (!push.info) throw new ScanError('SCAN_FAILED', 'scanZAxisLiftHeight: empty info in SCAN_RESULT');
  const info = readInfo(push.info);
  const fault = findFault(info, zMax);
  if (fault) {
    const isNothingThere = fault.code === 'SCAN_NO_DETECT';
    if (!isNothingThere) clearLiftHeightData(ext);
    ext.logError(`${TAG} scanZAxisLiftHeight raw SCAN_RESULT (failure)`, push);
    await saveScanFailureImage(ext, `z_lift_height_${isNothingThere ? 'no_detect' : 'failure'}.jpeg`);
    throw fault;
  }
  const { is_detect, mode, sta, z_coord, y_position } = info;
  return { is_detect, mode, sta, z_coord, y_position };
}

function saveSuccessImage(ext: UvPrinter): void {
  const { height } = ext;
  if (height.isPictureOnItsWay) return;
  height.isPictureOnItsWay = true;
  void saveScanFailureImage(ext, 'z_lift_height_success.jpeg').finally(() => {
    height.isPictureOnItsWay = false;
  });
}

const isKnown = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

/** Lifts the measured object to the height at which it is printed or scanned. */
export async function printZAxisLiftHeight(ext: UvPrinter, options: LiftOptions = {}): Promise<void> {
  const { speed = motionSpeedLimits.LIMIT_SPEED_1200, isPrint = true, signal } = options;
  throwIfAborted(signal, 'motion');
  const known = getLiftHeightData(ext);
  if (!known) {
    throw new ScanError('NO_LIFT_HEIGHT_DATA', 'printZAxisLiftHeight: call scanZAxisLiftHeight first');
  }
  try {
    await requireSettings(ext, { anew: true });
  } catch (error) {
    throw new ScanError('SCAN_FAILED', `printZAxisLiftHeight failed: ${formatErrorDetail(error)}`);
  }
  throwIfAborted(signal, 'motion');
  const { zValueOffset, scanHeightOffset } = ext.deviceInfo;
  const printOffset = isKnown(zValueOffset) ? zValueOffset : AxisLimits.Z_AXIS.printLiftOffset;
  const scanOffset = isKnown(scanHeightOffset) ? scanHeightOffset : printOffset;
  const { z_coord } = known;
  const z = Math.round((z_coord + (isPrint ? printOffset : scanOffset)) * 100) / 100;
  ext.logInfo(`${TAG} printZAxisLiftHeight`, { z_coord, printOffset, scanOffset, z, speed, isPrint });
  try {
    await absoluteMoveAndWait(ext, { z, f: speed }, signal, PRINT_LIFT_TIMEOUT_MS);
  } catch (error) {
    if (isCancellation(error) || error instanceof MotionError) throw error;
    throw new ScanError('SCAN_FAILED', `printZAxisLiftHeight failed: ${formatErrorDetail(error)}`);
  }
}
