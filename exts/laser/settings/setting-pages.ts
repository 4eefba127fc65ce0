import { defineAsyncComponent } from 'vue';

// They come with their first opening.

export const uiApp = {
  DeviceSetting: defineAsyncComponent(() => import('./DeviceSettings.vue')),
  GapModal: defineAsyncComponent(() => import('../lid/GapModal.vue')),
  RedBlueModal: defineAsyncComponent(() => import('../calibration/wizard/RedBlueModal.vue')),
  FocusModal: defineAsyncComponent(() => import('../calibration/wizard/FocusModal.vue')),
  ConsistencyModal: defineAsyncComponent(() => import('../calibration/wizard/ConsistencyModal.vue')),
};
