import { isRecord, withoutNulls } from '@/common/records';
import { byAction, type DeviceRequest, type Ordered } from '@/ext-framework/contract/device-api';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { readMachineInfo, toHours } from '../series/machine-info';
import { type RunningStatus, transformResultRunningStatus } from '../series/states';

// What both protocols' tables make of the machine's answers.

export const HOUR = 3_600_000;

export const contentIdOf = ({ config }: SabloMaxDevice) => String(config.firmwareContentId);

/** In an unknown sub-mode the machine counts as working: otherwise its job could be neither seen nor stopped. */
export const readRunningStatus =
  (ext: SabloMaxDevice) =>
  (status: RunningStatus = {}): LaserInfo => {
    const told = transformResultRunningStatus(status);
    const { mode, subMode } = status.curMode ?? {};
    if (mode !== 'Work' || told.currentStatus) return told;
    if (subMode === 'error') return { currentStatus: 'error' };
    // Without a state, a burning job would count as none, and its flame as a reflection.
    return { currentStatus: ext.isInProcessing ? ext.deviceInfo.currentStatus : 'START_PROCESS' };
  };

export const mergeInfos = (infos: LaserInfo[]): LaserInfo => Object.assign({}, ...infos);

/** Whether a part is in the state in which the laser may burn. An unknown state is not, as the lid may be open. */
export const readState =
  (field: string, safe: 'on' | 'off') =>
  ({ state }: { state?: unknown } = {}) => ({
    [field]: typeof state === 'string' && state !== '' && (state === 'on') === (safe === 'on'),
  });

/** For machines with two sensors at their lid. With a safety key, the lid only counts as closed if both say so. */
export const readLidSensors =
  (ext: SabloMaxDevice) =>
  (answer: Record<string, unknown> = {}) => {
    const { stateMCU, stateRK3562 } = answer;
    const supportMD = ext.md?.isSupport;
    // After this answer, each sensor reports only for itself.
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
 * Brings the machine's settings into the form that pages show. Missing values are left out, so that the known ones stay: a
 * null would switch the check of the lid off.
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

/** The delays of the part whose field has this value. Some machines have none. */
export function motionDelaysOf(answers: unknown, field: 'type' | 'lensType', value: string) {
  const parts = Array.isArray(answers) ? answers.filter(isRecord) : [];
  return parts.find((part) => part[field] === value)?.para as object | undefined;
}

export const readMotionDelays = (answers: unknown) => ({
  red: { ...motionDelaysOf(answers, 'type', 'red') },
  blue: { ...motionDelaysOf(answers, 'type', 'blue') },
});

interface CloudCopy {
  /** Null if the cloud has heard nothing. */
  attribute?: Record<string, { type?: string; info?: unknown }> | null;
}

/** What the cloud has last heard from the machine, by the topic of the report. */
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
    // Machines without a lock never report it: if it were stored as open, it would block all their jobs.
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

/** The same request also reads the head's height, and stops the head. So the action decides. */
export const moveFocus = byAction({ goTo: 'move', auto_start: 'move' });
/** Likewise, this request resumes an interrupted job, or drops it. */
export const resumeJob = byAction({ start: 'make' });

/** Up to this power the blue laser is only a pointer. With more, it burns the material that it stands above. */
export const MAX_POINTER_POWER = 50;
export function lightBlueLaser({ data }: DeviceRequest): Ordered | undefined {
  return Number((data as { value?: unknown } | undefined)?.value) > MAX_POINTER_POWER ? 'heat' : undefined;
}

/** The old firmware takes a framing program as the bare body. */
export function sendGcodeAlone(request: DeviceRequest): DeviceRequest {
  return { ...request, data: (request.data as { gcode: string }).gcode };
}

/** The old firmware installs whatever it gets. */
export function assertFirmwareFile(request: DeviceRequest): DeviceRequest {
  if (!(request.data instanceof Blob)) throw new Error('no firmware file to install');
  return request;
}

/** The progress while an accessory's firmware is being installed. */
export function readProgress({ curr_progress = 0, total_progress = 1 }: Record<string, unknown>) {
  return { curr_progress: Number(curr_progress), total_progress: Number(total_progress) };
}
