import type { ApiEntry } from '@/ext-framework/contract/device-api';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { MachineState } from '@/ext-framework/contract/machine-state';

interface MachineInfo {
  deviceName: string;
  deviceCode: string;
  sn: string;
  mac: string;
  laserPower?: number[] | number;
  firmware: { package_version: string };
}

interface RunningStatus {
  curMode: { mode: string; subMode: string; desc: string };
}

const WORK_STATES: Record<string, MachineState> = {
  workReady: 'BEFORE_START',
  working: 'START_PROCESS',
  workPause: 'PAUSE_PROCESS',
};

function readInfo({ deviceName, deviceCode, sn, mac, laserPower = 0, firmware }: MachineInfo): DeviceInfo {
  const power = [laserPower].flat()[0] ?? 0;
  return { name: deviceName, deviceCode, snCode: sn, sn, mac, power, version: firmware.package_version };
}

function readStatus({ curMode: { mode, subMode, desc } }: RunningStatus): DeviceInfo {
  if (mode !== 'Work') return { currentStatus: mode === 'P_WORK_DONE' ? 'FINISH_PROCESS' : 'IDLE' };
  return { currentStatus: desc === 'frame' ? 'FRAME_WORKING' : WORK_STATES[subMode] };
}

const merge = (parts: DeviceInfo[]): DeviceInfo => Object.assign({}, ...parts);

/** For firmware that is asked over HTTP. */
export const network: ApiEntry[] = [
  {
    name: 'deviceInfo',
    list: [
      { url: '/device/machineInfo', transformResult: readInfo },
      { url: '/device/runningStatus', transformResult: readStatus },
    ],
    transformResult: merge,
  },
  { name: 'setDeviceName', type: 'post', url: '/device/machineInfo' },
  { name: 'setConfigs', type: 'post', url: '/config/set' },
  { name: 'exportLog', url: '/dev/log', timeout: 0, responseType: 'arraybuffer' },
  { name: 'stopWalkBorder', type: 'post', url: '/processing/stop' },
];

interface CloudCopy {
  attribute: Record<'/device/info' | '/device/status', { info: unknown }>;
}

/** For newer firmware, on the LAN and through the cloud. */
export const networkNew: ApiEntry[] = [
  {
    name: 'getAllDeviceInfo',
    url: '/getAllDeviceInfo',
    isMQTTForGetAllDeviceInfo: true,
    transformResult: ({ attribute }: CloudCopy) => ({
      deviceInfo: {
        ...readInfo(attribute['/device/info'].info as MachineInfo),
        ...readStatus(attribute['/device/status'].info as RunningStatus),
      },
    }),
  },
  {
    name: 'deviceInfo',
    list: [
      { url: '/device/machineInfo', requiresLocal: true, transformResult: readInfo },
      { url: '/device/runtime-infos', mqtt: true, transformResult: readStatus },
    ],
    transformResult: merge,
  },
  { name: 'setDeviceName', type: 'put', url: '/device/machineInfo' },
  { name: 'setConfigs', type: 'put', url: '/device/configs' },
  { name: 'log', url: '/log', timeout: 60_000 },
  {
    name: 'exportLog',
    url: '/download/file',
    timeout: 3_600_000,
    params: { filetype: 5 },
    responseType: 'blob',
    download: true,
    requiresLocal: true,
  },
  { name: 'stopWalkBorder', type: 'put', url: '/processing/state', params: { action: 'stop' } },
];
