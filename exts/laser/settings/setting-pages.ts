import { defineAsyncComponent } from 'vue';

// Loaded when they are first opened.

export const uiApp = {
  DeviceSetting: defineAsyncComponent(() => import('./DeviceSettings.vue')),
  GapModal: defineAsyncComponent(() => import('../lid/GapModal.vue')),
  RedBlueModal: defineAsyncComponent(() => import('../calibration/wizard/RedBlueModal.vue')),
  FocusModal: defineAsyncComponent(() => import('../calibration/wizard/FocusModal.vue')),
  ConsistencyModal: defineAsyncComponent(() => import('../calibration/wizard/ConsistencyModal.vue')),
};
