import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { ModuleService } from '../modules/module-service';
import { type UserInfo, userManager } from './user-manager';

const logger = createLogger('[ModuleBridge]');

/** The one way by which device code reads the login and reports that it has expired. */
export const ModuleBridge = {
  tokenExpiredHandling: false,
  /** The last login whose end the phone was told. */
  reportedToken: '',

  /** Whether the phone knows that the present login has ended: every new one can be reported anew. */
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

  /** The page's login; without one it takes that of the native app. Empty when nobody is signed in. */
  async requireUToken(): Promise<string> {
    if (userManager.token) return userManager.token;
    const token = await this.getKwsUToken();
    if (token && !userManager.token && !userManager.hasLeft(token)) {
      logger.log('[ModuleBridge] 采用原生登录态');
      userManager.updateUToken(token);
    }
    return userManager.token;
  },

  /** Takes a newer login from the native app, or tells it of the expiry: once for each login. */
  async handleUTokenExpired(): Promise<void> {
    const { token: expired } = userManager;
    // Nothing has expired for somebody who has signed out meanwhile.
    if (this.tokenExpiredHandling || !expired) return;
    this.tokenExpiredHandling = true;
    try {
      const token = await this.getKwsUToken();
      // Signed out or in anew meanwhile: another login would end the connection to the user's machine.
      if (userManager.token !== expired) return;
      if (token && token !== expired && !userManager.hasLeft(token)) {
        logger.log('[ModuleBridge] 20101：原生 token 有效，刷新 web 侧登录态');
        userManager.updateUToken(token);
        // The phone may offer again what it was told had ended: it is told once more if that still holds.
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
