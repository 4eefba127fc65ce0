import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { type HeadInfo, headOf, isProcessHeadMissing } from '../heads';

type Speaker = Pick<DeviceExtBase, 'formatMsg'>;

/** Fails the call with what the user is to read; the native side shows it. */
export function refuse(ext: Speaker, key: string, type: 'info' | 'warning' | 'error' = 'warning'): never {
  throw { toast: { text: ext.formatMsg(key), type } };
}

export const refuseBusy = (ext: Speaker): never => refuse(ext, 'device.cm420.deviceBusy');

interface HeadHolder extends Speaker {
  deviceInfo: { laserHeadInfo?: HeadInfo };
  recallHead(): Promise<void>;
}

export async function requireProcessHead(ext: HeadHolder): Promise<void> {
  await ext.recallHead();
  if (isProcessHeadMissing(headOf(ext).type)) refuse(ext, 'device.cm420.installProcessHead', 'info');
}
