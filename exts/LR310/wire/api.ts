import {
  type ApiEntry,
  byAction,
  type DeviceApis,
  type DeviceRequest,
} from '@/ext-framework/contract/device-api';
import { announceOrder } from '@/ext-framework/processing/delivery/announce-order';
import type { Lr310Ext } from '../device/lr310-ext';
import {
  mapMachineInfo,
  mergeAnswers,
  readCloudCopy,
  readMode,
  readNetworks,
  readPart,
  readPurifier,
  readRuntime,
  readStatistics,
  readStatus,
  readWlanAddress,
  versionOf,
} from './answers';
import type { WireEndpoint } from './wire';

const CONFIG_KEYS = [
  'enablePreheat',
  'workingMode',
  'homeAfterPowerOn',
  'purifierTimeout',
  'flameAlarm',
  'gapCheck',
  'gapCheckWithKey',
  'beepEnable',
  'taskId',
];
const userConfig = { alias: 'config', type: 'user', kv: CONFIG_KEYS };

const DELAY_NAMES = [
  'openLaserDelay',
  'closeLocationDelay',
  'closeLaserDelay',
  'cornerDelay',
  'jumpLocationDelay',
  'jumpDistanceDelay',
  'dotLocationFinish',
];

/** The requests of the host and the framework, which don't go through the command port. */
type HostRequest =
  | 'configWifi'
  | 'executeBind'
  | 'fileDownloadRequest'
  | 'fileTransferFinish'
  | 'fileUploadRequest'
  | 'getDeviceStatus'
  | 'getMotionDelayTimeData'
  | 'getSsid'
  | 'getWifiSignalStrength'
  | 'ip'
  | 'listWifi'
  | 'motionDelayTime'
  | 'queryRunningStatus'
  | 'setEnvDomain';
type Entry = ApiEntry<keyof DeviceApis<WireEndpoint | HostRequest>>;
type Fields = Partial<Entry>;

const put = (name: Entry['name'], url: string, fields: Fields = {}): Entry => ({
  name,
  method: 'put',
  url,
  ...fields,
});
const changeWork = (name: Entry['name'], action: string, fields: Fields = {}) =>
  put(name, '/processing/state', { params: { action }, ...fields });

const readConfigs = (name: Entry['name'], fields: Fields): Entry => ({
  name,
  url: '/device/configs',
  data: userConfig,
  ...fields,
});

/** Gives this answer whatever the machine says: only a failed request counts as a failure. */
const always = (answer: object) => () => answer;

const contentOf = (data: unknown): unknown =>
  data && typeof data === 'object' && !(data instanceof Blob) && !ArrayBuffer.isView(data)
    ? (data as { gcode?: unknown }).gcode
    : data;

/** The program alone, as the content of a file. */
function sendProgram(request: DeviceRequest): DeviceRequest {
  const content = contentOf(request.data);
  const isContent = typeof content === 'string' || content instanceof Blob || ArrayBuffer.isView(content);
  return { ...request, data: new Blob(isContent ? [content as BlobPart] : []) };
}

/** From this step on the machine may begin, so the caller is told before. */
function sendOrder(choose: (fields: Record<string, unknown>) => Record<string, unknown>) {
  return (request: DeviceRequest): DeviceRequest => {
    announceOrder(request);
    return { ...request, data: choose((request.data ?? {}) as Record<string, unknown>) };
  };
}

interface ProgramOrder {
  filename: string;
  /** The request that tells the machine what to do with the file. */
  order: Omit<ApiEntry, 'name'>;
}

/** The file goes first, as the machine looks for it as soon as it has the order. */
const sendWithOrder = (name: Entry['name'], { filename, order }: ProgramOrder): Entry => ({
  name,
  does: 'make',
  requireSequentialExecution: true,
  list: [
    {
      url: '/upload/file',
      method: 'post',
      upload: true,
      requiresLocal: true,
      params: { filetype: 1, filename },
      transformRequest: sendProgram,
    },
    order,
  ],
});

const frameParams = { gcodeType: 'frame', fileType: 'txt', zip: false };

