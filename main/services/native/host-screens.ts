import { call, nativeClient } from '../native-client';

type Push = (value: unknown) => unknown;

/** The native screens around the page: what they tell the page at its start, and what they have to be told. */
export const KwsAppConfigClient = nativeClient(
  'kwsAppConfigService',
  {
    getUToken: call<() => string>(5000),
    getEnv: call<() => string>(5000),
    getLanguage: call<() => string>(5000),
    serviceDidSetup: call(5000),
    notifyUTokenExpired: call(5000),
    /** Replaces the web view's own receiver of logins when the page runs outside of the app. */
    updateToken: call<(message: string) => unknown>(5000),
  },
  { events: 'log' },
);

export const KwsExtClient = nativeClient(
  'kwsExtService',
  {
    updateInfo: call<Push>(5000),
    updateDeviceList: call<Push>(5000),
    updateFirmwareStatus: call<Push>(5000),
    updateDeviceLogStatus: call<Push>(5000),
    deviceAlarm: call<Push>(5000),
    needCalibration: call<Push>(5000),
    vacuumCalibrationStateChanged: call<Push>(5000),
    vacuumCalibrationResult: call<Push>(5000),
    updateMqttConnected: call<Push>(5000),
    updateProcessingState: call<Push>(3000),
    bridgeNotify: call<Push>(5000),
  },
  { events: 'log' },
);

interface RipSourceRequest {
  taskId: string;
  workDir: string;
  sourceDir: string;
  manifest: unknown;
}

export const KwsProcessingClient = nativeClient(
  'kwsProcessingService',
  {
    prepareRipSourceZip: call<(request: RipSourceRequest) => unknown>(60_000),
    updateUploadGcodeStatus: call<(status: unknown, progress: unknown) => unknown>(undefined, {
      params: (status, progress) => [{ status, progress }],
    }),
    packageRipInputZip: call<(request: { sourceDir: string }) => unknown>(60_000),
    migrateRipTaskFiles: call<(request: { taskId: string; sourceDir: string }) => unknown>(60_000),
    exportAllDeviceJson: call(30_000),
    getSmartMaskPath: call<() => string>(30_000),
  },
  { events: 'log' },
);
