import type { NativeService, PhoneContext } from '../service';

const NOTICES = [
  'updateInfo',
  'updateDeviceList',
  'updateFirmwareStatus',
  'updateDeviceLogStatus',
  'updateMqttConnected',
  'updateProcessingState',
  'deviceAlarm',
  'needCalibration',
  'vacuumCalibrationStateChanged',
  'vacuumCalibrationResult',
  'bridgeNotify',
];

/** Stands in for the native screens around the page: what they would show is recorded. */
export function kwsExtService({ notices, keptNotices }: PhoneContext): NativeService {
  const record =
    (method: string) =>
    ([value]: [unknown]) => {
      notices.push({ service: 'kwsExtService', method, value, time: Date.now() });
      if (notices.length > keptNotices) notices.shift();
      return true;
    };
  return {
    ...Object.fromEntries(NOTICES.map((method) => [method, record(method)])),
    /** For developer pages, which ask each second: all notices together would soon be megabytes. */
    getLastNotice: ([name]: [string]) =>
      notices.findLast(({ value }) => (value as { name?: string } | undefined)?.name === name)?.value,
  };
}
