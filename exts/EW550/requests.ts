import type { DeviceApis } from '@/ext-framework/contract/device-api';

/** The requests of this line of machines; the tables beside say what each is. */
type Ew550Request =
  | 'clearDeviceData'
  | 'getDeviceLog'
  | 'getFontStatus'
  | 'sendFontPackage'
  | 'setDeviceInfo'
  | 'setLanguage'
  | 'setTemperatureUnit'
  | 'vacuumDistanceCalibration';

export type Ew550Apis = DeviceApis<Ew550Request>;
