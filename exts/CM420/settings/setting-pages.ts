import { defineAsyncComponent } from 'vue';

// Loaded when they are first opened.

export const uiApp = {
  DeviceSetting: defineAsyncComponent(() => import('./DeviceSettings.vue')),
  Debug: defineAsyncComponent(() => import('../debug/DebugEntry.vue')),
};
