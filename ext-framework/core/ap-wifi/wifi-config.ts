import { HttpClient, isPage } from '@/common/http-client';
import { SabloSeries } from '../../contract/device-model';
import { ACCESS_POINT_IP, deviceHttpBaseUrl } from '../definition/device-address';

/** The requests by which machines get the user's network. */
const apiConfigs = {
  /** Takes name and password in one text. */
  configWifi: { url: '/net', params: { action: 'connsta' } },
  setWifi: { url: '/net/set_wifi' },
  setWifiBriselNew: { url: '/net/setWifi' },
};

type Answer = { result?: unknown } | null | undefined;

/** The models that get the network by `setWifi`. */
const newerModels: readonly string[] = ['FennowMax', 'Marrel', 'MarrelS', ...SabloSeries];

/** Sends the user's network to a machine, while the phone is in the machine's own Wi-Fi. */
export class WifiConfig {
  readonly deviceIp = ACCESS_POINT_IP;
  private readonly client = new HttpClient({ baseURL: deviceHttpBaseUrl(this.deviceIp), method: 'post' });

  setWifiInfoByExtId(ssid: string, password: string, extId: string): Promise<boolean> {
    if (extId === 'Brisel') return this.configWifiToBrisel(ssid, password);
    if (extId === 'Fennow') return this.configWifiToFennow(ssid, password);
    if (newerModels.includes(extId)) return this.configWifiToNew(ssid, password);
    return this.configWifiToOther(ssid, password);
  }

  async configWifiToBrisel(username: string, passwd: string): Promise<boolean> {
    return isNotRefused(await this.send('setWifiBriselNew', { username, passwd }));
  }

  /** The machine drops the connection when it changes the network, so a failed request doesn't mean anything. */
  async configWifiToFennow(ssid: string, password: string): Promise<true> {
    await this.send('configWifi', `"${ssid}" "${password}"`);
    return true;
  }

  async configWifiToNew(username: string, passwd: string): Promise<boolean> {
    return isNotRefused(await this.send('setWifi', { username, passwd }));
  }

  async configWifiToOther(ssid: string, password: string): Promise<boolean> {
    const answer = await this.send('configWifi', `${ssid} ${password}`);
    return answer?.result === 'ok';
  }

  /** Answers undefined when the request fails. */
  private async send(name: keyof typeof apiConfigs, data: unknown): Promise<Answer> {
    try {
      const { data: answer } = await this.client.send<Answer>({ ...apiConfigs[name], data });
      // Phones leave a Wi-Fi without internet by themselves, and then another network answers.
      if (isPage(answer)) throw new Error('a page came in place of the answer');
      return answer;
    } catch (error) {
      console.error(`Error in API [${name}]:`, String(error));
      return undefined;
    }
  }
}

const isNotRefused = (answer: Answer) => answer !== undefined && (answer?.result ?? 'ok') === 'ok';
