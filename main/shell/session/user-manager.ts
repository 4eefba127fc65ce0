import { computed, type Ref, shallowRef } from 'vue';
import { isRecord } from '@/common/records';
import { backoff, singleFlightByKey, sleep, withTimeout } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { storage } from '@/main/services/process-params/prefixed-storage';
import { appManager } from '../app/app-manager';
import { envConfig } from '../environment/environment';
import { defaultHttpClient } from '../http/request';
import { localization } from '../localization/localization';
import { ModuleService } from '../modules/module-service';
import { sendTokenToApp } from './native-token';

const logger = createLogger('[UserManager]');

export interface UserInfo {
  uuid: string;
  email: string;
  enterpriseUser?: { accountType?: unknown; enterpriseID?: number };
  [field: string]: unknown;
}

/** One login: the record is that of the token's user, or not known yet. */
interface Login {
  token: string;
  user?: UserInfo;
  /** The account service has confirmed the user since the page was opened. */
  isConfirmed?: true;
}

interface UserReply {
  code: number;
  data?: UserInfo;
}

const TOKEN_KEY = 'uToken';
const USER_KEY = 'userInfo';
/** The last user's id: a renewed login counts as his until its record has arrived. */
const LAST_ID_KEY = 'lastUserId';
/** The last characters of tokens that the user has signed out of. Nobody can sign in with them. */
const LEFT_KEY = 'leftLogins';
const MOST_LEFT = 5;
const TOKEN_COOKIE = 'utoken';
const COOKIE_DAYS = 30;
const SECONDS_PER_DAY = 24 * 60 * 60;
const LOGIN_EXPIRED = 20101;
const RECORD_RETRY = { base: 2000, cap: 60_000 };
const RECORD_TIMEOUT = 30_000;
/**
 * A connection to the cloud or to a machine waits this long for the record. Not longer, as the machine may have to be
 * stopped.
 */
const RECORD_PATIENCE = 3000;

function writeCookie(name: string, value: string, days: number): void {
  // biome-ignore lint/suspicious/noDocumentCookie: the cookie store is missing in most web views
  document.cookie = `${name}=${encodeURIComponent(value)}; path=/; max-age=${days * SECONDS_PER_DAY}`;
}

const endOf = (token: string) => token.slice(-12);

/** A record without an id doesn't count: it would pass for an answer, and the account service would not be asked again. */
const isUser = (record: unknown): record is UserInfo => isRecord(record) && Boolean(record.uuid);

function readStoredUser(): UserInfo | undefined {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(USER_KEY) || 'null');
    return isUser(stored) ? stored : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Who is signed in. Token and record change together, here alone; storage, cookie and native app hold copies.
 * Other web views write the storage too, so every question reads it anew.
 */
export class UserManager {
  readonly uTokenKey = TOKEN_KEY;
  readonly uToken = computed(() => this.login.value.token || undefined);
  readonly userInfo = computed(() => this.login.value.user);
  /** The user whose machines may be connected. After a new token it changes as soon as that token's user is known. */
  readonly userId = shallowRef<string>();

  private readonly login = shallowRef<Login>({ token: '' });
  /** The tokens of the present user, who may get a new one at any time. */
  private readonly ownTokens = new Set<string>();
  private leftToken = '';

  /** Empty when nobody is signed in. */
  get token(): string {
    return this.read().token;
  }

  getUToken(): Readonly<Ref<string | undefined>> {
    if (!this.token) logger.error('==========> utoken为空，即将退出登录');
    return this.uToken;
  }

  updateUToken(token: string): void {
    if (token !== this.token) {
      this.noteLeft(this.token, token);
      // In this order other web views never see the record of the last user beside the new token.
      localStorage.setItem(USER_KEY, '');
      localStorage.setItem(LAST_ID_KEY, this.userId.value ?? '');
      localStorage.setItem(TOKEN_KEY, token);
      this.enter({ token });
    }
    writeCookie(TOKEN_COOKIE, token, COOKIE_DAYS);
    this.updateTokenToApp(token);
  }

  updateTokenToApp(token: string): void {
    sendTokenToApp({ token, url: envConfig.passport_web_url });
  }

  clearCookie(): void {
    sendTokenToApp({ token: '', url: '' });
  }

  updateUserInfo(record: UserInfo): void {
    if (!isUser(record)) return;
    localStorage.setItem(USER_KEY, JSON.stringify(record));
    localStorage.removeItem(LAST_ID_KEY);
    this.enter({ token: this.token, user: record, isConfirmed: true });
  }

  getUserInfo(): UserInfo | undefined {
    return this.read().user;
  }

  /** Whether the answer to a request with this token may still be used: the same user is still signed in. */
  isOwnToken(token: string): boolean {
    return this.token === token || this.ownTokens.has(token);
  }

  /** The native app may still offer a login that the user has signed out of. */
  hasLeft(token: string): boolean {
    return token === this.leftToken;
  }

