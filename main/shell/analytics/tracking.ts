/** The data about a device that is reported, taken from an extension's device record. */
export interface AnalyticsDevice {
  id?: string;
  snCode?: string;
  name?: string;
  type?: string;
  power?: unknown;
  version?: string | number;
  showVersion?: string;
  standByTime?: unknown;
  workTime?: unknown;
  workTimes?: unknown;
  taskTimes?: unknown;
  taskTotal?: unknown;
  extVersion?: string;
}

export interface AnalyticsException {
  code?: unknown;
  msg?: unknown;
  snCode?: string;
}

const IDENTITY_KEY = 'identity_SN';

/**
 * The device registered last. withAnalyticsDevice compares with it and goes back to it. It is
 * remembered even if there is no kit.
 */
let currentDevice: AnalyticsDevice | undefined;

export function trackEvent(eventName: string, properties?: Record<string, unknown>): void {
  globalThis.sensors?.track(eventName, properties);
}

export function bindAnalyticsIdentity(sn: string): void {
  globalThis.sensors?.bind(IDENTITY_KEY, sn);
}

/**
 * Makes `device` the one that later events belong to. Without a device the present registration
 * stays as it is. The shown version is preferred to the raw one: `version` 200 with `showVersion`
 * "2.1" is reported as "2.1". `workTimes` takes the first of three fields that is not empty or
 * zero.
 */
export function registerAnalyticsDevice(device?: AnalyticsDevice): void {
  if (!device) return;
  globalThis.sensors?.registerPage({
    deviceInfo: {
      power: device.power,
      connectType: device.type,
      extId: device.id,
      name: device.name,
      snCode: device.snCode,
      version: device.showVersion || String(device.version ?? ''),
      standByTime: device.standByTime,
      workTime: device.workTime,
      workTimes: device.workTimes || device.taskTimes || device.taskTotal,
      extVersion: device.extVersion,
    },
  });
  bindAnalyticsIdentity(device.snCode || device.id || '');
  currentDevice = device;
}

/** Runs `call` while the page's events are assigned to `device`. After that they belong to the previous device again. */
export function withAnalyticsDevice(device: AnalyticsDevice | undefined, call: () => void): void {
  const previous = currentDevice;
  // Devices are told apart by `snCode` alone. For the current device nothing is registered, which
  // spares four kit calls around the event.
  const isOther = device !== undefined && device.snCode !== previous?.snCode;
  if (isOther) registerAnalyticsDevice(device);
  // `call` must send its events synchronously, because the previous device is registered again as
  // soon as it returns.
  call();
  if (isOther) registerAnalyticsDevice(previous);
}

export function gtmDeviceException(exception: AnalyticsException, device?: AnalyticsDevice): void {
  const { code, msg, snCode } = exception;
  // The serial number sent with the event is the exception's own. That of `device` reaches the kit
  // through the page properties.
  withAnalyticsDevice(device, () => trackEvent('deviceException', { code, msg, snCode }));
}
