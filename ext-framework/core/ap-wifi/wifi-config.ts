import { HttpClient } from '@/common/http-client';
import { SabloSeries } from '../../contract/device-model';
import { ACCESS_POINT_IP, deviceHttpBaseUrl } from '../definition/device-address';

/** How a family of machines takes the user's network. */
interface Handover {
  url: string;
  params?: Record<string, string>;
  /** A record goes out as JSON. */
  body(ssid: string, password: string): unknown;
  /** Judges the machine's answer, which is absent after a failed request. */
  isTaken(answer?: { result?: unknown }): boolean;
}

const asJson = (url: string): Handover => ({
  url,
  body: (username, passwd) => ({ username, passwd }),
  isTaken: (answer) => answer !== undefined && (answer?.result ?? 'ok') === 'ok',
});
const asText: Handover = {
  url: '/net',
  params: { action: 'connsta' },
  body: (ssid, password) => `${ssid} ${password}`,
  isTaken: (answer) => answer?.result === 'ok',
};
const asQuotedText: Handover = {
  ...asText,
  body: (ssid, password) => `"${ssid}" "${password}"`,
  // The machine drops the link while it takes the network, so a failed request tells nothing.
  isTaken: () => true,
};

const newer = asJson('/net/set_wifi');
const handovers: Readonly<Partial<Record<string, Handover>>> = {
  Brisel: asJson('/net/setWifi'),
  Fennow: asQuotedText,
  FennowMax: newer,
  Marrel: newer,
  MarrelS: newer,
  ...Object.fromEntries(SabloSeries.map((id) => [id, newer])),
};

const client = new HttpClient({ baseURL: deviceHttpBaseUrl(ACCESS_POINT_IP), method: 'post' });

/** Hands the user's network to a machine while the phone is in the machine's own. */
export class WifiConfig {
  async setWifiInfoByExtId(ssid: string, password: string, extId: string): Promise<boolean> {
    const { url, params, body, isTaken } = handovers[extId] ?? asText;
    try {
      const { data } = await client.send<{ result?: unknown }>({ url, params, data: body(ssid, password) });
      return isTaken(data);
    } catch (error) {
      // Only the text: the error itself holds the request with the password.
      console.error(`Error in API [${url}]:`, String(error));
      return isTaken();
    }
  }
}
