import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { ModuleService } from '../modules/module-service';
import type { UserInfo } from './user-manager';

const logger = createLogger('[ModuleBridge]');

/** The one way by which device code reads the login and reports that it has expired. */
export const ModuleBridge = {
  tokenExpiredHandling: false,
  expiredReported: false,

  getShopInfo() {
    return ModuleService.shopService().shopInfo;
  },
  getUserInfo(): UserInfo | undefined {
    return ModuleService.loginService().getUserInfo();
  },
  getUToken(): string {
    return ModuleService.loginService().utoken;
  },
  logout(): void {
    ModuleService.loginService().logout();
  },

  async getKwsUToken(): Promise<string> {
    try {
      return String((await QoApi.kwsAppConfigService.getUToken()) ?? '');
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

  /** Takes a newer login from the native app, or tells it of the expiry: once, until it brings a new one. */
  async handleUTokenExpired(): Promise<void> {
    if (this.tokenExpiredHandling) return;
    this.tokenExpiredHandling = true;
    try {
      const login = ModuleService.loginService();
      const token = await this.getKwsUToken();
      if (token && token !== login.utoken) {
        logger.log('[ModuleBridge] 20101：原生 token 有效，刷新 web 侧登录态');
        login.updateUToken(token);
        this.expiredReported = false;
      } else if (this.expiredReported) {
        logger.log('[ModuleBridge] 20101：本轮已上抛过 uToken 过期，跳过重复上抛');
      } else {
        this.expiredReported = true;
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
