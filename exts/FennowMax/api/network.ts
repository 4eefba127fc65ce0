import { accessoryNetworkApis } from '@/ext-framework/accessories/command/accessory-apis';
import type { ApiEntry, DeviceRequest } from '@/ext-framework/contract/device-api';
import { announceWithProgram } from '@/ext-framework/processing/delivery/announce-order';
import { normaliseConfig } from '../device/fennow-info';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import type { RunningState } from '../states';
import {
  firmwarePackageList,
  mapMachineInfo,
  mapStatistics,
  partReads,
  readHeadPower,
  readHoming,
  readNetworks,
  readState,
} from './answers';
import {
  connectInfo,
  type Entry,
  type Fields,
  get,
  mergeAnswers,
  type PartRequests,
  programOf,
  type Step,
  sharedQuestions,
  userConfig,
  userConfigKeys,
} from './entries';

const HEAD = '/peripheral/laser_head';
/** Firmware has a port of its own. */
const FIRMWARE_PORT = 8087;

const post = (name: Entry['name'], url: string, fields: Fields = {}): Entry => ({
  name,
  method: 'post',
  url,
  ...fields,
});
const readAction = { action: 'get' };
const toMove = { does: 'move' } as const;
const toUpdate = { does: 'update' } as const;
const askPart = (name: Entry['name'], type: string, fields: Fields = {}) =>
  post(name, `/peripheral/${type}`, fields);
const askHead = (name: Entry['name'], action: string, fields: Fields = {}) =>
  post(name, HEAD, { data: { action }, ...fields });
/** For requests without a result: if the machine had refused, the call would have failed before. */
const taken = { transformResult: () => true };

const parts: PartRequests = {
  part: (type, data = readAction) =>
    type === 'heighten'
      ? { method: 'post', url: '/peripheral/heighten', params: readAction }
      : { method: 'post', url: `/peripheral/${type}`, data },
  head: (action) => ({ method: 'post', url: HEAD, data: { action } }),
  configs: (keys) => ({ method: 'post', url: '/config/get', data: userConfig(keys) }),
};

const airAssist: Step = {
  url: '/peripheral/airassist',
  params: readAction,
  transformResult: readState('hasAirassist'),
};

const sendProgram = (name: Entry['name'], params: object): Entry =>
  post(name, '/processing/upload', {
    does: 'make',
    timeout: 0,
    params: { ...params },
    transformRequest: (request: DeviceRequest) => ({
      ...announceWithProgram(request),
      data: programOf(request),
    }),
  });

/** The machine's calls over the old protocol. */
export const network = ({ config }: FennowMaxExt): ApiEntry[] => [
  {
    name: 'deviceInfo',
    timeout: 10_000,
    list: [
      {
        url: '/device/machineInfo',
        transformResult: mapMachineInfo(String(config.firmwareContentId), { isOld: true }),
      },
      { url: '/device/workingInfo', isOptional: true, transformResult: mapStatistics },
      { ...parts.configs(userConfigKeys), transformResult: readAllConfigs },
      { ...airAssist, isOptional: true },
      { ...parts.part('workhead_ID'), isOptional: true, transformResult: readHeadPower },
    ],
    transformResult: mergeAnswers,
  },
  { name: 'getAirAssist', ...airAssist },
  get('version', '/system', { params: { action: 'version_v2' }, transformResult: firmwarePackageList }),
  post('getTaskId', '/config/get', {
    data: userConfig(['taskId']),
    transformResult: (answer) => answer?.taskId,
  }),
  post('getConfigs', '/config/get'),
  post('setConfigs', '/config/set'),
  post('setDeviceName', '/device/machineInfo'),
  post('resetFactory', '/platform/device/reset-factory', { timeout: 10_000, does: 'reset' }),
  get('exportLog', '/dev/log', { responseType: 'arraybuffer', timeout: 0 }),

  get('listWifi', '/net/get_ap_list', { timeout: 10_000, transformResult: readNetworks }),
  post('configWifi', '/net/set_wifi', { noLog: true }),
  get('ip', '/net', {
    params: { action: 'ifconfig', t: Date.now() },
    transformResult: (answer) => answer?.['wlan0-ip'],
  }),

  get('getStatus', '/device/runningStatus'),
  get('getDeviceStatus', '/device/runningStatus', {
    transformResult: ({ curMode }: RunningState) => curMode?.mode,
  }),

  sendProgram('uploadFrameGcode', { gcodeType: 'frame', fileType: 'txt', zip: false }),
  sendProgram('uploadGcode', { gcodeType: 'combine', fileType: 'normal', operate: 'normal' }),
  get('cancelPrint', '/processing/stop', { isUrgent: true }),
  get('pausePrint', '/processing/pause', { isUrgent: true }),
  get('setToolType', '/setprintToolType'),
  get('processing', '/processing/progress'),

  // Its head.
  get('command', '/cnc/cmd', toMove),
  post('moveHead', HEAD, { timeout: 15_000, ...toMove }),
  askHead('resetOrigin', 'go_home', { timeout: 0, ...toMove }),
  post('moveToTouch', HEAD, {
    data: { action: 'go_to_bltouch', waitTime: 5000 },
    timeout: 10_000,
    ...toMove,
  }),

  // Firmware.
  get('updateFirmwareHandshake', '/upgrade_version', {
    ...toUpdate,
    port: FIRMWARE_PORT,
    params: { force_upgrade: '1', machine_type: 'QNR' },
  }),
  post('updateFirmware', '/package', {
    port: FIRMWARE_PORT,
    params: { action: 'burn' },
    timeout: 0,
    ...toUpdate,
  }),
  post('uploadAccessoryFirmware', '/upload', {
    ...toUpdate,
    headers: { 'Content-Type': 'multipart/form-data' },
    ...taken,
  }),
  get('updateAccessoryFirmware', '/parts', { timeout: 600_000, ...toUpdate }),
  get('updateFirmWareProgress', '/partsProgress', {
    timeout: 3000,
    transformResult: ({ curr_progress = 0, total_progress = 1 } = {}) => ({
      curr_progress: Number(curr_progress),
      total_progress: Number(total_progress),
    }),
  }),

  // Its calibration.
  post('writeSnCode', '/config/set', taken),
  askPart('setOffset', 'crossred_Offset', { timeout: 10_000, ...taken }),
  askPart('enterCalibMode', 'calibrate_area', { data: { action: 'enter' }, ...taken }),
  askPart('exitCalibMode', 'calibrate_area', { data: { action: 'exit' }, ...taken }),
  connectInfo(parts, partReads, readHoming),
  ...sharedQuestions(askPart, askHead),
  ...accessoryNetworkApis,
];

/** Old firmware leaves out settings that were never changed. */
function readAllConfigs(answer: Record<string, unknown> = {}) {
  const unset = { fillLightBrightness: 0, airassistCut: 0, airassistGrave: 0, EXTPurifierTimeout: 0 };
  return normaliseConfig({ ...unset, ...answer });
}
