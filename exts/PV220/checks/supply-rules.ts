/*
 * Compares what the printer reports about its ink, disk and plate with what the current print
 * needs. The answers are message keys, ready texts or booleans, and a falsy one means that nothing
 * was found. The ink check also writes the reported tanks to the device info. The plate is judged
 * twice, first by the print mode and then by the size chosen for the design.
 */
import { PalletKind } from '../model/hardware';
import { DISK_RESERVE_BYTES } from '../model/limits';
import { type CheckedPrinter, PRECHECK_TAG, printInfoOf } from './checked-printer';
import { isSwitchedOff } from './developer-switches';
import { buildInkIssueMessage, firstInkIssueKey } from './ink-messages';
import { currentPrintMode, getCurrentPallet } from './plates';
import { readInkSupply } from './supplies';

// What is missing for a print: a text for the user, true for the rule's usual text, or nothing.

export async function findInkIssue(ext: CheckedPrinter): Promise<string | boolean> {
  if (isSwitchedOff('IGNORE_DETECT_INK')) return false;
  const { inkRoad1, inkRoad2 } = await readInkSupply(ext);
  // A road that the printer didn't report is left out, so an `undefined` can't overwrite the tanks
  // known before.
  ext.updateDeviceInfo({ ...(inkRoad1 && { inkRoad1 }), ...(inkRoad2 && { inkRoad2 }) });
  const print = [currentPrintMode(ext), ext.deviceInfo.sku, inkRoad1, inkRoad2] as const;
  if (!firstInkIssueKey(...print)) return false;
  // An issue without a text of its own still has to block, hence true.
  return buildInkIssueMessage(ext.formatMsg.bind(ext), ...print) ?? true;
}

/** Only jobs that are sent as print data fill the printer's disk. */
export async function isDiskFull(ext: CheckedPrinter, type: unknown): Promise<boolean> {
  if (type !== 'RIP_TRANSFERRING') return false;
  const answer = await ext
    .apis!.taskCacheInfo<{ leftBytes?: unknown } | undefined>({ name: 'taskCacheInfo' })
    .catch((error) => {
      ext.logError(PRECHECK_TAG, 'taskCacheInfo error', error);
      // A failed query goes on as 0 bytes left, whereas an answer without a finite number lets the
      // job pass below.
      return { leftBytes: 0 };
    });
  const left = answer?.leftBytes;
  if (typeof left !== 'number' || !Number.isFinite(left)) return false;
  // What is left beyond the reserve must hold the job: 100 spare bytes are enough for a size of
  // 100, but not for 101. A missing size counts as 0.
  return left - DISK_RESERVE_BYTES < (Number(printInfoOf(ext).totalPdFileSize) || 0);
}

const flatModes = ['UV_PRINT', 'DTF_PRINT'];

/** The key of what is wrong with the plate, whatever size the design is made for. */
export async function findPlateFault(ext: CheckedPrinter): Promise<string | undefined> {
  const pallet = await getCurrentPallet(ext);
  const mode = currentPrintMode(ext);
  ext.logInfo(PRECHECK_TAG, 'detectPallet', { pallet, mode });
  if (pallet === PalletKind.UNKNOWN) return 'device.pv220.pallet_not_installed';
  const isFlat = pallet === PalletKind.BIG || pallet === PalletKind.SMALL;
  if (flatModes.includes(mode) && !isFlat) return 'device.pv220.pallet_flat_mode_need_big_or_small';
  if (mode === 'DTG_PRINT' && pallet !== PalletKind.DTG) return 'device.pv220.pallet_dtg_mode_need_dtg';
  return undefined;
}

export async function isOtherPlateChosen(ext: CheckedPrinter): Promise<boolean> {
  const { meshSize } = ext.currentModeData;
  if (!flatModes.includes(currentPrintMode(ext)) || !meshSize) return false;
  const pallet = await getCurrentPallet(ext);
  // An unknown plate is left to `findPlateFault`. A `meshSize` of "2" becomes 2, which differs
  // from BIG (1) but not from SMALL (2).
  return pallet !== PalletKind.UNKNOWN && pallet !== Number(meshSize);
}
