/*
 * Starts the device layer for a new page. It first ends what the last page left behind, then
 * publishes the services and accessors, and only after that connects the account and loads the
 * extensions. Failures of these last two are logged and don't make the start fail.
 */
import { endLeftPreparation } from '@/gcode/job/preparation-queue';
import { createLogger } from '../bridge/logger';
import {
  setConfigWifi,
  setExtGetter,
  setExtLoader,
  setExtService,
  setExtsGetter,
  setProcessingService,
} from '../device-src-bridge/core/device-access';
import { startTellingNative } from '../device-src-bridge/pushes/native-side';
import {
  kwsConfigWifi,
  kwsExtService,
  kwsProcessingService,
} from '../device-src-bridge/services/page-services';
import { QoApi } from '../services/facade';
import { keepNotes } from '../services/process-params/kept-notes';
import { LoginExpiryHandler } from '../shell/session/login-expiry';
import { ModuleBridge } from '../shell/session/module-bridge';
import { userManager } from '../shell/session/user-manager';
import { ExtManager, startAccount } from './app';
import { useExtCenterStore } from './ext-center-store';
import { feedbackManager } from './pages/feedback/feedback-manager';

declare global {
  interface DeviceSingletons {
    useExtCenterStore: typeof useExtCenterStore;
  }
}

const logger = createLogger('[DeviceModule]');

/** Ends what the phone still does for the last page, which may have been closed in the middle of anything. */
async function settleLastPage(): Promise<void> {
  QoApi.fileHelper.endLeftOrder();
  // Not waited for, so ending an old preparation doesn't delay the start.
  void endLeftPreparation(() => QoApi.wasmKit.killGcodeGenerate());
  QoApi.openNative.deviceWarning(false);
  kwsConfigWifi.tellLeftRunIsOver();
  await keepNotes();
  userManager.dropLeftLogin();
}

/** Puts the device layer where pages, extensions and the call surface look for it, and goes online. */
export async function startDevices(): Promise<void> {
  // Must be finished before anything is published, or the clean-up could hit work of the new page.
  await settleLastPage();
  QO.useExtCenterStore = useExtCenterStore;
  Object.assign(globalThis, {
    KWS: { kwsConfigWifi, kwsExtService, kwsProcessingService },
    feedbackManager,
  });
  // Functions rather than values are handed over here, so each access gets the extension that is
  // current at that moment.
  setExtGetter(() => kwsExtService.ext());
  setExtsGetter(() => ExtManager.exts);
  setExtLoader((extId) => ExtManager.load(extId));
  setExtService(kwsExtService);
  setConfigWifi(kwsConfigWifi);
  setProcessingService(kwsProcessingService);
  LoginExpiryHandler.setTokenExpiredOverride(() => ModuleBridge.handleUTokenExpired());
  useExtCenterStore();
  // Runs on in the background: the extensions don't wait for the connection.
  startAccount().catch((error) => logger.error('[MQTT] startConnect 异常', error));
  startTellingNative();
  try {
    await ExtManager.init();
  } catch (error) {
    logger.warn('ExtManager.init 启动期失败，将延迟到首次加载扩展时重试', error);
  }
}
