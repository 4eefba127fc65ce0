import { isOtherMachine } from '@/common/ids';
import { hasPassed, withTimeout } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import type { Authenticator, ConnectorContext, DeviceIdentity } from '../wire/connector-context';
import { maskToken } from '../wire/log-copy';
import { failureCode } from '../wire/request-error';
import { AuthBlockedError, type AuthStateEvent, emitAuthState } from './auth-state';
import type { CloudTokens } from './cloud-tokens';
import { resolveDeviceIdentity } from './device-identity';
import type { DeviceTokenStore } from './device-token-store';
import { mockAnswer, mockScenario } from './token-auth-mock';

const logger = createLogger('[TokenAuth]');

/** For how long a machine waits for its button. */
const BUTTON_SECONDS = 15;
/** Longer than the button's window, so that the machine's own answer comes first. */
const AUTH_STATUS_TIMEOUT = 18_000;
const CLOUD_RECHECK_INTERVAL = 60_000;
const ADDRESS_TIMEOUT = 3000;

export interface TokenAuthOptions {
  /** The signed-in user's id; asks the account service where the app does not know it yet. */
  getUserId(): Promise<string | undefined>;
  /**
   * The user of the last login, for as long as the account service doesn't tell whose the new one is. Mostly it is the same
   * user.
   */
  getLastUserId(): string | undefined;
  /** The key by which machines know the user. */
  signIn(userId: string): Promise<string | undefined>;
  /** The user's last key, without asking the cloud. */
  findKeptKey(userId: string): Promise<string | undefined>;
  tokenStore: Pick<DeviceTokenStore, 'getLocal' | 'save'>;
  cloudTokenApi: Pick<CloudTokens, 'query' | 'upload'>;
  resolveDeviceIdentity?: (address: string) => DeviceIdentity;
  /** Whether the device still has the address; undefined when nobody can tell. */
  isStillAt(deviceId: string, address: string): Promise<boolean | undefined>;
  /** The serial number of the machine that answers at the address in the phone's network. */
  readSerialNumber(address: string): Promise<string | undefined>;
}

/** What a machine hands out when it admits the app. */
interface Grant {
  sessionToken?: string;
  /** A new permanent token. */
  token?: string;
}

interface Attempt extends DeviceIdentity {
  context: ConnectorContext;
  userId: string;
  /**
   * The account service has confirmed whose login it is. Without that, the cloud might give the keys of another user, which
   * would be stored as this one's.
   */
  isOwnLogin: boolean;
  /** The permanent token that was sent, or the empty text. */
  sentToken: string;
}

/** By cloud id: when the cloud was last asked for a newer token after a refusal. */
const cloudRechecks = new Map<string, number>();

/**
 * Gets the app admitted by a machine of the new protocol: by the permanent token that the user holds for it,
 * else by its button.
 */
export class TokenAuth implements Authenticator {
  /** Addresses where another machine than the expected one has refused the app. */
  private readonly strangers = new Set<string>();

  constructor(private readonly options: TokenAuthOptions) {}

  async authenticate(context: ConnectorContext): Promise<void> {
    const scenario = mockScenario();
    if (scenario) {
      logger.log(
        `[mock] Token 鉴权 mock 生效（场景 ${scenario}），跳过真实 parity（验完请移除对应 localStorage key）`,
      );
    }
    const toldId = await this.options.getUserId();
    const userId = toldId ?? this.options.getLastUserId();
    if (!userId) throw new Error('userInfo is undefined');
    const isOwnLogin = toldId !== undefined;
    const userKey = await (isOwnLogin ? this.options.signIn(userId) : this.options.findKeptKey(userId));
    if (!userKey) throw new Error('userKey is undefined');
    const resolve = this.options.resolveDeviceIdentity ?? resolveDeviceIdentity;
    const identity = context.device ?? resolve(context.ip);
    const attempt: Attempt = { ...identity, context, userId, isOwnLogin, sentToken: '' };
    attempt.sentToken = await this.findToken(attempt);
    const timezone = Intl.DateTimeFormat().resolvedOptions().timeZone;
    let grant: Grant;
    try {
      grant = scenario
        ? await mockAnswer(scenario, 'parity')
        : await context.request<Grant>({
            url: '/user/parity',
            data: { userID: userId, userKey, timezone, token: attempt.sentToken },
          });
    } catch (failure) {
      return this.onParityRefused(attempt, failure, scenario);
    }
    this.setSessionToken(context, grant);
    void this.savePermanentToken(attempt, grant.token);
  }

