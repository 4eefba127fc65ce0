import { type App, defineAsyncComponent } from 'vue';
import type { RouteRecordRaw } from 'vue-router';
import { directionParam } from '@/main/shell/pages/page-stack';

const loadListPage = () => import('./DeviceListPage.vue');

/** The pages on which users manage their machines. */
export const devicePages: RouteRecordRaw[] = [
  { path: '/deviceManage', meta: { name: 'deviceManage' }, component: loadListPage },
  {
    path: '/deviceSetting',
    name: 'device-setting',
    meta: { name: 'device-setting' },
    component: () => import('./setting/DeviceSetting.vue'),
    // Not every extension has a settings page. "Back" is never refused: the page of a lost machine leads further back.
    async beforeEnter({ query, params }) {
      if (params[directionParam()] === 'back') return true;
      const { detailOf, machineOf } = await import('./setting/device-detail');
      return detailOf(machineOf(query.deviceId)) !== undefined;
    },
  },
  {
    path: '/select-device-page',
    name: 'selectDevicePage',
    meta: { title: '选择设备' },
    component: () => import('./selector/SelectDevicePage.vue'),
  },
];

/** Registers the pages for templates that use them by name. */
export function installDevicePages(app: App): void {
  app.component('DeviceListPage', defineAsyncComponent(loadListPage));
  app.component(
    'SelectDevice',
    defineAsyncComponent(() => import('./selector/SelectDevice.vue')),
  );
}
