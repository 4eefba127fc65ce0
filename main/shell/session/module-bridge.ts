import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { ModuleService } from '../modules/module-service';
import { type UserInfo, userManager } from './user-manager';

const logger = createLogger('[ModuleBridge]');

/** Device code uses only this to read the login and to report that it has expired. */
export const ModuleBridge = {
  tokenExpiredHandling: false,
  /** The last login that was reported to the phone as expired. */
  reportedToken: '',

  /** Whether the phone was told that the current login has expired. Each new login can be reported again. */
  get expiredReported(): boolean {
    return this.reportedToken !== '' && this.reportedToken === userManager.token;
  },

  getShopInfo() {
    return ModuleService.shopService().shopInfo;
  },
  getUserInfo(): UserInfo | undefined {
    return userManager.getUserInfo();
  },
  getUToken(): string {
    return userManager.token;
  },
  logout(): void {
    userManager.logout();
  },

  async getKwsUToken(): Promise<string> {
    try {
      const token: unknown = await QoApi.kwsAppConfigService.getUToken();
      return typeof token === 'string' ? token : '';
    } catch (error) {
      logger.error('[ModuleBridge] getUToken error', error);
      return '';
    }
  },

  async notifyUTokenExpired(): Promise<void> {
    try {
      await QoApi.kwsAppConfigService.notifyUTokenExpired();
    } catch (error) {
      logger.error('[ModuleBridge] notifyUtokenExpired error', error);
    }
  },

  /** The page's login. Without one, that of the native app is used. Empty if nobody is signed in. */
  async requireUToken(): Promise<string> {
    if (userManager.token) return userManager.token;
    const token = await this.getKwsUToken();
    if (token && !userManager.token && !userManager.hasLeft(token)) {
      logger.log('[ModuleBridge] 采用原生登录态');
      userManager.updateUToken(token);
    }
    return userManager.token;
  },

  /** Uses a newer login of the native app. If there is none, tells the app once that the current one has expired. */
  async handleUTokenExpired(): Promise<void> {
    const { token: expired } = userManager;
    // If the user has signed out meanwhile, there is nothing to do.
    if (this.tokenExpiredHandling || !expired) return;
    this.tokenExpiredHandling = true;
    try {
      const token = await this.getKwsUToken();
      // If the user has signed out or in again meanwhile, his login stays: another one would end the connection to his
      // machine.
      if (userManager.token !== expired) return;
      if (token && token !== expired && !userManager.hasLeft(token)) {
        logger.log('[ModuleBridge] 20101：原生 token 有效，刷新 web 侧登录态');
        userManager.updateUToken(token);
        // The phone may offer a login again that was reported as expired. If it is still expired, that must be reported once
        // more.
        this.reportedToken = '';
      } else if (this.expiredReported) {
        logger.log('[ModuleBridge] 20101：本轮已上抛过 uToken 过期，跳过重复上抛');
      } else {
        this.reportedToken = expired;
        logger.log('[ModuleBridge] 20101：原生无新 token，上抛 notifyUTokenExpired');
        await this.notifyUTokenExpired();
      }
    } catch (error) {
      logger.error('[ModuleBridge] handleUTokenExpired error', error);
    } finally {
      this.tokenExpiredHandling = false;
    }
  },
};
