/**
 * Sets up the connection to the phone. The main module must import this first, because other modules read the storage and
 * fetch files while they load.
 */
import { findAppDataPath, getAppDataPath, setAppDataPath } from '../bridge/app-home';
import { setLocalServerPort } from '../bridge/local-server';
import { createLogger } from '../bridge/logger';
import { gLinkGlobal, isNativeEnvironment } from '../bridge/platform';
import { QoApi as facade } from './facade';
import { patchFetchToPhone } from './local-file-fetch';

declare global {
  /** Extensions are built separately from the host, and find the services here. */
  var QoApi: typeof facade;
  var zqm: typeof facade.wasmKit;
}

const logger = createLogger('[localServer]');

globalThis.QoApi = facade;
globalThis.zqm = facade.wasmKit;
if (!isNativeEnvironment) {
  patchFetchToPhone(globalThis.serverIp ?? 'localhost');
  globalThis.updateToken = {
    postMessage: (message) => void facade.kwsAppConfigService.updateToken(message).catch(() => undefined),
  };
}
setAppDataPath(getAppDataPath());
void findAppDataPath(() => facade.fileHelper.getAPPHomePath());
facade.openFile.parseOpenFilePath();
facade.openNative.hookLocalStorage();
void askForLocalServerPort();

async function askForLocalServerPort(): Promise<void> {
  if (!gLinkGlobal.gLinkIsAndroid) return;
  try {
    setLocalServerPort(Number(await facade.app.getLocalServicePort()));
  } catch (error) {
    logger.warn('getLocalServicePort 失败,兜底 12332', error);
  }
}
