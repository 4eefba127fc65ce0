/*
 * Builds the table that ties each request name of the press to its HTTP method and path. The entry
 * from `lastReportsEntry` comes first; `request` makes the others.
 */
import { type ApiEntry, byAction } from '@/ext-framework/contract/device-api';
import { lastReportsEntry } from '../cloud-reports/cloud-report-ext';
import type { Ew550Ext } from './ew550-ext';
import type { Ew550Apis } from './requests';

type Entry = ApiEntry<keyof Ew550Apis>;

/**
 * In ms, for the two font requests; the other entries made here set no timeout of their own.
 */
const patient = { timeout: 20_000 };
/**
 * Shared by five requests: `post` reads, while name, unit, language and general info are all
 * written with `put`.
 */
const MACHINE_INFO = '/device/machineInfo';

/**
 * `fields` can add only `timeout` and `does`, so `mqtt` stays true for each entry made here.
 */
const request = (
  name: Entry['name'],
  type: string,
  url: string,
  fields: Pick<Entry, 'timeout' | 'does'> = {},
): Entry => ({ name, type, url, mqtt: true, ...fields });

/** All requests to the press. They go through the cloud. */
export const ew550ApiTable = (ext: Ew550Ext): Entry[] => [
  lastReportsEntry(ext),
  request('deviceInfo', 'post', MACHINE_INFO),
  request('setDeviceInfo', 'put', MACHINE_INFO),
  request('setDeviceName', 'put', MACHINE_INFO),
  request('setTemperatureUnit', 'put', MACHINE_INFO),
  request('setLanguage', 'put', MACHINE_INFO),
  request('getConfigs', 'post', '/device/configs'),
  request('setConfigs', 'put', '/device/configs'),
  request('getFontStatus', 'get', '/device/font', patient),
  request('sendFontPackage', 'post', '/device/font', patient),
  request('updateFirmware', 'post', '/update/firmware', { does: 'update' }),
  request('getDeviceLog', 'post', '/device/log'),
  request('clearDeviceData', 'post', '/device/reset-factory', { does: 'reset' }),
  request('vacuumDistanceCalibration', 'post', '/device/vacuum-distance-calibration', {
    does: byAction({ start: 'make', auto_set: 'make', manual_set: 'make' }),
  }),
];
