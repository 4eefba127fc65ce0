import { isRecord } from '@/common/records';
import { getAccessoriesFirmware } from '@/ext-framework/firmware/package-versions';
import type { FilmDefinition } from '../definition/film-definition';
import type { FilmInfo } from '../film-info';

/** What a printer tells of itself. */
export interface PrinterRecord {
  id?: string;
  deviceId?: string;
  deviceName?: string;
  sn?: string;
  mac?: string;
  machineType?: string;
  machineSubType?: string;
  printHead?: string;
  firmware?: { package_version?: string; version?: Record<string, string> };
  ip?: Record<string, string>;
}

function readFirmware(
  firmware: NonNullable<PrinterRecord['firmware']>,
  { boards, firmwareContentId }: Pick<FilmDefinition, 'boards' | 'firmwareContentId'>,
): FilmInfo {
  const versions = { ...firmware.version };
  const { [boards.laserService]: service } = versions;
  const [main] = getAccessoriesFirmware(firmware, String(firmwareContentId));
  // Old firmware tells only the versions of its boards.
  const version = main!.contentVersion || service || '';
  return {
    version,
    accessoriesFirmware: [{ ...main!, contentVersion: version }],
    sub_version: { ...versions, ...(service && { [boards.mainService]: service }) },
  };
}

export function readPrinter(record: PrinterRecord | undefined, definition: FilmDefinition): FilmInfo {
  const { deviceName, firmware, ip, mac, machineType, machineSubType, printHead } = record ?? {};
  return {
    deviceId: record?.id || record?.deviceId || '',
    name: deviceName,
    deviceName,
    connectIp: '',
    snCode: record?.sn ?? '',
    mac,
    power: 0,
    machineType,
    machineSubType,
    printHead,
    ...(firmware && readFirmware(firmware, definition)),
    ...(ip && { ip: ip['wlan0-ip'], usbIp: ip['usb0-ip'], ethIp: ip['eth0-0-ip'] }),
  };
}

/** Reports only name what has changed. Fields without a value are left out, so that the known ones stay. */
export const readPrinterChanges = (record: PrinterRecord, definition: FilmDefinition): FilmInfo =>
  Object.fromEntries(
    Object.entries(readPrinter(record, definition)).filter(([, value]) => (value ?? '') !== ''),
  );

export interface CloudCopy {
  deviceInfo: FilmInfo;
  configInfo: FilmInfo;
  statusInfo: PrinterStatus;
}

/** How a printer stands, in its own words. */
export interface PrinterStatus {
  curMode?: { mode?: FilmInfo['curStatus']; subMode?: FilmInfo['subMode'] };
  tempHumidty?: { temp?: number; humity?: number };
  waterBottle?: FilmInfo['waterBottle'];
  inkBottle?: FilmInfo['inkVolume'];
  heater?: { connectState?: string | null } | null;
  deviceBusyState?: FilmInfo['deviceBusyState'];
  gapState?: FilmInfo['gapState'];
}

interface CloudAnswer {
  /** Null for topics of which the cloud has heard nothing. */
  attribute?: Record<string, { info?: unknown } | undefined> | null;
}

/** What the cloud last heard of the printer, by the topic of the report. Undefined when it has not heard all of them. */
export function readCloudCopy(answer: CloudAnswer, definition: FilmDefinition): CloudCopy | undefined {
  const attribute = answer?.attribute ?? {};
  const [info, config, status] = ['/device/info', '/device/config', '/device/status'].map(
    (topic) => attribute[topic]?.info,
  );
  if (!isRecord(info) || !isRecord(config) || !isRecord(status)) {
    console.error('getAllDeviceInfo: Missing expected keys in attribute', Object.keys(attribute));
    return undefined;
  }
  return { deviceInfo: readPrinterChanges(info, definition), configInfo: config, statusInfo: status };
}

const toHours = (seconds: number) => (seconds / 3600).toFixed(1);

export const readWorkingInfo = (answer: { timeModeWorking: number; timeSystemWork: number }) => ({
  ...answer,
  timeModeWorking: toHours(answer.timeModeWorking),
  timeSystemWork: toHours(answer.timeSystemWork),
});

/** The progress of installing an accessory's firmware. */
export const readBurnProgress = ({
  curr_progress = 0,
  total_progress = 1,
}: Record<string, unknown> = {}) => ({
  curr_progress: Number(curr_progress),
  total_progress: Number(total_progress),
});

/** The light's brightness as pages show it, in percent. */
export function readOldConfigs(configs: { fillLightBrightness?: unknown }) {
  const fillLight = Math.round((Number(configs.fillLightBrightness) / 255) * 100) || 0;
  return { ...configs, temperatureUnit: 'A', speakerSound: 50, fillLight };
}
