import type {
  ConfigWifiService,
  ExtService,
  ProcessingService,
} from '../device-src-bridge/core/page-services';
import type { localization } from './localization/localization';

declare global {
  /** The singletons of the device layer. Each of its modules adds its own here. */
  interface DeviceSingletons {}

  var QO: DeviceSingletons;
  var _localization: typeof localization;
  /** The services that the native side calls directly. */
  var KWS: {
    kwsConfigWifi: ConfigWifiService;
    kwsExtService: ExtService;
    kwsProcessingService: ProcessingService;
  };
  /** Receives the login on Android. */
  var updateToken: { postMessage(message: string): void } | undefined;
  /** Closes the device selector; only set while it is open. */
  var _closeSelectDevice: (() => void) | undefined;
  /** Set by the screens that minimise running jobs. */
  var minimizedTaskManager: { clearAllMinimizedStatus(): unknown } | undefined;
}
