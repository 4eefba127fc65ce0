import { disownProgram } from '@/gcode/job/unowned-program';
import { getAppDataPath } from '@/main/bridge/app-home';
import { QoApi } from '@/main/services/facade';
import { envConfig } from '@/main/shell/environment/environment';
import { defaultHttpClient } from '@/main/shell/http/request';
import { localization } from '@/main/shell/localization/localization';
import { ModuleBridge } from '@/main/shell/session/module-bridge';
import {
  boundDeviceNotices,
  connectionManager,
  deviceManager,
  mqttClient,
  NativeConfigWifiViewModel,
  onlineDeviceManager,
} from '../../device/app';
import { getHostType } from '../../device/cloud/host-type';
import { KwsConfigWifi } from './kws-config-wifi';
import { KwsExtService } from './kws-ext-service';
import { KwsProcessingService } from './kws-processing-service';

// The three services that the native screens and the developers' pages find in `KWS`.

export const kwsExtService = new KwsExtService({
  deviceManager,
  onlineDeviceManager,
  mqttClient,
  localization,
  deviceLog: {
    async download(url) {
      const { data } = await defaultHttpClient.send<Blob>({ url, responseType: 'blob' });
      return data;
    },
    async createUploader() {
      const { PresignedUploader } = await import('../../device/upload/presigned-uploader');
      return new PresignedUploader(envConfig.request_common_url);
    },
    getUserToken: () => ModuleBridge.requireUToken(),
    getHostType,
  },
});

async function loadGenerator() {
  const [{ GcodeGeneratorService }, { createGeneratorPlatform }] = await Promise.all([
    import('@/gcode/service'),
    import('@/gcode/host'),
  ]);
  const host = {
    get appDataPath() {
      return getAppDataPath();
    },
    fs: QoApi.fileHelper,
    zqm: QoApi.wasmKit,
  };
  return new GcodeGeneratorService(createGeneratorPlatform(host));
}

export const kwsProcessingService = new KwsProcessingService({
  device: deviceManager,
  getAppDataPath,
  loadGenerator,
  disownProgram: () => disownProgram(QoApi.fileHelper, getAppDataPath()),
});

export const kwsConfigWifi = new KwsConfigWifi({
  // Created directly, as the native screens belong to no page that would own the view model.
  createViewModel: () => new NativeConfigWifiViewModel(),
  notices: boundDeviceNotices,
  findDevice: (id) => onlineDeviceManager.findDevice(id),
  readDevices: () => onlineDeviceManager.getUserBindDevices(),
  removeDevice(device) {
    // The machine was given a job while the cloud was slow to answer. It is removed only after that job.
    if (deviceManager.isAtOwnJob(device.id)) return mqttClient.handleDeviceUnbind(device.id);
    connectionManager.removeDeviceConnection(device);
    onlineDeviceManager.removeBoundDevice(device.id);
  },
});
