import { defineAsyncComponent } from 'vue';

// They come with their first opening.

export const uiApp = {
  DeviceSetting: defineAsyncComponent(() => import('./DeviceSettings.vue')),
  Debug: defineAsyncComponent(() => import('../debug/DebugEntry.vue')),
};
