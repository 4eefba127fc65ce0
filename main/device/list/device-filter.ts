import { hostCodeOf } from '../models';
import type { DeviceItem } from './device-item';

/** Which machines the list shows. */
export interface DeviceFilter {
  /** Only those that are reachable on the LAN. */
  filterOnline?: boolean;
  /** Only those of these model codes. */
  filterExtIds?: readonly string[];
}

export function isValidDeviceType(device: DeviceItem, { filterExtIds }: DeviceFilter): boolean {
  const code = hostCodeOf(device.deviceCode);
  return device.isMockDevice === true || !filterExtIds || filterExtIds.map(hostCodeOf).includes(code);
}

export function isValidDevice(device: DeviceItem, filter: DeviceFilter): boolean {
  if (device.isMockDevice) return true;
  return (!filter.filterOnline || device.isLocalOnline === true) && isValidDeviceType(device, filter);
}
