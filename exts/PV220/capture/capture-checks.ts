import { ownEntry } from '@/common/records';
import { isAtRest, NO_LAN_KEY } from '../calibration/checks';
import { findBusyKey, findOccupiedKey } from '../checks/busy';
import { getCurrentPallet } from '../checks/plates';
import { wakeForMove } from '../checks/sleeping';
import { isLidOpenForScan, isScanBlockedByInkNotInPlace } from '../checks/supplies';
import { type MeshSize, PalletKind } from '../model/hardware';
import { unlessAborted } from '../motion/cancellation';
import { CisScanMode } from '../scan/scan-modes';
import type { UvPrinter } from '../uv-printer';
import { CAPTURE_BACKGROUND_CODE, CaptureFailure } from './capture-codes';

export interface CaptureOptions {
  processingMode?: string;
  /** The plate that the canvas is made for. */
  meshSize?: MeshSize;
  /** For developers: scans in this mode, whatever plate lies there. */
  scanModeOverride?: CisScanMode;
}

export type BoardScanMode = typeof CisScanMode.LARGE_BOARD | typeof CisScanMode.SMALL_BOARD;

const code = CAPTURE_BACKGROUND_CODE;
const { BIG, SMALL, DTG, UNKNOWN } = PalletKind;

const palletsOf: Readonly<Record<string, readonly PalletKind[]>> = {
  UV_PRINT: [BIG, SMALL],
  DTF_PRINT: [BIG, SMALL],
  DTG_PRINT: [DTG],
};
const refusedModes = {
  ROTATE_ATTACHMENT: code.rotateNotSupported,
  ROLL_MATERIAL: code.rollNotSupported,
} as const;

/** A cancel also ends the wait for a printer that is waking up. */
export async function assertReady(ext: UvPrinter, isCancelled: () => boolean): Promise<void> {
  const sleeping = await wakeForMove(ext, { shouldAbort: isCancelled });
  if (isCancelled()) throw new CaptureFailure(code.userCancelled);
  if (sleeping) throw new CaptureFailure(code.wakeFailed);
  if (ext.isDeviceDisconnected()) throw new CaptureFailure(code.lanDisconnected);
  if (ext.deviceInfo.localConnected === false)
    throw new CaptureFailure(code.lanDisconnected, { i18nKey: NO_LAN_KEY });
  assertFree(ext);
}

export function assertFree(ext: UvPrinter): void {
  const i18nKey = findOccupiedKey(ext, 'scan');
  if (i18nKey) throw new CaptureFailure(code.deviceUnavailable, { i18nKey });
}

/**
 * While the head went home, another phone may have begun to print or to measure. Both phones would move the plate away from
 * under the other's sensor.
 */
export async function assertStillFree(ext: UvPrinter, signal?: AbortSignal): Promise<void> {
  const isResting = await unlessAborted(isAtRest(ext), signal);
  const i18nKey = findBusyKey(ext, 'scan') ?? (isResting ? undefined : 'device.pv220.task_running_wait');
  if (i18nKey) throw new CaptureFailure(code.deviceUnavailable, { i18nKey });
}

/** The user must not be told to exchange the plate between two moves that another phone has ordered. */
async function refusePlate(ext: UvPrinter, failure: CaptureFailure): Promise<never> {
  await assertStillFree(ext);
  throw failure;
}

/** Answers the mode in which the plate in the printer is scanned. */
export async function resolvePlateAndScanMode(
  ext: UvPrinter,
  { processingMode = 'UV_PRINT', meshSize, scanModeOverride }: CaptureOptions,
): Promise<CisScanMode> {
  const allowed = ownEntry(palletsOf, processingMode);
  if (!allowed) {
    throw new CaptureFailure(ownEntry(refusedModes, processingMode) ?? code.unsupportedProcessingMode);
  }
  if (scanModeOverride) return scanModeOverride;
  const pallet = await getCurrentPallet(ext);
  ext.logInfo('[pv220][capture] plate', { processingMode, meshSize, pallet });
  if (pallet === UNKNOWN) {
    return refusePlate(
      ext,
      new CaptureFailure(code.boardDetectionFailed, { i18nKey: 'device.pv220.pallet_not_installed' }),
    );
  }
  if (!allowed.includes(pallet)) {
    if (processingMode !== 'DTG_PRINT') return refusePlate(ext, new CaptureFailure(code.plateModeMismatch));
    const i18nKey = 'device.pv220.pallet_dtg_mode_need_dtg';
    return refusePlate(ext, new CaptureFailure(code.boardDetectionFailed, { i18nKey }));
  }
  // Film may lie on either plate, so only UV prints need the plate of the canvas.
  if (processingMode === 'UV_PRINT' && meshSize && Number(meshSize) !== pallet) {
    return refusePlate(ext, new CaptureFailure(code.plateModeMismatch));
  }
  return pallet === SMALL ? CisScanMode.SMALL_BOARD : CisScanMode.LARGE_BOARD;
}

export function assertBoard(scanMode: CisScanMode): BoardScanMode {
  if (scanMode === CisScanMode.LARGE_BOARD || scanMode === CisScanMode.SMALL_BOARD) return scanMode;
  throw new CaptureFailure(code.unsupportedScanMode);
}

export async function assertSafeToScan(
  ext: UvPrinter,
  { processingMode = 'UV_PRINT' }: CaptureOptions,
): Promise<void> {
  if (await isLidOpenForScan(ext)) throw new CaptureFailure(code.lidOpen);
  if (await isScanBlockedByInkNotInPlace(ext, processingMode)) throw new CaptureFailure(code.inkNotInPlace);
}