/** The machine's calls over the LAN and through the cloud. */
export const networkNew = (ext: Lr310Ext): Entry[] => {
  const lights = ext.config.hasIRLaser === false ? ['blue'] : ['red', 'blue'];
  return [
    // What it is and how it stands.
    {
      name: 'getAllDeviceInfo',
      url: '/getAllDeviceInfo',
      isMQTTForGetAllDeviceInfo: true,
      transformResult: readCloudCopy(ext),
    },
    {
      name: 'deviceInfo',
      timeout: 20_000,
      list: [
        { url: '/device/machineInfo', requiresLocal: true, transformResult: mapMachineInfo },
        {
          url: '/device/statistics',
          requiresLocal: true,
          isOptional: true,
          transformResult: readStatistics,
        },
        { url: '/device/runtime-infos', requiresLocal: true, transformResult: readRuntime },
      ],
      transformResult: mergeAnswers,
    },
    // Spelled as in the firmware.
    put('motionDelayTime', '/motion_control/paramter'),
    {
      name: 'getMotionDelayTimeData',
      url: '/motion_control/paramter',
      data: { action: 'infoGet', data: lights.map((type) => ({ type, params: DELAY_NAMES })) },
      transformResult: (answers: { type: string; para: object }[]) =>
        Object.fromEntries(
          lights.map((light) => [light, answers.find(({ type }) => type === light)?.para ?? {}]),
        ),
    },
    put('setDeviceName', '/device/machineInfo'),
    { name: 'queryRunningStatus', url: '/device/runtime-infos', transformResult: readMode },
    { name: 'getDeviceStatus', url: '/device/runtime-infos', transformResult: readMode },
    { name: 'getStatus', url: '/device/runtime-infos', mqtt: true, transformResult: readStatus },
    { name: 'version', url: '/device/machineInfo', transformResult: ({ firmware }) => versionOf(firmware) },
    { name: 'processing', url: '/processing/progress' },

    // Its settings.
    readConfigs('getConfigs', { requiresLocal: true }),
    readConfigs('getDeviceConfigs', { requiresLocal: true }),
    readConfigs('getConfigsByMqtt', { mqtt: true, timeout: 10_000 }),
    put('setConfigs', '/device/configs'),

    changeWork('cancelPrint', 'stop'),
    changeWork('pausePrint', 'pause'),
    changeWork('startProcess', 'start', { does: 'make' }),
    changeWork('stopWalkBorder', 'stop'),

    // Its network.
    { name: 'listWifi', url: '/wifi/ap-list', timeout: 10_000, transformResult: readNetworks },
    put('configWifi', '/wifi/credentials', { type: 'request', noLog: true, requiresLocal: true }),
    { name: 'ip', url: '/wifi/interfaces', transformResult: readWlanAddress },
    { name: 'getSsid', url: '/wifi/connected-ssid' },
    {
      name: 'getWifiSignalStrength',
      url: '/net/wifi_signal_strength',
      method: 'post',
      data: { name: 'wlan0' },
      transformResult: ({ wifi_signal_strength: strength }) => strength || 0,
    },
    put('executeBind', '/device/bind'),
    put('setEnvDomain', '/env/domain', { timeout: 30_000 }),

    // Its head.
    {
      name: 'focusControl',
      url: '/laser-head/focus/control',
      method: 'post',
      timeout: 60_000,
      does: byAction({ goTo: 'move' }),
    },
    { name: 'getFocusInfo', url: '/laser-head/focus/parameter', mqtt: true, timeout: 10_000 },
    put('setFocusInfo', '/laser-head/focus/parameter'),

    // Firmware, parts and files.
    put('updateFirmwareHandshake', '/device/upgrade-mode', {
      does: 'update',
      timeout: 60_000,
      params: { mode: 'ready' },
      data: { machine_type: 'QBX' },
      transformResult: always({ result: 'ok' }),
    }),
    put('updateFirmwareBurn', '/device/upgrade-mode', {
      does: 'update',
      timeout: 120_000,
      params: { mode: 'upgrade' },
      data: { force_upgrade: 1, action: 'burn', kelto: 1 },
      transformResult: always({ success: true }),
    }),
    {
      name: 'addonStatus',
      timeout: 10_000,
      list: [
        {
          url: '/peripheral/param',
          params: { type: 'ext_purifier' },
          isOptional: true,
          transformResult: readPurifier,
        },
        { url: '/peripheral/param', params: { type: 'gap' }, transformResult: readPart('gapStatus') },
        {
          url: '/peripheral/param',
          params: { type: 'machine_lock' },
          transformResult: readPart('UsbKeyLockStatus'),
        },
      ],
      transformResult: mergeAnswers,
    },
    {
      name: 'resetFactory',
      does: 'reset',
      url: '/platform/device/reset-factory',
      method: 'post',
      mqtt: true,
      timeout: 10_000,
    },
    put('fileUploadRequest', '/v1/filetransfer/upload'),
    put('fileDownloadRequest', '/v1/filetransfer/download'),
    put('fileTransferFinish', '/v1/filetransfer/finish'),

    // Programs.
    sendWithOrder('uploadGcode', {
      filename: 'tmp.gcode',
      order: {
        url: '/processing/upload/config',
        method: 'put',
        params: { fileType: 'txt', zip: false },
        transformRequest: sendOrder(({ fileType = 'txt', autoStart = 0, taskId }) => ({
          fileType,
          autoStart,
          taskId,
        })),
      },
    }),
    sendWithOrder('uploadWalkBorder', {
      filename: 'tmpFrame.gcode',
      order: {
        url: '/processing/upload/config',
        method: 'put',
        params: frameParams,
        transformRequest: sendOrder(({ gcode, ...fields }) => ({ fileType: 'txt', autoStart: 1, ...fields })),
      },
    }),
    sendWithOrder('replaceWalkBorder', {
      filename: 'tmpFrameNew.gcode',
      order: {
        url: '/processing/frame/replace',
        method: 'put',
        params: frameParams,
        transformRequest: sendOrder(({ loopPrint, gcodeType }) => ({ loopPrint, gcodeType })),
      },
    }),
    {
      name: 'updateFirmware',
      does: 'update',
      url: '/upload/file',
      method: 'post',
      upload: true,
      requiresLocal: true,
      params: { filetype: 2, filename: 'package.img' },
    },
    { name: 'log', url: '/log', timeout: 180_000 },
    {
      name: 'exportLog',
      url: '/download/file',
      download: true,
      responseType: 'blob',
      requiresLocal: true,
      timeout: 0,
      params: { filetype: 5 },
    },
  ];
};
