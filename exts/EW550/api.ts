import type { ApiEntry } from '@/ext-framework/contract/device-api';
import { lastReportsEntry } from '../cloud-reports/cloud-report-ext';
import type { Ew550Ext } from './ew550-ext';
import type { Ew550Apis } from './requests';

type Entry = ApiEntry<keyof Ew550Apis>;

const FONT_MS = 20_000;
const MACHINE_INFO = '/device/machineInfo';

const request = (name: Entry['name'], type: string, url: string, timeout?: number): Entry => ({
  name,
  type,
  url,
  mqtt: true,
  ...(timeout && { timeout }),
});

/** Everything that the press can be asked; all of it goes through the cloud. */
export const ew550ApiTable = (ext: Ew550Ext): Entry[] => [
  lastReportsEntry(ext),
  request('deviceInfo', 'post', MACHINE_INFO),
  request('setDeviceInfo', 'put', MACHINE_INFO),
  request('setDeviceName', 'put', MACHINE_INFO),
  request('setTemperatureUnit', 'put', MACHINE_INFO),
  request('setLanguage', 'put', MACHINE_INFO),
  request('getConfigs', 'post', '/device/configs'),
  request('setConfigs', 'put', '/device/configs'),
  request('getFontStatus', 'get', '/device/font', FONT_MS),
  request('sendFontPackage', 'post', '/device/font', FONT_MS),
  request('updateFirmware', 'post', '/update/firmware'),
  request('getDeviceLog', 'post', '/device/log'),
  request('clearDeviceData', 'post', '/device/reset-factory'),
  request('vacuumDistanceCalibration', 'post', '/device/vacuum-distance-calibration'),
];
