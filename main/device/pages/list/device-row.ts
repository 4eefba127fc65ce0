import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { Ext } from '@/ext-framework/contract/ext';
import type { DeviceItem } from '../../list/device-item';
import { modelOf } from '../../models';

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

/** Several models have the same name, such as the closed and the open Tarvo Max UV. */
const modelName = ({ deviceCode }: DeviceItem) => modelOf(deviceCode)?.tagName ?? deviceCode;

/**
 * The name of a machine in the list, which shows it below that of the model. If both are the same for several machines, the
 * end of the serial number is added, which is printed on the machine.
 */
export function nameInList(device: DeviceItem, devices: readonly DeviceItem[]): string {
  const sameModel = devices.filter((other) => modelName(other) === modelName(device));
  return tellApart({ snCode: device.sn, name: device.deviceName }, sameModel);
}

/** The name as one sees it: phones put a space behind a word that they suggest. */
const seen = (name: unknown) => String(name).trim();

/** The same for a text about one machine, which doesn't show the model. */
export function tellApart({ snCode, name = '' }: DeviceInfo, devices: readonly DeviceItem[]): string {
  const serial = String(snCode ?? '');
  const isNamesake = ({ sn, deviceName }: DeviceItem) => sn !== serial && seen(deviceName) === seen(name);
  return serial && name && devices.some(isNamesake) ? `${seen(name)} (${serial.slice(-4)})` : name;
}
