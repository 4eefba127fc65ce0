import { ownEntry } from '@/common/records';
import { offerToEnd } from '@/ext-framework/core/runs/offer-to-end';
import { isOpenMode, openMode } from '../calibration/borrowed-states';
import { uvBusyMessages } from '../model/busy-messages';
import type { UvDeviceAction } from '../model/device-actions';
import type { UvPrinter } from '../uv-printer';

/** Belongs beside each refusal of a busy printer: the phone that has begun its mode may be gone. */
export function offerToEndMode(ext: UvPrinter): void {
  const { currentDeviceMode: mode = '' } = ext.deviceInfo;
  if (isOpenMode(mode)) offerToEnd(ext, () => openMode(ext, mode).write(false));
}

/** Why the action can't be done now, for who is about to refuse it. */
export function findBusyKey(ext: UvPrinter, action: UvDeviceAction): string | undefined {
  const key = ownEntry(uvBusyMessages[action], ext.deviceInfo.currentDeviceMode ?? '');
  if (key) offerToEndMode(ext);
  return key;
}
