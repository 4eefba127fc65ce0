import { type Ref, ref, shallowRef } from 'vue';
import { createLogger } from '@/main/bridge/logger';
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

const TOKEN_KEY = 'uToken';
const USER_KEY = 'userInfo';
const TOKEN_COOKIE = 'utoken';
const COOKIE_DAYS = 30;
const SECONDS_PER_DAY = 24 * 60 * 60;
const LOGIN_EXPIRED = 20101;

function writeCookie(name: string, value: string, days: number): void {
  // biome-ignore lint/suspicious/noDocumentCookie: the cookie store is missing in most web views
  document.cookie = `${name}=${encodeURIComponent(value)}; path=/; max-age=${days * SECONDS_PER_DAY}`;
}

/** The signed-in user: token and record, kept in storage, a cookie and the native app. */
export class UserManager {
  readonly uTokenKey = TOKEN_KEY;
  readonly uToken = ref<string>();
  readonly userInfo = shallowRef<UserInfo>();

  /** Other web views write the token too, so it is read from storage every time. */
  getUToken(): Ref<string | undefined> {
    this.uToken.value = localStorage.getItem(TOKEN_KEY) ?? '';
    if (!this.uToken.value) logger.error('==========> utoken为空，即将退出登录');
    return this.uToken;
  }

  updateUToken(token: string): void {
    this.uToken.value = token;
    localStorage.setItem(TOKEN_KEY, token);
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
    this.userInfo.value = record;
    localStorage.setItem(USER_KEY, JSON.stringify(record));
  }

  getUserInfo(): UserInfo | undefined {
    if (!this.userInfo.value) {
      const stored = localStorage.getItem(USER_KEY);
      if (stored) this.userInfo.value = JSON.parse(stored);
    }
    return this.userInfo.value;
  }

  async requestUserInfo(): Promise<UserInfo | undefined> {
    const token = this.getUToken().value;
    if (!token) {
      localStorage.setItem(USER_KEY, '');
      return undefined;
    }
    const reply = await defaultHttpClient
      .send<{ code: number; data?: UserInfo }>({
        url: `${envConfig.passport_url}/v1/user/basic`,
        headers: { utoken: token },
      })
      .catch(() => undefined);
    if (!reply) return undefined;
    const body = reply.data;
    if (body?.code === 0 && body.data) {
      this.updateUserInfo(body.data);
      return body.data;
    }
    if (body?.code === LOGIN_EXPIRED) {
      this.logout();
      this.userInfo.value = undefined;
      return undefined;
    }
    throw body;
  }

  logout(): void {
    logger.log('logout ======> ');
    this.userInfo.value = undefined;
    this.uToken.value = undefined;
    writeCookie(TOKEN_COOKIE, '', 0);
    for (const key of [USER_KEY, 'deviceId', 'order_search_history', 'product_search_history']) {
      localStorage.setItem(key, '');
    }
    localStorage.removeItem(TOKEN_KEY);
    this.clearCookie();
    logger.log('after logout ======> ');
    appManager.showSwitchMenu = false;
    appManager.selectedMenuItemKey = 'products';
    ModuleService.deviceService().closeConnect();
    this.clearMinimizedTasks();
  }

  setAccount(): void {
    const language = localization.isChinese() ? 'zh' : 'en';
    window.open(`${envConfig.passport_web_url}/index.html#/${language}/profile-business`);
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
