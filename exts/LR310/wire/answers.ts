import { isRecord } from '@/common/records';
import { wholeVersion } from '@/ext-framework/contract/firmware';
import type { Lr310Ext } from '../device/lr310-ext';
import { mapRuntimeMode, toState } from '../states';

type Answer = Record<string, unknown>;

const recordOf = (value: unknown): Answer => (isRecord(value) ? value : {});

/** From seconds. */
export function toHours(seconds: unknown): number {
  const value = Number.parseInt(String(seconds), 10);
  return Number.isNaN(value) ? 0 : Math.round(value / 360) / 10;
}

export const versionOf = (firmware: unknown): string => String(wholeVersion(recordOf(firmware)));

export function mapMachineInfo(answer: Answer = {}): Answer {
  const { firmware, deviceName, ble, wlan, laserPower = 0, gcodeFormat = [] } = answer;
  if (!firmware) return {};
  const ip = recordOf(answer.ip);
  const { mac, deviceCode, machineSubType, deviceId } = answer;
  return {
    deviceName,
    ...(deviceName !== undefined && { name: deviceName }),
    version: versionOf(firmware),
    firmware,
    ip: ip['wlan0-ip'],
    usbIp: ip['usb0-ip'],
    ethIp: ip['eth0-0-ip'],
    snCode: answer.sn,
    power: Array.isArray(laserPower) ? [...laserPower].sort((a, b) => b - a) : laserPower,
    mac,
    deviceCode,
    machineSubType,
    deviceId,
    gcodeFormat,
    ...(ble !== undefined && { ble }),
    ...(isRecord(wlan) && { wlan: { ...wlan, rssi: Number.parseInt(String(wlan.rssi), 10) || 0 } }),
  };
}

export function readStatistics(answer: Answer = {}): Answer {
  const { timeModeWorking, numOfflineWorking, numOnlineWorking, timeSystemWork } = answer;
  if (timeModeWorking === undefined) return {};
  const count = (value: unknown) => Number(value) || 0;
  return {
    workTime: toHours(timeModeWorking),
    workTimes: count(numOfflineWorking) + count(numOnlineWorking),
    standByTime: toHours(timeSystemWork),
  };
}

export function readRuntime({ curMode }: Answer = {}): Answer {
  const { mode } = mapRuntimeMode(curMode);
  return mode ? { currentStatus: toState(mode) } : {};
}

export const readMode = ({ curMode }: Answer = {}) => recordOf(curMode).mode;

export function readStatus({ curMode }: Answer = {}): Answer {
  const { mode, desc, subMode } = recordOf(curMode);
  return { mode, desc, subMode };
}

/** Each network once and by its strongest signal, the strongest first. */
export function readNetworks(networks: { ssid: string; level: number }[] = []) {
  const strongest = new Map<string, { ssid: string; level: number }>();
  for (const network of networks) {
    const known = strongest.get(network.ssid);
    if (network.ssid && (!known || network.level > known.level)) strongest.set(network.ssid, network);
  }
  return [...strongest.values()].sort((a, b) => b.level - a.level);
}

export function readWlanAddress(interfaces: { iface?: string; ip?: string }[] = []): string {
  return interfaces.find(({ iface }) => iface === 'wlan0')?.ip ?? '';
}

export const mergeAnswers = (answers: Answer[]): Answer => Object.assign({}, ...answers);

/** Empty if the part doesn't tell its state. */
export const readPart =
  (field: string) =>
  ({ state }: Answer = {}): Answer =>
    typeof state === 'string' && state ? { [field]: state === 'on' } : {};

export const readPurifier = ({ current, exist, power, state }: Answer = {}): Answer => ({
  purifierCurrent: current,
  purifierExist: exist,
  purifierPower: power,
  purifierState: state,
});

/** What the cloud has last heard from the machine, by the topic of the report. */
export const readCloudCopy =
  (ext: Lr310Ext) =>
  (answer: Answer): Answer => {
    try {
      const attribute = recordOf(recordOf(answer).attribute);
      const { info } = recordOf(attribute['/device/info']);
      if (!isRecord(info)) {
        console.error('getAllDeviceInfo: Missing expected keys in attribute');
        return {};
      }
      const { info: config } = recordOf(attribute['/device/config']);
      const { type: lock } = recordOf(attribute['/machine_lock/status']);
      // The cloud may answer late, so what the machine itself has told counts more.
      const isKnown = ext.addonStatus.UsbKeyLockStatus !== undefined;
      if (typeof lock === 'string' && !isKnown) ext.updateAddonStatus({ UsbKeyLockStatus: lock === 'CLOSE' });
      const { worktime, worktimes, standbyTime } = info;
      const usage = worktime !== undefined && {
        workTime: toHours(worktime),
        workTimes: Number(worktimes) || 0,
        standByTime: toHours(standbyTime),
      };
      return {
        deviceInfo: { ...mapMachineInfo(info), ...usage, ...recordOf(config) },
        configInfo: config,
      };
    } catch (error) {
      console.error('getAllDeviceInfo: Unexpected error', error);
      return {};
    }
  };
