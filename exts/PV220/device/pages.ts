import { defineAsyncComponent } from 'vue';

/** They come with their first opening. */
export const uiApp = {
  DeviceSetting: defineAsyncComponent(() => import('../settings/DeviceSettings.vue')),
  /** For developers. */
  Debug: defineAsyncComponent(() => import('../debug/Debug.vue')),
};