  /**
   * Whether a machine that has refused the app, and is not the expected one, still has the address. It is not asked again,
   * as that would disturb its owner.
   */
  async isKnownStranger(address: string, sn: string): Promise<boolean> {
    return this.strangers.has(address) && this.isStranger(address, sn);
  }

  private async findToken({ userId, isOwnLogin, deviceId, sn, context }: Attempt): Promise<string> {
    const { tokenStore, cloudTokenApi } = this.options;
    if (!deviceId) {
      logger.warn(
        `按 IP 未解析到设备云端 id（ip=${context.ip}），跳过 Token 查询（如为安全固件将走按键流程）`,
      );
      return '';
    }
    const local = await tokenStore.getLocal(userId, deviceId);
    if (local) {
      logger.log(`携带本地永久 Token 连接 token=${maskToken(local)}`);
      return local;
    }
    const remote = isOwnLogin && (await cloudTokenApi.query({ deviceId, sn }));
    if (!remote) return '';
    logger.log(`本地无 Token，云端命中并回写本地 token=${maskToken(remote)}`);
    await tokenStore.save(userId, deviceId, remote);
    return remote;
  }

  private async onParityRefused(attempt: Attempt, failure: unknown, scenario?: string): Promise<void> {
    const { context } = attempt;
    const code = failureCode(failure);
    if ([406, 409, 503].includes(code as number)) {
      if (await this.mayBeAnother(attempt)) {
        throw new Error(`another machine may answer at ${context.ip} (code ${code})`);
      }
      // A machine at work refuses an old token with the same code. Without the newer token nobody could stop it from here.
      if (code !== 406 && (await this.hasNewerToken(attempt))) throw staleTokenError(context.ip);
    }
    switch (code) {
      case 406:
        if (!context.interactiveAuth) {
          logger.log('parity 406（后台探测连接）：不进按键确认流，直接按拒绝处理');
          throw new AuthBlockedError(context.ip, 406);
        }
        if (await this.hasNewerToken(attempt)) throw staleTokenError(context.ip);
        return this.confirmByButton(attempt, scenario);
      case 409:
        this.report(context, 'occupied');
        throw new AuthBlockedError(context.ip, 409);
      case 503:
        this.report(context, 'busy');
        throw new AuthBlockedError(context.ip, 503);
      case 511:
        this.report(context, 'failed');
        throw new SessionTokenError(context.ip, failure);
      default:
        throw failure;
    }
  }

  /**
   * Whether the refusal may come from another machine than the expected one: a restarted router may have given it the
   * address, or the phone is in another network. Such a refusal must neither end the connection to the expected machine nor
   * cut it off from the cloud, and the user must not have to press the other machine's button.
   */
  private async mayBeAnother({ context, deviceId, sn }: Attempt): Promise<boolean> {
    if (!deviceId) return false;
    const [isStillThere, isStranger] = await Promise.all([
      withTimeout(this.options.isStillAt(deviceId, context.ip), ADDRESS_TIMEOUT).catch(() => undefined),
      this.isStranger(context.ip, sn),
    ]);
    // A user who waits for the connection can't wait for the cloud as well.
    return isStranger || !(isStillThere ?? context.interactiveAuth);
  }

  private async isStranger(address: string, sn?: string): Promise<boolean> {
    const isStranger = isOtherMachine(sn, await this.options.readSerialNumber(address));
    if (isStranger) this.strangers.add(address);
    else this.strangers.delete(address);
    return isStranger;
  }

  /** Whether there is another token than the refused one. The next attempt will send it. */
  private async hasNewerToken({ userId, isOwnLogin, deviceId, sn, sentToken }: Attempt): Promise<boolean> {
    const { tokenStore, cloudTokenApi } = this.options;
    if (!deviceId) return false;
    const local = await tokenStore.getLocal(userId, deviceId);
    if (local && local !== sentToken) {
      logger.log('携带的 Token 已过期，本地已有新值（配网刚落库），断开重连以新 Token 自愈');
      return true;
    }
    const lastRecheck = cloudRechecks.get(deviceId) ?? Number.NEGATIVE_INFINITY;
    if (!isOwnLogin || !sentToken || !hasPassed(CLOUD_RECHECK_INTERVAL, lastRecheck)) return false;
    cloudRechecks.set(deviceId, Date.now());
    const remote = await cloudTokenApi.query({ deviceId, sn });
    if (!remote || remote === sentToken) return false;
    await tokenStore.save(userId, deviceId, remote);
    logger.log(
      '携带的本地 Token 已失效，云端有新值（他端恢复出厂后重新获取），断开重连以新 Token 自愈（每设备 60s 窗口内仅尝试一次）',
    );
    return true;
  }

