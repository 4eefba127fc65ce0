import { createLogger } from '../bridge/logger';
import {
  setExtGetter,
  setExtLoader,
  setExtService,
  setExtsGetter,
} from '../shell/bridge-support/device-access';
import type { AppModule } from '../shell/modules/module-manager';
import { LoginExpiryHandler } from '../shell/session/login-expiry';
import { ModuleBridge } from '../shell/session/module-bridge';
import { kwsExtService } from './ext-service/app-wiring';
import { useExtCenterStore } from './extensions/ext-center-store';
import { ExtManager } from './manager/app-wiring';

declare global {
  interface DeviceSingletons {
    useExtCenterStore: typeof useExtCenterStore;
  }
}

const logger = createLogger('[DeviceModule]');

QO.useExtCenterStore = useExtCenterStore;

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
    {
      path: '/device-service-debug',
      name: 'device-service-debug',
      meta: { title: '设备服务调试' },
      component: () => import('../packages/device/src/views/device-service-debug/ServiceDebug.vue'),
    },
    {
      path: '/device-service-debug/list',
      name: 'device-service-debug-list',
      meta: { title: '设备列表' },
      component: () => import('../packages/device/src/views/device-service-debug/List.vue'),
    },
    {
      path: '/device-service-debug/feature',
      name: 'device-service-debug-feature',
      meta: { title: '设备功能' },
      component: () => import('../packages/device/src/views/device-service-debug/Feature.vue'),
    },
    {
      path: '/load-ext-debug',
      name: 'load-ext-debug',
      meta: { title: '加载扩展调试' },
      component: () => import('../packages/device/src/views/LoadExtDebug.vue'),
    },
  ],
  async appInit() {
    // The call surface may load at any moment: all of this comes before the first wait.
    setExtGetter(() => kwsExtService.ext());
    setExtsGetter(() => ExtManager.exts);
    setExtLoader((extId) => ExtManager.load(extId));
    setExtService(kwsExtService);
    LoginExpiryHandler.setTokenExpiredOverride(() => ModuleBridge.handleUTokenExpired());
    try {
      await ExtManager.init();
    } catch (error) {
      logger.warn('ExtManager.init 启动期失败，将延迟到首次加载扩展时重试', error);
    }
  },
  appInstall() {
    useExtCenterStore();
  },
  appCreated() {
    logger.log('device appCreated');
  },
};
