/*
 * Looks up and stores permanent tokens in the device cloud, both through one endpoint. A lookup
 * tries the device id and then the serial number, and treats a failed request as a miss. An upload
 * repeats after failures until it succeeds, runs out of attempts, or is overtaken by a change of
 * login or a newer upload for the same device.
 */
import { failureRecord } from '@/common/failure-text';
import type { HttpRequest } from '@/common/http-client';
import { sleep } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import type { DeviceIdentity } from '../wire/connector-context';
import { maskToken } from '../wire/log-copy';
import { callDeviceCloud, type DeviceCloud, NO_HOST, NO_TOKEN } from './device-cloud';

const logger = createLogger('[CloudToken]');

const TOKEN_URL = '/kelto-api/v1/device/user/permanent-token';
const TIMEOUT = 5000;
/** Waits before the second and each later attempt of an upload. */
const RETRY_DELAYS = [2000, 5000, 15_000];

interface TokenRecord {
  deviceId?: string | number | null;
  permanentToken?: string;
}

/** The cloud's copy of the permanent tokens, from which the user's other phones learn them. */
export class CloudTokens {
  /**
   * Counts uploads across all devices, so no two uploads share a number; `latest` holds the newest
   * number for each device id.
   */
  private generation = 0;
  private readonly latest = new Map<string, number>();

  constructor(private readonly cloud: DeviceCloud) {}

  readonly query = async ({ deviceId, sn }: DeviceIdentity): Promise<string | undefined> => {
    const byId = await this.queryBy('deviceId', deviceId);
    if (byId) return byId;
    const bySn = await this.queryBy('sn', sn);
    if (bySn) logger.log('云端按 sn 兜底命中永久 Token（疑似重绑后 deviceId 已变更）');
    else logger.log('云端无该设备永久 Token');
    return bySn;
  };

  readonly upload = async ({
    sn = '',
    deviceId = '',
    permanentToken,
  }: DeviceIdentity & { permanentToken: string }): Promise<boolean> => {
    const generation = ++this.generation;
    this.latest.set(deviceId, generation);
    const login = this.cloud.getToken();
    for (let attempt = 1; ; attempt++) {
      if (login !== this.cloud.getToken()) {
        // Another user may be signed in now, and must not get this user's key.
        logger.log('登录已变更，放弃上传');
        return false;
      }
      // Checked again after each wait, so an older upload that was sleeping can't overwrite the
      // token of a newer one.
      if (this.latest.get(deviceId) !== generation) {
        logger.log('该设备已有更新的 Token 上传任务，放弃本轮旧重试');
        return false;
      }
      try {
        await this.call({ method: 'POST', data: { sn, deviceId, permanentToken } });
        logger.log('永久 Token 已上传云端', deviceId, maskToken(permanentToken), attempt);
        return true;
      } catch (error) {
        const reason = failureRecord(error);
        // Without a login or host no request was sent, and the attempt ends here instead of using
        // up the waits.
        if (reason === NO_TOKEN || reason === NO_HOST) {
          logger.log('永久 Token 上传前置缺失（未登录/无域名），不重试');
          return false;
        }
        // The first failure reads index 0 and waits 2 s, the next two wait 5 s and 15 s. The
        // fourth finds no delay and gives up.
        const delay = RETRY_DELAYS[attempt - 1];
        if (delay === undefined) {
          logger.error(
            `永久 Token 上传云端失败，重试 ${RETRY_DELAYS.length} 次已耗尽（本地已保存，下次拿新 Token 自然覆盖）`,
          );
          return false;
        }
        logger.warn(`永久 Token 上传失败（第 ${attempt} 次），${delay / 1000}s 后重试`, reason);
        await sleep(delay);
      }
    }
  };

  /** `sn` is asked as well, because a machine that was bound anew has another id than its record. */
  private async queryBy(parameter: 'deviceId' | 'sn', value?: string): Promise<string | undefined> {
    if (!value) return undefined;
    // A numeric id 42 matches the text "42", and a record without an id counts as a match. Asked
    // by `sn`, any id is accepted.
    const isAsked = ({ deviceId }: TokenRecord) => parameter === 'sn' || String(deviceId ?? value) === value;
    try {
      const data = await this.call<TokenRecord[] | TokenRecord | null>({ params: { [parameter]: value } });
      // Brings the three forms of reply to one list: null becomes empty, a single record a list of
      // one, and a list stays as it is.
      const records = [data ?? []].flat();
      const token = records.find(
        (record) => record.permanentToken?.trim() && isAsked(record),
      )?.permanentToken;
      if (token) logger.log('云端命中永久 Token', parameter, value, maskToken(token));
      return token?.trim();
    } catch (error) {
      // A failure by id therefore still lets `query` go on to the serial number, and its caller
      // can't tell an error from a missing token.
      logger.warn('云端查询永久 Token 失败（按未命中降级）', failureRecord(error));
      return undefined;
    }
  }

  private call<T>(request: HttpRequest): Promise<T> {
    return callDeviceCloud<T>(this.cloud, { ...request, url: TOKEN_URL, timeout: TIMEOUT });
  }
}
