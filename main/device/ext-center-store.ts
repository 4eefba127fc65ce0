/*
 * Offers the device manager's view of the current device as a Pinia store. It keeps no state of
 * its own: the manager's members are passed on as they are, computed values follow the current
 * extension, and the functions forward to the manager.
 */
import { defineStore } from 'pinia';
import { computed } from 'vue';
import type { Ext } from '@/ext-framework/contract/ext';
import { DataSourceHolder } from '../shell/project-data/data-source-holder';
import { deviceManager, ExtManager } from './app';
import { deviceAssetsByModel } from './assets/device-assets';
import { showDeviceSelector, showFeedbackModel } from './pages/device-popups';

/** The current device for pages that don't import the device layer. They find the store by this id. */
export const useExtCenterStore = defineStore('deviceService', () => {
  const { ext, extId, currentInstanceId, connected, hasConnected, deviceData, isFraming, isProcessing } =
    deviceManager;
  const info = computed(() => deviceManager.deviceInfo.value);

  // `info` and `currentData` are one and the same computed value under two names.
  return {
    ext,
    extId,
    currentInstanceId,
    connected,
    hasConnected,
    deviceData,
    info,
    currentData: info,
    dataSource: computed(() => DataSourceHolder.dataSource),
    isFrameMode: isFraming,
    isInProcessing: isProcessing,
    newDeviceError: computed(() => ext.value?.deviceErrorManager.newDeviceError.value),
    isShowDeviceErrorModal: computed(() => ext.value?.deviceErrorManager.isShowDeviceErrorModal.value),

    getExt: (instanceId: string) => deviceManager.getExt(instanceId),
    // The default is evaluated at each call, so without an argument the device that is current at
    // that moment counts. The result is undefined when the manager has no extension for the id.
    getProcessing: (instanceId = currentInstanceId.value): Ext['processing'] | undefined =>
      deviceManager.getExt(instanceId)?.processing,
    // Resolves to undefined when there is no current device.
    updateDeviceInfo: async () => ext.value?.initDeviceInfo(),
    updateDeviceSettingInfo: () => undefined,
    reconnectDevice: (instanceId: string) => deviceManager.reconnectDevice(instanceId),
    closeConnect: () => deviceManager.closeConnect(currentInstanceId.value),
    deviceSelectorPopup: showDeviceSelector,
    showFeedbackModelPopup: showFeedbackModel,
    getTagNameById: (id: string) => ExtManager.getTagNameById(id),
    getDeviceAssets: () => deviceAssetsByModel.value,
  };
});
