import type { DeviceInfo } from '@/ext-framework/contract/device-info';

/** What a machine has reported to the cloud, by path. Most reports carry their values in `info`. */
export type CloudReports = Record<string, { info?: Record<string, unknown>; [field: string]: unknown }>;

/** One machine in the list. The record is open: it carries everything that the cloud knows of the machine. */
export interface DeviceItem {
  /** The machine's id in the cloud; on the USB port its address. */
  id: string;
  ip: string;
  /** The host name under which the cloud knows the machine. */
  domain?: string;
  /** The model code. */
  deviceCode: string;
  deviceName: string;
  sn: string;
  /** Reachable through the cloud. */
  isOnline: boolean;
  /** Reachable on the LAN; not known before the first answer or miss. */
  isLocalOnline?: boolean;
  firmwareVersion?: string;
  attribute?: CloudReports;
  /** Name of the Wi-Fi network that the machine is on. */
  wifi?: string;
  /** What the cloud's reports tell before a connection tells more. */
  deviceInfo?: DeviceInfo;
  deviceImage: string;
  /** Bound to the signed-in account. */
  isBind: boolean;
  usbIp?: string;
  isMockDevice?: boolean;
  readonly isConnected?: boolean;
  readonly isInProcessing?: boolean;

  [field: string]: unknown;
}

/**
 * The key by which machines on the LAN are told apart. It stays the same when a machine is bound anew and gets another id.
 */
export function getOnlineKey({ sn, id }: DeviceItem): string {
  return sn || id;
}

/**
 * Whether the listed address may belong to another machine by now: for a machine that is off, the cloud lists its last one.
 */
export function hasLostAddress(
  { ip, isOnline }: Pick<DeviceItem, 'ip' | 'isOnline'>,
  devices: readonly DeviceItem[],
): boolean {
  return !isOnline && devices.some((other) => other.isOnline && other.ip === ip);
}

/** The machine that has the address now. */
export function findByAddress(devices: readonly DeviceItem[], ip: string): DeviceItem | undefined {
  return devices.find((device) => device.ip === ip && !hasLostAddress(device, devices));
}
