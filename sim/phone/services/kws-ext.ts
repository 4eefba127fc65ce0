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

/** Frequent states must not fill the memory of a phone that runs for days. */
const MAX_NOTICES = 1000;

/** The native screens around the page. They are not here: what they would show is written down. */
export function kwsExtService({ notices }: PhoneContext): NativeService {
  const record =
    (method: string) =>
    ([value]: [unknown]) => {
      notices.push({ service: 'kwsExtService', method, value, time: Date.now() });
      if (notices.length > MAX_NOTICES) notices.shift();
      return true;
    };
  return {
    ...Object.fromEntries(NOTICES.map((method) => [method, record(method)])),
    /** For developer pages: everything that was pushed so far. */
    getNotices: () => notices,
  };
}
