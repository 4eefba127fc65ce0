import { isRecord, withoutNulls } from '@/common/records';
import { byAction, type DeviceRequest, type Ordered } from '@/ext-framework/contract/device-api';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { readMachineInfo, toHours } from '../series/machine-info';
import { type RunningStatus, transformResultRunningStatus } from '../series/states';

// What both protocols' tables make of the machine's answers.

export const HOUR = 3_600_000;

export const contentIdOf = ({ config }: SabloMaxDevice) => String(config.firmwareContentId);

/** By a word that nobody knows it works all the same: whoever connects meanwhile could not see its job, nor stop it. */
export const readRunningStatus =
  (ext: SabloMaxDevice) =>
  (status: RunningStatus = {}): LaserInfo => {
    const told = transformResultRunningStatus(status);
    const { mode, subMode } = status.curMode ?? {};
    if (mode !== 'Work' || told.currentStatus) return told;
    if (subMode === 'error') return { currentStatus: 'error' };
    // Without a state a job that burns would pass for none, and its flame for a reflection.
    return { currentStatus: ext.isInProcessing ? ext.deviceInfo.currentStatus : 'START_PROCESS' };
  };

export const mergeInfos = (infos: LaserInfo[]): LaserInfo => Object.assign({}, ...infos);

/** Whether a part is in the state in which the laser may burn. Without any the lid may be open, and the key out. */
export const readState =
  (field: string, safe: 'on' | 'off') =>
  ({ state }: { state?: unknown } = {}) => ({
    [field]: typeof state === 'string' && state !== '' && (state === 'on') === (safe === 'on'),
  });

/** Of machines with two sensors at their lid. With a safety key, both must see it closed. */
export const readLidSensors =
  (ext: SabloMaxDevice) =>
  (answer: Record<string, unknown> = {}) => {
    const { stateMCU, stateRK3562 } = answer;
    const supportMD = ext.md?.isSupport;
    // Later each sensor reports for itself alone.
    const [gapMCU, gapRK3562] = [stateMCU === 'off', stateRK3562 === 'off'];
    const gapClose = supportMD ? gapMCU && gapRK3562 : gapMCU || gapRK3562;
    ext.logInfo('====gapStatus', { stateMCU, stateRK3562, supportMD, gapClose });
    return { gapMCU, gapRK3562, gapClose };
  };

export const readPurifier = ({ exist }: { exist?: boolean } = {}) => ({ purifierExist: exist });

/** Each network once, the strongest first. Hidden ones have no name. */
export function readNetworks(networks: { ssid: string; level: number }[] = []): string[] {
  const byLevel = networks.filter(({ ssid }) => ssid).sort((a, b) => b.level - a.level);
  return [...new Set(byLevel.map(({ ssid }) => ssid))];
}

/**
 * Brings settings of the machine's own form to the one that pages show. What the machine can't tell stays as it is known:
 * a null would switch the check of the lid off.
 */
export function readSettings<T extends object>({ config }: Pick<SabloMaxDevice, 'config'>, told: T): T {
  const settings = withoutNulls(told);
  for (const [key, value] of Object.entries(settings)) {
    const converter = config.calibration[key];
    if (converter && value !== undefined) Object.assign(settings, { [key]: converter[1](value) });
  }
  return settings;
}

export const readConfigs =
  (ext: SabloMaxDevice) =>
  (configs: Record<string, unknown> = {}) => {
    ext.logInfo('lr320 设备设置 getConfigs', { ...configs });
    return ext.utils.convertLightFromeConfig(readSettings(ext, configs));
  };

export function readStatistics(answer: Record<string, unknown> = {}): LaserInfo {
  const { numOfflineWorking = 0, numOnlineWorking = 0, worktime, standbyTime } = answer;
  return {
    workTime: toHours(worktime),
    workTimes: Number(numOfflineWorking) + Number(numOnlineWorking),
    standByTime: worktime === undefined ? 0 : toHours(standbyTime),
  };
}

