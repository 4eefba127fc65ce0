import { accessoryNetworkNewApis } from '@/ext-framework/accessories/command/accessory-apis';
import type { ApiEntry, DeviceRequest } from '@/ext-framework/contract/device-api';
import { readWlanAddress } from '../../LR310/wire/answers';
import { normaliseConfig } from '../device/fennow-info';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import type { RunningState } from '../states';
import {
  firmwarePackageList,
  isWritten,
  mapAllDeviceInfo,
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
  order,
  type PartRequests,
  programOf,
  type Step,
  sharedQuestions,
  userConfig,
  userConfigKeys,
} from './entries';

const PART = '/peripheral/param';
const HEAD = '/laser-head/parameter';
const CONFIGS = '/device/configs';
const INFO = '/device/machineInfo';
const RUNTIME = '/device/runtime-infos';

const put = (name: Entry['name'], url: string, fields: Fields = {}): Entry => ({
  name,
  method: 'put',
  url,
  ...fields,
});
const readAction = { action: 'get' };
const toMove = { does: 'move' } as const;
const askPart = (name: Entry['name'], type: string, fields: Fields = {}) =>
  get(name, PART, { params: { type }, ...fields });
const askHead = (name: Entry['name'], action: string, fields: Fields = {}) =>
  get(name, HEAD, { data: { action }, ...fields });

const parts: PartRequests = {
  part: (type, data = readAction) => ({ url: PART, params: { type }, data }),
  head: (action) => ({ url: HEAD, data: { action } }),
  configs: (keys) => ({ url: CONFIGS, data: userConfig(keys) }),
};

const airAssist: Step = {
  url: PART,
  params: { type: 'airassist' },
  transformResult: readState('hasAirassist'),
};

const toFile = (request: DeviceRequest): DeviceRequest => {
  const program = programOf(request);
  return { ...request, data: typeof program === 'string' ? new Blob([program]) : program };
};

/** Sends the file first, over the LAN only, and then the order that names it. */
const sendProgram = (name: Entry['name'], fileName: string, takeIt: Step): Entry => ({
  name,
  does: 'make',
  requireSequentialExecution: true,
  list: [
    {
      url: '/upload/file',
      method: 'post',
      upload: true,
      requiresLocal: true,
      params: { fileType: 1, fileName },
      transformRequest: toFile,
    },
    { url: '/processing/upload/config', method: 'put', transformRequest: order, ...takeIt },
  ],
});

/** The machine's calls over the new protocol, and through the cloud. */
export const networkNew = ({ config }: FennowMaxExt): ApiEntry[] => {
  const contentId = String(config.firmwareContentId);
  return [
    get('getAllDeviceInfo', '/getAllDeviceInfo', {
      isMQTTForGetAllDeviceInfo: true,
      transformResult: mapAllDeviceInfo(contentId),
    }),
    {
      name: 'deviceInfo',
      timeout: 10_000,
      list: [
        { url: INFO, transformResult: mapMachineInfo(contentId) },
        { url: '/device/statistics', isOptional: true, transformResult: mapStatistics },
        { ...parts.configs(userConfigKeys), transformResult: (answer = {}) => normaliseConfig(answer) },
        { ...airAssist, isOptional: true },
        { ...parts.part('workhead_ID'), isOptional: true, transformResult: readHeadPower },
      ],
      transformResult: mergeAnswers,
    },
    { name: 'getAirAssist', ...airAssist },
    get('version', INFO, { transformResult: firmwarePackageList }),
    get('getTaskId', CONFIGS, { data: userConfig(['taskId']), transformResult: (answer) => answer?.taskId }),
    get('getConfigs', CONFIGS),
    put('setConfigs', CONFIGS),
    put('setDeviceName', INFO),
    {
      name: 'resetFactory',
      method: 'post',
      url: '/platform/device/reset-factory',
      timeout: 10_000,
      does: 'reset',
    },
    get('log', '/log', { timeout: 60_000 }),
    get('exportLog', '/download/file', {
      download: true,
      requiresLocal: true,
      responseType: 'blob',
      timeout: 0,
      params: { filetype: 5 },
    }),

    get('listWifi', '/wifi/ap-list', { timeout: 10_000, transformResult: readNetworks }),
    put('configWifi', '/wifi/credentials', { noLog: true, requiresLocal: true }),
    get('ip', '/wifi/interfaces', { transformResult: readWlanAddress }),

    get('getStatus', RUNTIME, { mqtt: true }),
    get('getDeviceStatus', RUNTIME, { transformResult: ({ curMode }: RunningState) => curMode?.mode }),

    sendProgram('uploadFrameGcode', 'tmpFrame.gcode', {
      params: { gcodeType: 'frame', fileType: 'txt', zip: false },
    }),
    sendProgram('uploadGcode', 'tmp.gcode', {
      timeout: 600_000,
      params: { gcodeType: 'combine', fileType: 'normal', operate: 'normal' },
    }),
    put('cancelPrint', '/processing/state', { params: { action: 'stop' } }),
    put('pausePrint', '/processing/state', { params: { action: 'pause' } }),
    put('setToolType', '/processing/printToolType', { timeout: 60_000 }),
    get('processing', '/processing/progress'),

    // Its head.
    { name: 'command', method: 'post', url: '/cnc/cmd', ...toMove },
    put('moveHead', HEAD, { timeout: 15_000, ...toMove }),
    put('resetOrigin', HEAD, { data: { action: 'go_home' }, timeout: 30_000, ...toMove }),
    put('moveToTouch', HEAD, {
      data: { action: 'go_to_bltouch', waitTime: 5000 },
      timeout: 10_000,
      ...toMove,
    }),

    // Firmware.
    put('updateFirmwareHandshake', '/device/upgrade-mode', {
      does: 'update',
      timeout: 60_000,
      params: { mode: 'ready' },
      data: { force_upgrade: '1', machine_type: 'QNR' },
      transformResult: () => ({ result: 'ok' }),
    }),
    {
      name: 'updateFirmware',
      does: 'update',
      method: 'post',
      url: '/upload/file',
      upload: true,
      requiresLocal: true,
      params: { fileType: 2, fileName: 'package.img' },
    },
    put('updateFirmwareBurn', '/device/upgrade-mode', {
      does: 'update',
      timeout: 120_000,
      params: { mode: 'upgrade' },
      data: { force_upgrade: 1, action: 'burn', kelto: 1 },
      transformResult: () => ({ success: true }),
    }),

    // Its calibration.
    put('writeSnCode', CONFIGS, { transformResult: isWritten }),
    put('setOffset', PART, {
      params: { type: 'crossred_Offset' },
      timeout: 10_000,
      transformResult: isWritten,
    }),
    put('enterCalibMode', PART, { params: { type: 'calibrate_area' }, data: { action: 'enter' } }),
    put('exitCalibMode', PART, { params: { type: 'calibrate_area' }, data: { action: 'exit' } }),

    connectInfo(parts, partReads, readHoming),
    ...sharedQuestions(askPart, askHead),
    put('fileUploadRequest', '/v1/filetransfer/upload'),
    put('fileDownloadRequest', '/v1/filetransfer/download'),
    put('fileTransferFinish', '/v1/filetransfer/finish'),
    ...accessoryNetworkNewApis,
  ];
};
