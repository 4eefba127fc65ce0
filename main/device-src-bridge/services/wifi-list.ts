import type { WifiNetwork } from '../../device/provisioning/run/run-state';

/**
 * One entry for each network name, in the order in which the names first appear. Of several access points the strongest
 * counts.
 */
export function dedupeWifiListBySsid(list: unknown): WifiNetwork[] {
  const byName = new Map<string, WifiNetwork>();
  const networks: Partial<WifiNetwork>[] = Array.isArray(list) ? list : [];
  for (const network of networks) {
    if (typeof network?.name !== 'string') continue;
    const held = byName.get(network.name);
    const signal = Number.parseInt(network.signal ?? '', 10);
    // An entry whose strength is not a number is replaced by any other.
    const isStronger = !Number.isNaN(signal) && !(signal <= Number.parseInt(held?.signal ?? '', 10));
    if (!held || isStronger) byName.set(network.name, network as WifiNetwork);
  }
  return [...byName.values()];
}
