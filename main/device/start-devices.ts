import { createLogger } from '../bridge/logger';
import {
  setConfigWifi,
  setExtGetter,
  setExtLoader,
  setExtService,
  setExtsGetter,
  setProcessingService,
} from '../shell/bridge-support/device-access';
import { DataSourceHolder } from '../shell/project-data/data-source-holder';
import { LoginExpiryHandler } from '../shell/session/login-expiry';
import { ModuleBridge } from '../shell/session/module-bridge';
import { startMqttClient } from './cloud/app-wiring';
import { kwsConfigWifi } from './config-wifi-service/app-wiring';
import { kwsExtService } from './ext-service/app-wiring';
import { startTellingNative } from './ext-service/native-side';
import { useExtCenterStore } from './extensions/ext-center-store';
import { ExtManager } from './manager/app-wiring';
import { installProjectData } from './manager/project-data';
import { kwsProcessingService } from './processing-service/app-wiring';

declare global {
  interface DeviceSingletons {
    useExtCenterStore: typeof useExtCenterStore;
  }
}

const logger = createLogger('[DeviceModule]');

/** Puts the device layer where pages, extensions and the call surface look for it, and goes online. */
export async function startDevices(): Promise<void> {
  QO.useExtCenterStore = useExtCenterStore;
  Object.assign(globalThis, { KWS: { kwsConfigWifi, kwsExtService, kwsProcessingService } });
  setExtGetter(() => kwsExtService.ext());
  setExtsGetter(() => ExtManager.exts);
  setExtLoader((extId) => ExtManager.load(extId));
  setExtService(kwsExtService);
  setConfigWifi(kwsConfigWifi);
  setProcessingService(kwsProcessingService);
  LoginExpiryHandler.setTokenExpiredOverride(() => ModuleBridge.handleUTokenExpired());
  installProjectData(DataSourceHolder);
  useExtCenterStore();
  startMqttClient().catch((error) => logger.error('[MQTT] startConnect 异常', error));
  startTellingNative();
  try {
    await ExtManager.init();
  } catch (error) {
    logger.warn('ExtManager.init 启动期失败，将延迟到首次加载扩展时重试', error);
  }
}
