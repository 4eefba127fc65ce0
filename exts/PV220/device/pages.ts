import { defineAsyncComponent } from 'vue';

/** Loaded when they are first opened. */
export const uiApp = {
  DeviceSetting: defineAsyncComponent(() => import('../settings/DeviceSettings.vue')),
  /** For developers. */
  Debug: defineAsyncComponent(() => import('../debug/Debug.vue')),
};
