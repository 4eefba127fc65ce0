import type { HttpClient } from '@/common/http-client';
import { OldDeviceHttp } from '../channel/old-info-fetcher';
import type { DeviceReport } from './lan-sweep';

const PING_TIMEOUT = 1000;

interface ProbeServices {
  ping: { pingOnceCheck(address: string, timeoutMs: number): Promise<boolean> };
  http: Pick<HttpClient, 'send'>;
}

/** Most addresses are unused, so only a host that answers a ping is asked for more. */
export function createProbe({ ping, http }: ProbeServices) {
  return async (address: string, signal: AbortSignal): Promise<DeviceReport | undefined> => {
    const isThere = await ping.pingOnceCheck(address, PING_TIMEOUT).catch(() => false);
    if (!isThere || signal.aborted) return undefined;
    const device = new OldDeviceHttp({ send: (request) => http.send({ ...request, signal }) });
    const info = await device.getInfo(address);
    return info && { ip: address, name: info.name, version: info.version, sn: info.sn };
  };
}
