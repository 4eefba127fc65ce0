import { type App, defineAsyncComponent } from 'vue';
import type { RouteRecordRaw } from 'vue-router';
import { createLogger } from '@/main/bridge/logger';
import { installDevicePopups } from '../extensions/device-popups';
import DeviceListPage from './DeviceListPage.vue';
import { showDeviceSelector } from './selector/show-device-selector';

const logger = createLogger('[DevicePages]');

/** The pages on which users manage their machines. */
export const devicePages: RouteRecordRaw[] = [
  { path: '/deviceManage', meta: { name: 'deviceManage' }, component: DeviceListPage },
  {
    path: '/deviceSetting',
    name: 'device-setting',
    meta: { name: 'device-setting' },
    component: () => import('./setting/DeviceSetting.vue'),
  },
  {
    path: '/select-device-page',
    name: 'selectDevicePage',
    meta: { title: '选择设备' },
    component: () => import('./selector/SelectDevicePage.vue'),
  },
];

/** Gives the other modules what they use of these pages. */
export function installDevicePages(app: App): void {
  app.component('DeviceListPage', DeviceListPage);
  app.component(
    'SelectDevice',
    defineAsyncComponent(() => import('./selector/SelectDevice.vue')),
  );
  installDevicePopups({
    showDeviceSelector,
    openFeedbackPopup: () => logger.warn('there are no feedback screens'),
  });
}
