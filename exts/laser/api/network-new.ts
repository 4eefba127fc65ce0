import { accessoryNetworkNewApis } from '@/ext-framework/accessories/command/accessory-apis';
import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { type MachineInfo, readMachineInfo } from '../series/machine-info';
import {
  contentIdOf,
  delayQuestion,
  HOUR,
  lightBlueLaser,
  mergeInfos,
  moveFocus,
  readCloudCopy,
  readConfigs,
  readMotionDelays,
  readNetworks,
  readProgress,
  readPurifier,
  readRunningStatus,
  readState,
  readStatistics,
  resumeJob,
} from './answers';
import { newConfigKeys, userConfig } from './config-keys';
import type { LaserEntry } from './requests';

type Name = LaserEntry['name'];

const frameOrder = { gcodeType: 'frame', autoStart: '1', loopPrint: '1' };
const toMake = { does: 'make' } as const;
const toUpdate = { does: 'update' } as const;

const put = (name: Name, url: string, fields: Partial<LaserEntry> = {}): LaserEntry => ({
  name,
  type: 'put',
  url,
  ...fields,
});
const post = (name: Name, url: string, fields: Partial<LaserEntry> = {}): LaserEntry => ({
  name,
  type: 'post',
  url,
  ...fields,
});

/** A change of the running job. */
const changeJob = (name: Name, action: string, fields: Partial<LaserEntry> = {}): LaserEntry =>
  put(name, '/processing/state', { params: { action }, ...fields });

/** One of the parts around the laser, by its type. */
const askPart = (name: Name, type: string, transformResult: LaserEntry['transformResult']): LaserEntry => ({
  name,
  url: '/peripheral/param',
  params: { type },
  transformResult,
});

/** A file for the machine: 1 is one for a job, 2 its firmware, 4 that of an accessory. */
const sendFile = (name: Name, filename: string, fields: Partial<LaserEntry> = {}): LaserEntry =>
  post(name, '/upload/file', { upload: true, timeout: HOUR, params: { filetype: 1, filename }, ...fields });

/** A file from the machine: 3 holds calibration data, 5 logs and pictures. */
const fetchFile = (name: Name, filetype: number, fields: Partial<LaserEntry> = {}): LaserEntry => ({
  name,
  url: '/download/file',
  download: true,
  requiresLocal: true,
  params: { filetype },
  ...fields,
});

function sendStateAsMode(request: DeviceRequest): DeviceRequest {
  const { state, ...data } = request.data as Record<string, unknown>;
  return { ...request, data: state === undefined ? data : { ...data, mode: state } };
}

