/*
 * Declares the routes of the device pages and starts the device layer when the app is shown. The
 * debug pages stand in the table here, with the routes of `devicePages` spread in among them.
 * Installing is handed on to `installDevicePages`, while `appCreated` merely leaves a line in the
 * log.
 */
import { askTwice } from '@/common/timing';
import { createLogger } from '../bridge/logger';
import type { AppModule } from '../shell/modules/module-manager';
import { devicePages, installDevicePages } from './pages/device-pages';

const logger = createLogger('[DeviceModule]');

/** The routes of the device pages. The device layer itself starts only after the first page has loaded. */
export const DeviceModule: AppModule = {
  name: 'DeviceModule',
  routes: [
    {
      path: '/device/home',
      name: 'device-home',
      meta: { title: '设备管理测试页面' },
      // The import sits in a function, so the router loads the page's code when the route is
      // visited and not when this table is built. A static import would pull the view into
      // whatever loads the module.
      component: () => import('../packages/device/src/views/Home.vue'),
    },
    ...devicePages,
    {
      path: '/device-protocol-debug',
      name: 'device-protocol-debug',
      meta: { title: '服务协议调试' },
      component: () => import('../packages/device/src/views/job-debug/ProtocolDebug.vue'),
    },
    {
      path: '/device-process-debug',
      name: 'device-process-debug',
      meta: { title: '加工调试' },
      component: () => import('../packages/device/src/views/job-debug/ProcessDebug.vue'),
    },
    {
      path: '/device-process-debug-pv220',
      name: 'device-process-debug-pv220',
      meta: { title: 'PV220 加工调试' },
      component: () => import('../packages/device/src/views/job-debug/UvProcessDebug.vue'),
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
    {
      path: '/device-lr310-debug',
      name: 'device-lr310-debug',
      meta: { title: 'LR310/LR350 调试' },
      component: () => import('../packages/device/src/views/sablo-debug/SabloDebug.vue'),
    },
  ],
  appInstall: installDevicePages,
  // The import is passed as a function, which leaves it to `askTwice` when and how often it runs.
  // Devices start only after it has resolved. Nothing is caught here, so a failure of either step
  // rejects the returned promise.
  async appShown() {
    const { startDevices } = await askTwice(() => import('./start-devices'));
    await startDevices();
  },
  appCreated() {
    logger.log('device appCreated');
  },
};
