import type { ExtDeviceContext } from '@/ext-framework/contract/device-context';
import { logger } from '@/main/bridge/logger';
import { COMMON_VIEW_EVENT, MESSAGE_VIEW_EVENT, PROJECT_VIEW_EVENT } from '@/main/bridge/view-events';
import { QoApi } from '@/main/services/facade';

/**
 * The device and native side of what an extension gets from the host. Each extension gets its own object and may change it.
 */
export function createExtDeviceContext(): ExtDeviceContext {
  return {
    logger,
    postMessageToMain: async <T>(name: string, payload?: unknown) =>
      (await QoApi.postMessageToMain(name, payload)) as T,
    // The main view is the only other view.
    postMessageToAllView: ({ action, payload }) => QoApi.postMessageToMain(action, payload),
    projectEventNames: PROJECT_VIEW_EVENT,
    messageEventNames: MESSAGE_VIEW_EVENT,
    commonEventNames: COMMON_VIEW_EVENT,
    zqm: QoApi.wasmKit,
    // A getter, as the phone may tell the path late.
    get appDataPath() {
      return QoApi.appDataPath;
    },
    path: undefined,
    fs: QoApi.fileHelper,
    fileHelper: QoApi.fileHelper,
    version: QoApi.version,
    uploadGcode: QoApi.uploadGcodeNew,
    sliceImage: QoApi.sliceImage,
  };
}
