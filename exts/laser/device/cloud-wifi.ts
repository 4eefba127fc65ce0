import type { LaserInfo } from '@/ext-framework/contract/laser-info';

export const ssidOf = ({ wlan }: LaserInfo) => wlan?.ssid;

/** Notices when the cloud still names an old network, as the machine itself reports a change sooner. */
export class CloudWifi {
  private readonly superseded = new Set<unknown>();

  /** To be called before the new name is stored. */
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

/** Removes the network from the record if it is out of date. */
export function stripStaleCloudWlan(info: LaserInfo, isStale: boolean): LaserInfo {
  if (!isStale) return info;
  const { wlan, ip, ...rest } = info;
  return rest;
}
