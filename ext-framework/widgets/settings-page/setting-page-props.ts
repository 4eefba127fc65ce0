import type { SettingPageKey } from '../../contract/setting-page';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { WidgetRecord } from '../form/widget-props';

/** The properties of a model's own settings component, `uiApp.DeviceSetting`. */
export interface DeviceSettingProps<E extends DeviceExtBase = DeviceExtBase> {
  ext: E;
  /** Looks for newer firmware, and tells the user if there is none. */
  checkUpdateFirmware: () => Promise<void>;
  showFirmwareRedDot: boolean;
}

/** The rows of each section. */
export type SettingList = Partial<Record<SettingPageKey, WidgetRecord[]>>;
