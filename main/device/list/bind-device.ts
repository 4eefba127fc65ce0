import { withoutNulls } from '@/common/records';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { coverOf } from '../assets/device-assets';
import { domain2ip } from '../auth/device-domain';
import { hostCodeOf, modelOf } from '../models';
import type { CloudReports, DeviceItem } from './device-item';

/** A machine of the account as the cloud lists it. */
export interface BindDeviceRecord {
  id: string | number;
  domain?: string;
  deviceCode?: string;
  deviceName?: string;
  sn?: string;
  isOnline?: boolean;
  attribute?: CloudReports;
  [field: string]: unknown;
}

const REPORTED_INFO = '/device/info';
const REPORTED_STATUS = '/device/status';
const REPORTED_STATE = '/v1/platform/device/state';
const REPORTED_CLIMATE = '/v1/project/peripheral/temp_humity';
/** The words by which machines of all lines report that they have a job, begun or not. */
const WORK_WORDS = /^(Work(?!Cancel)|P_WORKING|P_PAUSE|WORK_(PREPARED|STARTED|PAUSED))/;
/**
 * The status of a heat press that is being calibrated, which can only be ended through the cloud. Lasers have a mode of that
 * name.
 */
const CALIBRATED = 'P_TESTING';

function firstDeviceInfo({ deviceCode, sn = '', attribute, id, ip }: DeviceItem): DeviceInfo | undefined {
  if (modelOf(deviceCode)?.link?.isListedByClimate) {
    const device = { extId: deviceCode, power: 0, snCode: sn, deviceId: id, id, ip };
    return { ...device, ...attribute?.[REPORTED_CLIMATE] };
  }
  if (!attribute) return undefined;
  const info: DeviceInfo & { laserPower?: DeviceInfo['power'] } = withoutNulls(
    attribute[REPORTED_INFO]?.info ?? {},
  );
  return {
    extId: info.deviceCode || deviceCode,
    power: info.laserPower || 0,
    snCode: info.sn || sn,
    status: attribute[REPORTED_STATUS]?.info ?? {},
    ...info,
  };
}

/** Fields that the rest of the app reads as text. */
const TEXTS = ['domain', 'deviceCode', 'deviceName', 'sn', 'firmwareVersion', 'wifi'] as const;

/** A field of another type would fail at the first comparison, and with it the whole list. */
function readRecord(told: BindDeviceRecord): BindDeviceRecord {
  const record = withoutNulls(told);
  for (const name of TEXTS) {
    const value: unknown = record[name];
    if (typeof value === 'number') record[name] = String(value);
    else if (typeof value !== 'string') delete record[name];
  }
  return record;
}

const isFilled = (text: unknown): text is string => typeof text === 'string' && text.trim() !== '';

/** The row of a machine of the account. */
export function handleBindDevice(told: BindDeviceRecord): DeviceItem {
  const record = readRecord(told);
  if (record.id === undefined) throw new Error('a device without an id');
  const { domain = '', attribute, deviceName } = record;
  const deviceCode = hostCodeOf(record.deviceCode ?? '');
  const info = attribute?.[REPORTED_INFO]?.info;
  const item: DeviceItem = {
    ...record,
    id: String(record.id),
    ip: domain2ip(domain) || domain,
    sn: record.sn ?? '',
    isOnline: Number(record.isOnline) === 1,
    deviceCode,
    deviceName: [deviceName, info?.deviceName, info?.name].find(isFilled) ?? '',
    deviceImage: coverOf(deviceCode),
    isBind: true,
  };
  item.deviceInfo = firstDeviceInfo(item);
  return item;
}

/** Whether a machine has a job, by its last report to the cloud. For a machine that is offline this is unknown. */
export function isReportedAtWork({ isOnline, attribute }: DeviceItem): boolean {
  const { type, info } = attribute?.[REPORTED_STATUS] ?? {};
  const { curMode, workStatus } = (info ?? {}) as { curMode?: { mode?: unknown }; workStatus?: unknown };
  // Some machines report only events to the cloud, not their status.
  const word = curMode?.mode ?? workStatus ?? type ?? attribute?.[REPORTED_STATE]?.mode;
  // Some firmware sends a blank before the word.
  return isOnline && (workStatus === CALIBRATED || WORK_WORDS.test(String(word).trim()));
}