const DELAY_NAMES = [
  'openLaserDelay',
  'closeLocationDelay',
  'closeLaserDelay',
  'cornerDelay',
  'jumpLocationDelay',
  'jumpDistanceDelay',
  'dotLocationFinish',
  'laserOffJumpSpeed',
];

/** Asks for the motion delays of both lasers. */
export const delayQuestion = {
  action: 'infoGet',
  data: ['red', 'blue'].map((type) => ({ type, params: DELAY_NAMES })),
};

/** Of the part whose field has this value. Some machines tell none. */
export function motionDelaysOf(answers: unknown, field: 'type' | 'lensType', value: string) {
  const parts = Array.isArray(answers) ? answers.filter(isRecord) : [];
  return parts.find((part) => part[field] === value)?.para as object | undefined;
}

export const readMotionDelays = (answers: unknown) => ({
  red: { ...motionDelaysOf(answers, 'type', 'red') },
  blue: { ...motionDelaysOf(answers, 'type', 'blue') },
});

interface CloudCopy {
  /** Null where it has heard nothing. */
  attribute?: Record<string, { type?: string; info?: unknown }> | null;
}

/** What the cloud last heard of the machine, by the topic of the report. */
export const readCloudCopy = (ext: SabloMaxDevice) => (answer?: CloudCopy) => {
  const attribute = answer?.attribute ?? {};
  const { '/device/info': info, '/device/config': config, '/device/status': status } = attribute;
  if (!info || !config) {
    ext.logInfo('getAllDeviceInfo: Missing expected keys in attribute');
    return {};
  }
  try {
    const deviceInfo = ext.handleDeviceInfo(info.info as LaserInfo);
    const configInfo = isRecord(config.info)
      ? ext.utils.convertLightFromeConfig(readSettings(ext, config.info))
      : config.info;
    const lock = attribute['/machine_lock/status']?.type;
    // Machines without a lock never tell of it: a missing key would keep all jobs from them.
    if (lock) ext.updateDeviceInfo({ UsbKeyLockStatus: lock === 'CLOSE' });
    const running = readRunningStatus(ext)((status?.info ?? {}) as RunningStatus);
    return { deviceInfo: { ...deviceInfo, ...running }, configInfo };
  } catch (error) {
    ext.logError('getAllDeviceInfo: Unexpected error', error);
    return {};
  }
};

export const readInfo =
  (ext: SabloMaxDevice) =>
  (info: Parameters<typeof readMachineInfo>[0] = {}) =>
    readMachineInfo(info, contentIdOf(ext));

/** What tells the height of the head, and stops it, has the same name. */
export const moveFocus = byAction({ goTo: 'move', auto_start: 'move' });
/** So it is with what takes an interrupted job up again, and drops it. */
export const resumeJob = byAction({ start: 'make' });

/** Of the blue laser, which is a pointer up to this power. With more it burns what it stands still above. */
export const MAX_POINTER_POWER = 50;
export function lightBlueLaser({ data }: DeviceRequest): Ordered | undefined {
  return Number((data as { value?: unknown } | undefined)?.value) > MAX_POINTER_POWER ? 'heat' : undefined;
}

/** The old firmware takes a framing program as the bare body. */
export function sendGcodeAlone(request: DeviceRequest): DeviceRequest {
  return { ...request, data: (request.data as { gcode: string }).gcode };
}

/** The old firmware burns whatever it gets. */
export function assertFirmwareFile(request: DeviceRequest): DeviceRequest {
  if (!(request.data instanceof Blob)) throw new Error('no firmware file to install');
  return request;
}

/** How far the burning of an accessory's firmware has come. */
export function readProgress({ curr_progress = 0, total_progress = 1 }: Record<string, unknown>) {
  return { curr_progress: Number(curr_progress), total_progress: Number(total_progress) };
}