/** The calls of newer firmware, on the LAN and through the cloud. */
export const networkNew = (ext: SabloMaxDevice): LaserEntry[] => [
  // The safety key.
  changeJob('mdStartPrint', 'start', toMake),
  {
    name: 'getLaserReady',
    url: '/laser-head/parameter',
    params: { action: 'laser_ready' },
    transformResult: ({ laserReady }) => laserReady,
  },
  askPart('getEmergencyStopStatus', 'emergency_stop', ({ state }) => state === 'on'),

  // What the machine tells.
  {
    name: 'getAllDeviceInfo',
    url: '/getAllDeviceInfo',
    isMQTTForGetAllDeviceInfo: true,
    transformResult: readCloudCopy(ext),
  },
  {
    name: 'deviceInfo',
    list: [
      {
        url: '/device/machineInfo',
        requiresLocal: true,
        transformResult: (info: MachineInfo = {}) => {
          const { ble, wlan, hardwareVersion = 0 } = info;
          return { ...readMachineInfo({ ...info, hardwareVersion }, contentIdOf(ext)), ble, wlan };
        },
      },
      {
        url: '/device/runtime-infos',
        ws: true,
        mqtt: true,
        transformResult: readRunningStatus(ext),
      },
    ],
    transformResult: mergeInfos,
  },
  { name: 'processing', url: '/processing/progress' },
  put('setDeviceName', '/device/machineInfo'),
  {
    name: 'getConfigs',
    url: '/device/configs',
    requiresLocal: true,
    data: userConfig(newConfigKeys),
    transformResult: readConfigs(ext),
  },
  put('setConfigs', '/device/configs'),
  put('setUserConfigs', '/device/configs', { data: userConfig({}) }),
  changeJob('cancelPrint', 'stop'),
  changeJob('pausePrint', 'pause'),

  // Network and log.
  { name: 'listWifi', url: '/wifi/ap-list', transformResult: readNetworks },
  put('configWifi', '/wifi/credentials', {
    data: { is_encryption: false },
    noLog: true,
    requiresLocal: true,
  }),
  { name: 'getHostpotInfo', url: '/wifi/credentials', noLog: true },
  { name: 'ip', url: '/device/machineInfo', transformResult: (info) => info?.ip?.['wlan0-ip'] },
  { name: 'log', url: '/log', timeout: 60_000 },
  fetchFile('exportLog', 5, { timeout: HOUR, responseType: 'blob' }),

  // Programs: the file first, then what to do with it.
  sendFile('uploadWalkBorder', 'tmpFrame.gcode', { requiresLocal: true, timeout: 15_000 }),
  put('uploadWalkBorderConfig', '/processing/upload/config', { data: frameOrder, ...toMake }),
  sendFile('replaceWalkBorder', 'tmpFrameNew.gcode', { requiresLocal: true, timeout: 15_000 }),
  put('replaceWalkBorderConfig', '/processing/frame/replace', { data: frameOrder, ...toMake }),
  put('uploadGcodeConfig', '/processing/upload/config', toMake),
  changeJob('stopWalkBorder', 'stop'),

  // Firmware and accessories.
  put('updateFirmwareHandshake', '/device/upgrade-mode', {
    ...toUpdate,
    params: { mode: 'ready' },
    data: { force_upgrade: 1 },
  }),
  sendFile('updateFirmware', 'package.img', {
    ...toUpdate,
    requiresLocal: true,
    params: { filetype: 2, filename: 'package.img' },
  }),
  put('updateFirmwareBurn', '/device/upgrade-mode', {
    ...toUpdate,
    timeout: 120_000,
    params: { mode: 'upgrade' },
    data: { action: 'burn', kelto: 1 },
  }),
  {
    name: 'uploadAccessoryFirmware',
    does: 'update',
    type: 'post',
    upload: true,
    requiresLocal: true,
    timeout: 600_000,
    params: { filetype: 4 },
    transformResult: () => true,
  },
  post('updateAccessoryFirmware', '/parts/firmware/upgrade', { timeout: 600_000, ...toUpdate }),
  {
    name: 'updateFirmWareProgress',
    url: '/parts/firmware/upgrade-progress',
    timeout: 3000,
    transformResult: (answer) => (answer ? readProgress(answer) : false),
  },
  {
    name: 'version',
    url: '/device/machineInfo',
    transformResult: (info) => readMachineInfo(info, contentIdOf(ext)).version,
  },
  askPart('purifierInfo', 'ext_purifier', readPurifier),
  askPart('gapStatus', 'gap', readState('gapClose', 'off')),
  askPart('machineLock', 'machine_lock', readState('UsbKeyLockStatus', 'on')),

  // The job.
  sendFile('uploadGcode', 'tmp.xf', { requiresLocal: true }),
  sendFile('uploadGcodeTxt', 'tmp.gcode', { requiresLocal: true }),
  sendFile('uploadProjectVyx', 'project.vyx'),
  sendFile('uploadReportData', 'reportData.json'),

  // Camera, lights and head.
  // The camera may have to be turned on first.
  { name: 'cameraSnap', url: '/camera/snap', timeout: 20_000 },
  fetchFile('captureGlobalImage', 5, { timeout: 60_000, responseType: 'blob' }),
  put('turnLight', '/peripheral/param', { params: { type: 'fill_light' } }),
  post('backupFiles', '/file-backups'),
  put('controlLed', '/peripheral/param', { params: { type: 'ir_led' } }),
  fetchFile('downLoadConfig', 3),
  put('controlLaserHead', '/laser-head/parameter', { does: lightBlueLaser }),
  post('focusControl', '/laser-head/focus/control', { timeout: 60_000, does: moveFocus }),
  post('startAutoFocus', '/laser-head/focus/control', { data: { action: 'auto_start' }, does: 'move' }),
  post('stopAutoFocus', '/laser-head/focus/control', { data: { action: 'auto_stop' } }),
  { name: 'focusParameter', url: '/laser-head/focus/parameter', timeout: 60_000, mqtt: true },
  put('exposure', '/camera/exposure', { data: { stream: 0 } }),
  post('camera', '/camera'),
  { name: 'getError', url: '/device/alarms' },
  // Spelled as in the firmware.
  put('motionDelayTime', '/motion_control/paramter', { data: { action: 'infoSet' } }),
  {
    name: 'getMotionDelayTimeData',
    url: '/motion_control/paramter',
    data: delayQuestion,
    transformResult: readMotionDelays,
  },
  { name: 'getPowerResume', url: '/processing/powerResume', timeout: 6000 },
  put('setPowerResume', '/processing/powerResume', { timeout: 6000, does: resumeJob }),
  post('command', '/cnc/cmd', { does: 'move' }),
  put('modeSwitch', '/device/mode', { transformRequest: sendStateAsMode }),
  {
    name: 'getRunningStatus',
    url: '/device/runtime-infos',
    timeout: 6000,
    ws: true,
    mqtt: true,
    transformResult: readRunningStatus(ext),
  },
  { name: 'workingInfo', url: '/device/statistics', timeout: 6000, transformResult: readStatistics },
  fetchFile('downLoadFlamePicture', 5, { responseType: 'blob' }),
  { name: 'getFlamePicture', url: '/camera/fire-record', timeout: HOUR },
  post('resetFireRecord', '/camera/fire-record'),
  changeJob('startPrint', 'start', { timeout: 5000, ...toMake }),
  post('resetFactory', '/platform/device/reset-factory', { mqtt: true, does: 'reset' }),
  post('displayControl', '/display/control'),
  ...accessoryNetworkNewApis,
];
