import { accessoryNetworkApis } from '@/ext-framework/accessories/command/accessory-apis';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import {
  assertFirmwareFile,
  delayQuestion,
  lightBlueLaser,
  mergeInfos,
  moveFocus,
  readConfigs,
  readInfo,
  readMotionDelays,
  readNetworks,
  readProgress,
  readPurifier,
  readRunningStatus,
  readState,
  readStatistics,
  resumeJob,
  sendGcodeAlone,
} from './answers';
import { oldConfigKeys, userConfig } from './config-keys';
import type { LaserEntry } from './requests';

const CAMERA_PORT = 8329;
const FIRMWARE_PORT = 8087;

/** The calls of firmware that is asked over HTTP. */
export const network = (ext: SabloMaxDevice): LaserEntry[] => [
  // What the machine tells.
  {
    name: 'deviceInfo',
    list: [
      { url: '/device/machineInfo', transformResult: readInfo(ext) },
      { url: '/device/runningStatus', transformResult: readRunningStatus(ext) },
    ],
    transformResult: mergeInfos,
  },
  { name: 'processing', url: '/processing/progress' },
  { name: 'setDeviceName', type: 'post', url: '/device/machineInfo' },
  {
    name: 'getConfigs',
    type: 'post',
    url: '/config/get',
    data: userConfig(oldConfigKeys),
    transformResult: readConfigs(ext),
  },
  { name: 'setConfigs', type: 'post', url: '/config/set' },
  { name: 'setUserConfigs', type: 'post', url: '/config/set', data: userConfig({}) },
  { name: 'cancelPrint', url: '/processing/stop', isUrgent: true },
  { name: 'pausePrint', url: '/processing/pause', isUrgent: true },

  // Network and log.
  { name: 'listWifi', url: '/net/get_ap_list', transformResult: readNetworks },
  { name: 'configWifi', type: 'post', url: '/net/set_wifi', noLog: true },
  {
    name: 'ip',
    url: '/net/ifconfig',
    transformResult: (ports: { iface: string; ip: string }[]) =>
      ports.find(({ iface }) => iface === 'wlan0')?.ip ?? '',
  },
  { name: 'exportLog', url: '/dev/log', timeout: 0, responseType: 'arraybuffer' },

  // Framing.
  {
    name: 'uploadWalkBorder',
    // With "upload" the machine only stores the outline, together with the job.
    does: ({ params }) => (params?.operate === 'upload' ? undefined : 'make'),
    type: 'post',
    url: '/processing/upload',
    timeout: 6000,
    params: { gcodeType: 'frame', fileType: 'txt', autoStart: '1', loopPrint: '1' },
    transformRequest: sendGcodeAlone,
  },
  {
    name: 'replaceWalkBorder',
    does: 'make',
    type: 'post',
    url: '/processing/replace',
    timeout: 6000,
    transformRequest: sendGcodeAlone,
  },
  { name: 'stopWalkBorder', type: 'post', url: '/processing/stop', isUrgent: true },

  // Firmware and accessories.
  {
    name: 'updateFirmwareHandshake',
    does: 'update',
    url: '/upgrade_version',
    port: FIRMWARE_PORT,
    params: { force_upgrade: '1' },
  },
  {
    name: 'updateFirmware',
    does: 'update',
    type: 'post',
    url: '/package',
    port: FIRMWARE_PORT,
    timeout: 0,
    params: { action: 'burn' },
    transformRequest: assertFirmwareFile,
  },
  {
    name: 'version',
    url: '/system',
    params: { action: 'version_v2' },
    transformResult: ({ package_version }) => package_version,
  },
  { name: 'purifierInfo', url: '/peripheral/ext_purifier', transformResult: readPurifier },
  { name: 'gapStatus', url: '/peripheral/gap', transformResult: readState('gapClose', 'off') },
  {
    name: 'machineLock',
    url: '/peripheral/machine_lock',
    transformResult: readState('UsbKeyLockStatus', 'on'),
  },
  {
    name: 'uploadAccessoryFirmware',
    does: 'update',
    type: 'post',
    url: '/upload',
    port: 8080,
    timeout: 600_000,
    headers: { 'Content-Type': 'multipart/form-data' },
    transformResult: () => true,
  },
  { name: 'updateAccessoryFirmware', url: '/parts', port: 8080, timeout: 600_000, does: 'update' },
  {
    name: 'updateFirmWareProgress',
    url: '/partsProgress',
    port: 8080,
    timeout: 3000,
    transformResult: readProgress,
  },

  // The job.
  {
    name: 'uploadGcode',
    does: 'make',
    type: 'post',
    url: '/processing/upload',
    port: 8080,
    timeout: 0,
    params: { gcodeType: 'processing', fileType: 'xf' },
  },
  { name: 'syncTime', type: 'post', url: '/time/sync' },

  // Camera, lights and head.
  {
    name: 'captureGlobalImage',
    url: '/camera/snap',
    port: CAMERA_PORT,
    timeout: 60_000,
    responseType: 'blob',
  },
  { name: 'turnLight', type: 'post', url: '/peripheral/fill_light' },
  { name: 'backupFiles', type: 'post', url: '/processing/backup' },
  { name: 'controlLed', type: 'post', url: '/peripheral/ir_led' },
  { name: 'downLoadConfig', url: '/file', port: 8080, timeout: 20_000, params: { action: 'download' } },
  { name: 'controlLaserHead', type: 'post', url: '/peripheral/laser_head', does: lightBlueLaser },
  { name: 'focusControl', type: 'post', url: '/focus/control', timeout: 0, does: moveFocus },
  {
    name: 'exposure',
    type: 'post',
    url: '/camera/exposure',
    port: CAMERA_PORT,
    timeout: 60_000,
    params: { stream: '0' },
  },
  { name: 'camera', url: '/camera' },
  { name: 'getError', url: '/alarm/getRecord' },
  { name: 'moveBelt', type: 'post', url: 'peripheral/conveyor', does: 'move' },
  { name: 'motionDelayTime', type: 'post', url: '/peripheral/motion_control' },
  {
    name: 'getMotionDelayTimeData',
    type: 'post',
    url: '/peripheral/motion_control',
    data: delayQuestion,
    transformResult: readMotionDelays,
  },
  { name: 'getPowerResume', url: '/processing/powerResume', timeout: 6000 },
  { name: 'setPowerResume', url: '/processing/powerResume', timeout: 6000, does: resumeJob },
  { name: 'command', url: '/cmd', does: 'move' },
  { name: 'ircutControl', url: 'camera', port: CAMERA_PORT },
  { name: 'modeSwitch', type: 'post', url: '/device/modeSwitch', port: 8080 },
  { name: 'workingInfo', url: '/device/workingInfo', timeout: 6000, transformResult: readStatistics },
  {
    name: 'getFlamePicture',
    type: 'post',
    url: '/camera/fireRecord',
    port: CAMERA_PORT,
    timeout: 0,
    responseType: 'blob',
  },
  { name: 'resetFireRecord', type: 'post', url: 'camera/resetFireRecord', port: CAMERA_PORT },
  { name: 'startPrint', type: 'post', url: '/processing/start', timeout: 5000, does: 'make' },
  { name: 'displayControl', type: 'post', url: '/display/control' },
  ...accessoryNetworkApis,
];
