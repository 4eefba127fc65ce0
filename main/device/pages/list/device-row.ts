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

/** Of several machines of a model with the same name, nobody could tell which one he turns to. The number stands on them. */
export function nameInList(
  { deviceCode, deviceName, sn }: DeviceItem,
  devices: readonly DeviceItem[],
): string {
  const namesakes = devices.filter(
    (other) => other.deviceCode === deviceCode && other.deviceName === deviceName,
  );
  return sn && namesakes.length > 1 ? `${deviceName} (${sn.slice(-4)})` : deviceName;
}
