import { defineAsyncComponent } from 'vue';

// Loaded when they are first opened.

/** The settings page, and sheets that show and hide themselves by the extension's state. */
export const uiApp = {
  DeviceSetting: defineAsyncComponent(() => import('./DeviceSettings.vue')),
  HeightSettingModal: defineAsyncComponent(() => import('../focus/HeightSettingModal.vue')),
  CalibLaserModal: defineAsyncComponent(() => import('../calibration/CalibLaserModal.vue')),
  Debug: defineAsyncComponent(() => import('../debug/Debug.vue')),
  WalkBorderTipModal: defineAsyncComponent(() => import('../job/WalkBorderTipModal.vue')),
};