  private async confirmByButton(attempt: Attempt, scenario?: string): Promise<void> {
    const { context } = attempt;
    logger.log(`parity 406：进入设备按键确认流程（等待窗口 ${BUTTON_SECONDS}s）`);
    this.report(context, 'waiting', BUTTON_SECONDS);
    let grant: Grant;
    try {
      grant = scenario
        ? await mockAnswer(scenario, 'authStatus')
        : await context.request<Grant>({ url: '/user/auth-status', timeout: AUTH_STATUS_TIMEOUT });
    } catch (failure) {
      return this.onButtonRefused(attempt, failure);
    }
    this.setSessionToken(context, grant);
    await this.savePermanentToken(attempt, grant.token);
    this.report(context, 'success');
    logger.log('设备按键确认成功，连接放行');
  }

  private async onButtonRefused(attempt: Attempt, failure: unknown): Promise<never> {
    const { context } = attempt;
    switch (failureCode(failure)) {
      case 'timeout':
        logger.warn('auth-status 本地等待超时（未收到设备回复），按按键超时处理');
        this.report(context, 'timeout');
        throw new AuthBlockedError(context.ip, 410);
      case 410:
        this.report(context, 'timeout');
        throw new AuthBlockedError(context.ip, 410);
      case 503:
        this.report(context, 'busy');
        throw new AuthBlockedError(context.ip, 503);
      case 511:
        await this.savePermanentToken(attempt, (failure as { data?: Grant }).data?.token);
        this.report(context, 'failed');
        throw new SessionTokenError(context.ip, failure);
      default:
        this.report(context, 'failed');
        throw failure;
    }
  }

  private setSessionToken(context: ConnectorContext, { sessionToken }: Grant): void {
    if (typeof sessionToken !== 'string' || !sessionToken) return;
    context.setSessionToken(sessionToken);
    logger.log(`sessionToken 已写入连接（后续业务请求逐个携带）token=${maskToken(sessionToken)}`);
  }

  private async savePermanentToken(
    { context, userId, deviceId, sn }: Attempt,
    token?: string,
  ): Promise<void> {
    if (!token) return;
    if (!deviceId) {
      logger.warn(
        `设备下发了新永久 Token 但未解析到设备云端 id（ip=${context.ip}），无法保存——下次连接将再次要求按键`,
      );
      return;
    }
    const { snCode } = (await context.getInfo()) ?? {};
    // The token of another machine would replace that of the expected one, on all phones of the user.
    if (isOtherMachine(sn, snCode)) return logger.warn(`another machine answers at ${context.ip}`);
    const { tokenStore, cloudTokenApi, getUserId } = this.options;
    await tokenStore.save(userId, deviceId, token);
    // While the machine waited for its button, another user may have signed in. The upload would give him the token.
    if ((await getUserId()) !== userId) return logger.log('登录已变更，放弃上传');
    void cloudTokenApi.upload({ sn, deviceId, permanentToken: token });
  }

  /** Only a user who waits for the connection sees a prompt. */
  private report(context: ConnectorContext, state: AuthStateEvent['state'], timeoutSec?: number): void {
    if (context.interactiveAuth) emitAuthState({ ip: context.ip, state, ...(timeoutSec && { timeoutSec }) });
  }
}

function staleTokenError(ip: string): Error {
  return new Error(`本地永久 Token 已失效且云端有新值（ip=${ip}），断开后由自动重连携新 Token 自愈`);
}

class SessionTokenError extends Error {
  readonly code = 511;

  constructor(ip: string, failure: unknown) {
    // Errors end up in logs, and the data of this reply holds a token.
    const { code, message } = failure as { code: number; message?: string };
    super(`设备 sessionToken 生成失败（code 511，ip=${ip}），断开后由自动重连自愈`, {
      cause: { code, message },
    });
  }
}
