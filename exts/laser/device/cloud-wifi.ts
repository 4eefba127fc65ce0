import type { LaserInfo } from '@/ext-framework/contract/laser-info';

export const ssidOf = ({ wlan }: LaserInfo) => wlan?.ssid;

/** The machine itself tells its network sooner than the cloud, whose copy may still name the one before. */
export class CloudWifi {
  private readonly superseded = new Set<unknown>();

  /** Belongs before the new name is stored. */
  noteRealtimeWlan(known: LaserInfo, ssid: unknown): void {
    if (!ssid) return;
    const before = ssidOf(known);
    if (before && before !== ssid) this.superseded.add(before);
    this.superseded.delete(ssid);
  }

  isStale(info: LaserInfo): boolean {
    return this.superseded.has(ssidOf(info));
  }
}

/** The record without its network when that is out of date. */
export function stripStaleCloudWlan(info: LaserInfo, isStale: boolean): LaserInfo {
  if (!isStale) return info;
  const { wlan, ip, ...rest } = info;
  return rest;
}
