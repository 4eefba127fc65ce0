/*
 * Collects the layer components that the installer registers by name. Some of them are imported
 * directly, others through loadLater.
 */
import type { Component } from 'vue';
import ConfigProvider from '../foundation/config-provider/ConfigProvider.vue';
import { loadLater } from '../foundation/load-later';
import { Dialog } from './dialog/show-dialog';
import { Notification } from './notification/notification-host';
import Overlay from './overlay/Overlay.vue';
import Popup from './popup/Popup.vue';
import Toast from './toast/Toast.vue';
import ToastContainer from './toast/ToastContainer.vue';

/**
 * The share sheet gets its name here as text, while its import waits inside a function.
 */
export const components: Component[] = [
  ConfigProvider,
  Dialog,
  Notification,
  Overlay,
  Popup,
  Toast,
  ToastContainer,
  loadLater('ovd-share-sheet', () => import('./share-sheet/ShareSheet.vue')),
];
