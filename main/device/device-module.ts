import { createLogger } from '../bridge/logger';
import type { AppModule } from '../shell/modules/module-manager';
import { LoginExpiryHandler } from '../shell/session/login-expiry';
import { ModuleBridge } from '../shell/session/module-bridge';

const logger = createLogger('[DeviceModule]');

/** The device pages and what the native call surface needs of the device layer. */
export const DeviceModule: AppModule = {
  name: 'DeviceModule',
  routes: [
    {
      path: '/device/home',
      name: 'device-home',
      meta: { title: '设备管理测试页面' },
      component: () => import('../packages/device/src/views/Home.vue'),
    },
  ],
  async appInit() {
    LoginExpiryHandler.setTokenExpiredOverride(() => ModuleBridge.handleUTokenExpired());
  },
  appInstall() {},
  appCreated() {
    logger.log('device appCreated');
  },
};
