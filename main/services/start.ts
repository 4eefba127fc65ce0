/**
 * Completes the link to the phone. The main module imports this before anything else: the modules after it
 * read the key-value storage and fetch files while they load.
 */
import { findAppDataPath, getAppDataPath, setAppDataPath } from '../bridge/app-home';
import { setLocalServerPort } from '../bridge/local-server';
import { createLogger } from '../bridge/logger';
import { gLinkGlobal, isNativeEnvironment } from '../bridge/platform';
import { QoApi as facade } from './facade';
import { patchFetchToPhone } from './local-file-fetch';

declare global {
  /** Extensions, built apart from the host, find the facade here. */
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
