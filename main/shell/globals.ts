import type {
  ConfigWifiService,
  ExtService,
  ProcessingService,
} from '../device-src-bridge/core/page-services';
import type { localization } from './localization/localization';

declare global {
  /** The device layer's singletons; each of its modules adds its own. */
  interface DeviceSingletons {}

  var QO: DeviceSingletons;
  var _localization: typeof localization;
  /** What the native side calls directly. */
  var KWS: {
    kwsConfigWifi: ConfigWifiService;
    kwsExtService: ExtService;
    kwsProcessingService: ProcessingService;
  };
  /** Takes the login over on Android. */
  var updateToken: { postMessage(message: string): void } | undefined;
  /** Hides the device selector while it is open. */
  var _closeSelectDevice: (() => void) | undefined;
  /** Belongs to the screens that minimise running jobs. */
  var minimizedTaskManager: { clearAllMinimizedStatus(): unknown } | undefined;
}
