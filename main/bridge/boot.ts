import { uuid } from '@/common/ids';
import { askPatiently } from '@/common/timing';
import { findAppDataPath, getAppDataPath } from './app-home';
import { logger } from './logger';
import { connectNative } from './native-transport';
import { isNativeEnvironment } from './platform';
import { initBridge, type OpenSocket, RECONNECT_MS } from './relay';
import { remoteExecutor } from './remote-executor';

interface BootOptions {
  loadMainModule: () => Promise<unknown>;
  getAPPHomePath: () => Promise<string>;
  isNative?: boolean;
  /** The phone to which a page outside of the app is linked. */
  phoneHost?: string;
  reload?: () => void;
  openSocket?: OpenSocket;
}

/**
 * Links the page to the phone, then loads the main module. Outside of the app it waits for the phone's relay. When the phone
 * comes back after a loss, the page is reloaded, as its old state would pass for live.
 */
export function bootEntry({
  loadMainModule,
  getAPPHomePath,
  isNative = isNativeEnvironment,
  phoneHost = localStorage.getItem('remote_device_ip') || 'localhost',
  reload = () => location.reload(),
  openSocket,
}: BootOptions): void {
  const client = `pad_${uuid()}`;
  let reopened = false;

  /** Tries again, as one lost file must not leave the page empty. */
  const loadPage = () =>
    askPatiently(async () => {
      try {
        await loadMainModule();
      } catch (error) {
        reportFailure(error);
        throw error;
      }
    }).catch(() => undefined);

  async function onOpen(): Promise<void> {
    logger.log('=> connect websocket success');
    if (reopened) {
      logger.log('=> App 重启后 websocket 重连成功，刷新页面同步状态');
      return reload();
    }
    reopened = true;
    await findAppDataPath(getAPPHomePath);
    logger.log('=> app 根目录:', getAppDataPath());
    await loadPage();
  }

  function onClose(): void {
    logger.warn(`=> connect websocket error，${RECONNECT_MS}ms 后重连`);
    setTimeout(connectRelay, RECONNECT_MS);
  }

  function connectRelay(): void {
    initBridge(phoneHost, () => void onOpen().catch(reportFailure), onClose, { client, openSocket });
  }

  if (isNative) {
    connectNative();
    void loadPage();
  } else {
    connectRelay();
    remoteExecutor(phoneHost, undefined, openSocket);
  }
}

function reportFailure(error: unknown): void {
  logger.error('=> 启动失败', error);
}
