import { canonicalExtId } from '@/common/instance-id';
import type { ExtConfig } from '@/ext-framework/contract/ext-config';
import type { FoundDevice, LanSweep } from './lan-sweep';

/** A machine on the LAN, with the registry entry of the extension that drives its model. */
export interface LanDiscoveryItem extends Partial<ExtConfig>, Omit<FoundDevice, 'ip'> {
  /** The address, the same as `ip` and `connectIdentity`. */
  id: string;
  ip: string;
  connectIdentity: string;
}

export interface WifiListOptions {
  onDiscover?(item: LanDiscoveryItem): void;
}

/** Lists machines on the LAN that need not be bound to the account. */
export class WifiDeviceScanner {
  constructor(
    private readonly sweep: LanSweep,
    /** The extension registry. */
    private readonly getExtConfigs: () => readonly ExtConfig[],
  ) {}

  wifiList(options: WifiListOptions = {}): Promise<LanDiscoveryItem[]> {
    return this.collect(options, (onDiscover) => this.sweep.sweepSubnet({ onDiscover }));
  }

  /** Faster, but doesn't find machines that don't answer the call. */
  wifiListMulticast(options: WifiListOptions = {}): Promise<LanDiscoveryItem[]> {
    return this.collect(options, (onDiscover) => this.sweep.discoverMulticast({ onDiscover }));
  }

  async stopWifiList(): Promise<void> {
    this.sweep.stop();
  }

  buildWifiItem({ ip, name, product, version, sn }: FoundDevice): LanDiscoveryItem {
    const extId = canonicalExtId(product);
    const config = this.getExtConfigs().find((entry) => canonicalExtId(entry.extId) === extId);
    return { ...config, id: ip, ip, connectIdentity: ip, name, product, version, sn };
  }

  private async collect(
    { onDiscover }: WifiListOptions,
    search: (onDiscover: (device: FoundDevice) => void) => Promise<unknown>,
  ): Promise<LanDiscoveryItem[]> {
    const items: LanDiscoveryItem[] = [];
    await search((device) => {
      const item = this.buildWifiItem(device);
      onDiscover?.(item);
      items.push(item);
    });
    return items;
  }
}
