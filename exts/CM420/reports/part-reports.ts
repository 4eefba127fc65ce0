import { jobStages } from '@/ext-framework/contract/job-stages';
import { showReachInWarning } from '@/ext-framework/core/messages/native-warning';
import { invalidateCameraCalibration, probeCameraCalibration } from '../calibration/camera-calibration';
import type { Cm420Ext, PartExt } from '../device/cm420-ext';
import { headOf, isHeadTypeTransient, isInkjetHead } from '../heads';

/** For a change of the head: its work area, calibration and ink are different. */
export async function headChangeHandler(ext: Cm420Ext, before = headOf(ext).sn): Promise<void> {
  const { sn } = (await ext.head.renew()) ?? {};
  if (sn !== before) {
    ext.logInfo('the head has changed', { before, sn });
    await invalidateCameraCalibration(ext);
  }
  ext.runQuietly('refreshPrinterInfo', () => ext.inkjet.refresh());
  ext.runQuietly('probeCameraCalibration', () => probeCameraCalibration(ext));
  ext.runQuietly('followNewHead', () => followNewHead(ext));
}

/**
 * Notices a head that was exchanged while the app was not connected. If the machine doesn't answer, the known head stays.
 */
export async function noticeNewHead(ext: Cm420Ext, known?: string): Promise<void> {
  const { sn } = await ext.head.getLaserHeadInfo();
  if (sn !== known) await headChangeHandler(ext, known);
}

/** The machine reports a new head before it has recognised it, and may not report it again. */
export async function followNewHead(ext: Cm420Ext): Promise<void> {
  const isUnknown = isHeadTypeTransient(headOf(ext).type);
  if ((await ext.head.settle()) !== 'settled') return;
  // Until the head is known, also the one that was only taken out for cleaning counts as another one.
  if (isUnknown) await ext.head.askAgain();
  ext.runQuietly('warnOfOtherHead', () => warnOfOtherHead(ext));
  if (!isUnknown) return;
  await invalidateCameraCalibration(ext);
  await probeCameraCalibration(ext);
}

/**
 * The machine's own button can begin a job with the wrong head: too much power may set the material on fire. By the time the
 * head is known, the job may already be running.
 */
export async function warnOfOtherHead(ext: Cm420Ext): Promise<void> {
  if (!jobStages.includes(ext.deviceInfo.currentStatus ?? '')) return;
  if (await ext.processManager.isForAnotherHead()) showReachInWarning(ext, 'device.cm420.otherProcessHead');
}

/** During a frame an open lid is expected. Inkjet jobs may also run with the lid open. */
export function lidStateHandler(ext: Cm420Ext, isOpen: boolean): void {
  ext.updateDeviceInfo({ lidState: isOpen });
  if (ext.isWalkBorder) {
    ext.logInfo('lid report during a frame', { isOpen });
  } else if (!isOpen) {
    ext.runQuietly('refreshPrinterInfo', () => ext.inkjet.refresh());
    ext.runQuietly('reportProcessHeadMissing', () => ext.head.tellIfMissing());
  } else warnOfOpenLid(ext);
}

export function isBurningOpen(ext: PartExt<'isWalkBorder'>): boolean {
  const { lidState, status } = ext.deviceInfo;
  const isBurning = status?.workStatus === 'WorkPlay' && !isInkjetHead(headOf(ext).type);
  return Boolean(lidState && isBurning && !ext.isWalkBorder);
}

/** Also called when the user returns to a machine. */
export function warnOfOpenLid(ext: PartExt<'alarms' | 'isWalkBorder'>): void {
  if (isBurningOpen(ext)) ext.alarms.reportLidOpenWarning();
}