  async requestUserInfo(): Promise<UserInfo | undefined> {
    if (!this.getUToken().value) {
      localStorage.setItem(USER_KEY, '');
      return undefined;
    }
    const body = await this.askForUser(this.token);
    if (!body || body.code === 0) return body?.data;
    if (body.code !== LOGIN_EXPIRED) throw body;
    this.logout();
    return undefined;
  }

  /** A stored record may be older than the token beside it, so the account service is asked once. */
  async confirmUser(): Promise<UserInfo | undefined> {
    const { token, isConfirmed } = this.read();
    if (token && !isConfirmed) {
      const answer = this.askForUser(token);
      // A late answer still counts. Until it comes, the last user counts as signed in.
      await (this.userId.value ? withTimeout(answer, RECORD_PATIENCE).catch(() => undefined) : answer);
    }
    return this.getUserInfo();
  }

  /** While the account service doesn't tell whose the new login is, the last user's machines stay connected. */
  async confirmUserId(): Promise<string | undefined> {
    return (await this.confirmUser())?.uuid ?? this.userId.value;
  }

  logout(): void {
    logger.log('logout ======> ');
    this.noteLeft(this.token);
    this.forgetLogin();
    this.clearCookie();
    logger.log('after logout ======> ');
    appManager.showSwitchMenu = false;
    appManager.selectedMenuItemKey = 'products';
    ModuleService.deviceService().closeConnect();
    this.clearMinimizedTasks();
  }

  /**
   * To be called at the start, once the notes of a killed app are restored: its web view may have forgotten that the user
   * has signed out, and with the old login anybody would have his machines. A newer login of the native app stays.
   */
  dropLeftLogin(): void {
    const { token } = this;
    if (token && this.leftLogins.includes(endOf(token))) this.forgetLogin();
  }

  private get leftLogins(): string[] {
    const ends = storage().get<unknown>(LEFT_KEY);
    return Array.isArray(ends) ? ends : [];
  }

  private noteLeft(token: string, next = ''): void {
    const ends = [endOf(token), ...this.leftLogins].filter((end) => end && end !== endOf(next));
    storage().set(LEFT_KEY, ends.slice(0, MOST_LEFT));
  }

  private forgetLogin(): void {
    writeCookie(TOKEN_COOKIE, '', 0);
    for (const key of [USER_KEY, LAST_ID_KEY, 'deviceId', 'order_search_history', 'product_search_history']) {
      localStorage.setItem(key, '');
    }
    localStorage.removeItem(TOKEN_KEY);
    this.enter({ token: '' });
  }

  setAccount(): void {
    const language = localization.isChinese() ? 'zh' : 'en';
    window.open(`${envConfig.passport_web_url}/index.html#/${language}/profile-business`);
  }

  private read(): Login {
    const token = localStorage.getItem(TOKEN_KEY) ?? '';
    if (token !== this.login.value.token) this.enter({ token, user: token ? readStoredUser() : undefined });
    return this.login.value;
  }

  private enter(login: Login): void {
    const { token, user } = login;
    // Also if another web view signs out: the native app may still offer this login for a moment.
    if (!token) this.leftToken = this.login.value.token || this.leftToken;
    this.login.value = login;
    if (!token || (user && user.uuid !== this.userId.value)) this.ownTokens.clear();
    if (token && user) this.ownTokens.add(token);
    if (!token || user) {
      this.userId.value = token ? user?.uuid : undefined;
    } else {
      this.userId.value ??= localStorage.getItem(LAST_ID_KEY) || undefined;
      void this.identify(token);
    }
  }

  /**
   * Undefined when the service doesn't answer, or when the login has changed before it does. Callers share one question: if
   * many were left unanswered, the browser would hold back all other requests to the cloud.
   */
  private readonly askForUser = singleFlightByKey(async (token): Promise<UserReply | undefined> => {
    const url = `${envConfig.passport_url}/v1/user/basic`;
    const request = { url, headers: { utoken: token }, timeout: RECORD_TIMEOUT };
    const reply = await defaultHttpClient.send<UserReply>(request).catch(() => undefined);
    if (!reply?.data || token !== this.token) return undefined;
    if (reply.data.code === 0) this.updateUserInfo(reply.data.data!);
    return reply.data;
  });

  /** Until the record has arrived, the last user's machines stay connected: it may be the same user. */
  private async identify(token: string): Promise<void> {
    const isOpen = () => token === this.login.value.token && !this.login.value.user;
    for (let failures = 1; isOpen(); failures++) {
      const body = await this.askForUser(token);
      // Services that are called with an expired token hear of it too, and look for a newer login.
      if (body?.code === LOGIN_EXPIRED || !isOpen()) return;
      await sleep(backoff(failures, RECORD_RETRY));
    }
  }

  /** The task manager comes with the screens that minimise jobs; without it there is nothing to clear. */
  private clearMinimizedTasks(): void {
    const report = (error: unknown) =>
      logger.error('UserManager: failed to clear minimized tasks on logout', error);
    try {
      Promise.resolve(globalThis.minimizedTaskManager?.clearAllMinimizedStatus()).catch(report);
    } catch (error) {
      report(error);
    }
  }
}

export const userManager = new UserManager();
