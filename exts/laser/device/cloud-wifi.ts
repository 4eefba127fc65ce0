import type { DeviceInfo } from '@/ext-framework/contract/device-info';

type Wlan = { ssid?: unknown } | undefined;
export const ssidOf = ({ wlan }: DeviceInfo) => (wlan as Wlan)?.ssid;

/** The machine itself tells its network sooner than the cloud, whose copy may still name the one before. */
export class CloudWifi {
  private readonly superseded = new Set<unknown>();

  /** Belongs before the new name is stored. */
  noteRealtimeWlan(known: DeviceInfo, ssid: unknown): void {
    if (!ssid) return;
    const before = ssidOf(known);
    if (before && before !== ssid) this.superseded.add(before);
    this.superseded.delete(ssid);
  }

  isStale(info: DeviceInfo): boolean {
    return this.superseded.has(ssidOf(info));
  }
}

/** The record without its network when that is out of date. */
export function stripStaleCloudWlan(info: DeviceInfo, isStale: boolean): DeviceInfo {
  if (!isStale) return info;
  const { wlan, ip, ...rest } = info;
  return rest;
}
