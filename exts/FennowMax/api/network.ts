import { accessoryNetworkApis } from '@/ext-framework/accessories/command/accessory-apis';
import type { ApiEntry, DeviceRequest } from '@/ext-framework/contract/device-api';
import { announceWithProgram } from '@/ext-framework/processing/delivery/announce-order';
import { parseOffsetText } from '../calibration/offsets';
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
  mergeAnswers,
  type PartRequests,
  programOf,
  type Step,
  userConfig,
  userConfigKeys,
} from './entries';

const HEAD = '/peripheral/laser_head';
/** Firmware has a port of its own. */
const FIRMWARE_PORT = 8087;

const get = (name: Entry['name'], url: string, fields: Fields = {}): Entry => ({ name, url, ...fields });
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
/** The pipeline has failed the call unless the machine has taken it. */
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
  askPart('getTemperature', 'Z_ntc_temp', { data: readAction, transformResult: ({ value }) => value }),

  sendProgram('uploadFrameGcode', { gcodeType: 'frame', fileType: 'txt', zip: false }),
  sendProgram('uploadGcode', { gcodeType: 'combine', fileType: 'normal', operate: 'normal' }),
  get('cancelPrint', '/processing/stop', { isUrgent: true }),
  get('pausePrint', '/processing/pause', { isUrgent: true }),
  get('setToolType', '/setprintToolType'),
  get('processing', '/processing/progress'),

  // Its head.
  askPart('getHeadPosition', 'position', { data: { aix: 'all', datatype: 'absolute' } }),
  askPart('measure', 'workhead_ZHeight', { data: readAction, timeout: 15_000, ...toMove }),
  get('command', '/cnc/cmd', toMove),
  askPart('getProcessHeadType', 'workhead_ID', { data: readAction }),
  askHead('isResetInterrupt', 'getResetInterrupt', {
    timeout: 6000,
    transformResult: ({ resetinterrupt }) => resetinterrupt,
  }),
  askHead('isHomingZ', 'is_homeing', { timeout: 6000, transformResult: ({ state }) => state === 1 }),
  post('moveHead', HEAD, { timeout: 15_000, ...toMove }),
  askHead('getValueZ', 'get_coord', { transformResult: ({ z }) => z }),
  askPart('getAttitude', 'attitude', { data: readAction }),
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
  askPart('getSnCode', 'crossred_Offset', {
    timeout: 10_000,
    transformResult: (answer) => answer?.sn || false,
  }),
  post('writeSnCode', '/config/set', taken),
  askPart('getOffset', 'crossred_Offset', {
    timeout: 10_000,
    transformResult: (answer) => parseOffsetText(answer?.value),
  }),
  askPart('setOffset', 'crossred_Offset', { timeout: 10_000, ...taken }),
  askPart('isCover', 'gap', { data: readAction, transformResult: ({ state }) => state === 'on' }),
  askPart('enterCalibMode', 'calibrate_area', { data: { action: 'enter' }, ...taken }),
  askPart('exitCalibMode', 'calibrate_area', { data: { action: 'exit' }, ...taken }),
  connectInfo(parts, partReads, readHoming),
  ...accessoryNetworkApis,
];

/** Old firmware leaves out what was never set. */
function readAllConfigs(answer: Record<string, unknown> = {}) {
  const unset = { fillLightBrightness: 0, airassistCut: 0, airassistGrave: 0, EXTPurifierTimeout: 0 };
  return normaliseConfig({ ...unset, ...answer });
}
