import type { Ext } from '@/ext-framework/contract/ext';
import type { DeviceItem } from '../../list/device-item';

/** A machine as the list shows it. */
export interface DeviceRow extends DeviceItem {
  /** It is connected, and there is newer firmware for it. */
  shouldUpdate: boolean;
}

/** An extension that looks for firmware by itself. */
type UpdatingExt = Ext & { readonly firmware?: { readonly shouldUpdate?: boolean } };

export function toDeviceRow(device: DeviceItem, ext: Ext | undefined): DeviceRow {
  const isCurrent = Boolean(ext?.connected && device.sn && ext.deviceInfo.snCode === device.sn);
  return { ...device, shouldUpdate: isCurrent && (ext as UpdatingExt).firmware?.shouldUpdate === true };
}
