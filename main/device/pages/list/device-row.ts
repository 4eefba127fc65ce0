import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { Ext } from '@/ext-framework/contract/ext';
import type { DeviceItem } from '../../list/device-item';

/** A machine as the list shows it. */
export interface DeviceRow extends DeviceItem {
  /** Whether the machine is connected and there is newer firmware for it. */
  shouldUpdate: boolean;
}

/** An extension that looks for new firmware by itself. */
type UpdatingExt = Ext & { readonly firmware?: { readonly shouldUpdate?: boolean } };

export function toDeviceRow(device: DeviceItem, ext: Ext | undefined): DeviceRow {
  const isCurrent = Boolean(ext?.connected && device.sn && ext.deviceInfo.snCode === device.sn);
  return { ...device, shouldUpdate: isCurrent && (ext as UpdatingExt).firmware?.shouldUpdate === true };
}

/**
 * The name of a machine in the list. If several machines of a model have the same name, the end of the serial number is
 * added, which is printed on the machine.
 */
export function nameInList(
  { deviceCode, deviceName, sn }: DeviceItem,
  devices: readonly DeviceItem[],
): string {
  const sameModel = devices.filter((other) => other.deviceCode === deviceCode);
  return tellApart({ snCode: sn, name: deviceName }, sameModel);
}

/** The same for a text about one machine, which doesn't show the model. */
export function tellApart({ snCode, name = '' }: DeviceInfo, devices: readonly DeviceItem[]): string {
  const serial = String(snCode ?? '');
  const isNamesake = ({ sn, deviceName }: DeviceItem) => sn !== serial && deviceName === name;
  return serial && name && devices.some(isNamesake) ? `${name} (${serial.slice(-4)})` : name;
}
