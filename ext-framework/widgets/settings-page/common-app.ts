import { defineAsyncComponent } from 'vue';

/** What the host shows of every machine that has a settings page. It comes with its first opening. */
export const commonApp = {
  DeviceDetail: defineAsyncComponent(() => import('./DeviceDetail.vue')),
};
