import type { HttpRequest } from '@/common/http-client';
import { sleep } from '@/common/timing';
import { callDeviceCloud, type DeviceCloud } from '../../auth/device-cloud';
import type { BindDevice } from './run-state';

const ROOT = '/kelto-api/v1/device/user';
const TIMEOUT = 60_000;
const LOGIN_EXPIRED = 20101;
const LISTING_QUERIES = 10;
const LISTING_INTERVAL = 5000;

interface BindDeviceReply extends Partial<Omit<BindDevice, 'isOnline'>> {
  isOnline?: number | boolean;
}

function readDevice({ isOnline, ...fields }: BindDeviceReply): BindDevice {
  const { id = 0, sn = '', deviceCode = '', deviceName = '', domain = '', attribute = '' } = fields;
  return { id, sn, isOnline: Number(isOnline) === 1, deviceCode, deviceName, domain, attribute };
}

export function isTimeout(error: unknown): boolean {
  return (error as { code?: unknown } | undefined)?.code === 'ECONNABORTED';
}

/** What the cloud does for a machine that joins or leaves the signed-in account. */
export class AccountDevices {
  constructor(
    private readonly cloud: DeviceCloud,
    private readonly onLoginExpired: () => void,
  ) {}

  /** The code with which the machine binds itself. */
  async createBindCode(): Promise<string> {
    const { bindCode } = await this.request<{ bindCode: string }>({ url: 'user-bind-code', method: 'POST' });
    return bindCode;
  }

  async unbind(deviceId: string): Promise<void> {
    await this.request({ url: 'unbind-device', method: 'POST', data: { deviceId } });
  }

  async list(): Promise<BindDevice[]> {
    const reply = await this.request<{ list?: BindDeviceReply[] } | null>({ url: 'bind-devices' });
    return (reply?.list ?? []).map(readDevice);
  }

  /** Asks until the cloud knows where the machine is. */
  async checkBindSuccess(sn: string | undefined): Promise<boolean> {
    for (let query = 0; query < LISTING_QUERIES; query++) {
      if ((await this.list()).find((device) => device.sn === sn)?.domain) return true;
      await sleep(LISTING_INTERVAL);
    }
    return false;
  }

  private async request<T>({ url, ...request }: HttpRequest): Promise<T> {
    try {
      return await callDeviceCloud<T>(this.cloud, { timeout: TIMEOUT, ...request, url: `${ROOT}/${url}` });
    } catch (error) {
      if ((error as { code?: unknown }).code === LOGIN_EXPIRED) this.onLoginExpired();
      throw error;
    }
  }
}
