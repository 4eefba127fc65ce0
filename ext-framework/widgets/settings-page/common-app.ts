import { defineAsyncComponent } from 'vue';

/** Pages of the host for every machine with settings. Loaded when first opened. */
export const commonApp = {
  DeviceDetail: defineAsyncComponent(() => import('./DeviceDetail.vue')),
};
