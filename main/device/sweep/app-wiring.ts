/*
 * Connects the LAN search to the phone's native discovery and to the HTTP client, and exports the
 * one instance that is shared.
 */
import { QoApi } from '@/main/services/facade';
import { defaultHttpClient } from '@/main/shell/http/request';
import { OldDeviceHttp } from '../channel/old-info-fetcher';
import { type DeviceReport, LanSweep } from './lan-sweep';

const PING_TIMEOUT = 1000;

/** Most addresses are empty: only a host that answers a ping is asked what it is. */
async function probe(address: string, signal: AbortSignal): Promise<DeviceReport | undefined> {
  const isThere = await QoApi.ping.pingOnceCheck(address, PING_TIMEOUT).catch(() => false);
  // The search may have been stopped during the ping, and then no request should follow.
  if (!isThere || signal.aborted) return undefined;
  // Passes the signal on, so that stopping the search reaches running requests.
  const device = new OldDeviceHttp({ send: (request) => defaultHttpClient.send({ ...request, signal }) });
  const info = await device.getInfo(address);
  return info && { ip: address, name: info.name, version: info.version, sn: info.sn };
}

export const lanSweep = new LanSweep({ discovery: QoApi.discovery, probe });
