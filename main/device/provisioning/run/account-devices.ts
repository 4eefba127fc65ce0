import { failureRecord } from '@/common/failure-text';
import type { HttpRequest } from '@/common/http-client';
import { isRecord, withoutNulls } from '@/common/records';
import { sleep } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { callDeviceCloud, type DeviceCloud } from '../../auth/device-cloud';
import type { BindDevice } from './run-state';

const logger = createLogger('[蓝牙-wifi-绑定设备]');

const ROOT = '/kelto-api/v1/device/user';
const TIMEOUT = 60_000;
const LOGIN_EXPIRED = 20101;
const LISTING_QUERIES = 10;
const LISTING_INTERVAL = 5000;

interface BindDeviceReply extends Partial<Omit<BindDevice, 'isOnline'>> {
  isOnline?: number | boolean;
}

function readDevice({ isOnline, ...told }: BindDeviceReply): BindDevice {
  const fields = withoutNulls(told);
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

  /** The code that the machine needs to join the account. */
  async createBindCode(): Promise<string> {
    const { bindCode } = await this.request<{ bindCode: string }>({ url: 'user-bind-code', method: 'POST' });
    return bindCode;
  }

  async unbind(deviceId: string): Promise<void> {
    await this.request({ url: 'unbind-device', method: 'POST', data: { deviceId } });
  }

  async list(): Promise<BindDevice[]> {
    const reply = await this.request<{ list?: BindDeviceReply[] } | null>({ url: 'bind-devices' });
    return (reply?.list ?? []).filter(isRecord).map(readDevice);
  }

  /** Asks until the cloud knows the machine's address. Undefined if the cloud does not answer. */
  async checkBindSuccess(sn: string | undefined): Promise<boolean | undefined> {
    try {
      for (let query = 0; query < LISTING_QUERIES; query++) {
        if ((await this.list()).find((device) => device.sn === sn)?.domain) return true;
        await sleep(LISTING_INTERVAL);
      }
      return false;
    } catch (error) {
      logger.error('查询绑定结果失败', failureRecord(error));
      return undefined;
    }
  }

  private async request<T>({ url, ...request }: HttpRequest): Promise<T> {
    const login = this.cloud.getToken();
    try {
      return await callDeviceCloud<T>(this.cloud, { timeout: TIMEOUT, ...request, url: `${ROOT}/${url}` });
    } catch (error) {
      // If an older login has expired, there is nothing to do: by now there is a newer one.
      const isPresentLogin = login === this.cloud.getToken();
      if ((error as { code?: unknown }).code === LOGIN_EXPIRED && isPresentLogin) this.onLoginExpired();
      throw error;
    }
  }
}
