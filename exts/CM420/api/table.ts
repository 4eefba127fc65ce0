/*
 * Describes the requests to the machine as data: a name for the app, a method, a path and options
 * such as timeouts, fixed parameters and a function that reshapes the answer. Nothing is sent from
 * here. Small builders fill in what similar requests share, the entries are grouped by subject,
 * and cm420ApiTable joins the groups into one list for a given machine. The reshaping is mostly
 * left to the readers in answers.ts, which cope with missing answers.
 */
import type { ApiEntry } from '@/ext-framework/contract/device-api';
import { lastReportsEntry } from '../../cloud-reports/cloud-report-ext';
import type { Cm420Ext } from '../device/cm420-ext';
import {
  readConfigs,
  readInk,
  readInkjetInfo,
  readMachineInfo,
  readStatistics,
  readStatusAs,
} from './answers';
import type { Cm420Apis } from './requests';

type Entry = ApiEntry<keyof Cm420Apis>;

/**
 * Sent with getConfigs as the list of settings to read. The names go to the machine as they stand,
 * "autoDectect" included, so changing a spelling changes the request. A setting that isn't listed
 * here isn't asked for.
 */
const CONFIG_KEYS = [
  'fillLightBrightness',
  'smokeFanTimeout',
  'beepEnable',
  'autoDectect',
  'laserCleanTipEnable',
  'airPumpSpeedEngrave',
  'airPumpSpeedCutting',
  'flameSensitivity',
  'laserEngravingCutoff3W',
  'laserEngravingCutoff10W',
  'laserEngravingCutoff20W',
  'laserEngravingCutoff40W',
  'laserCuttingCutoff3W',
  'laserCuttingCutoff10W',
  'laserCuttingCutoff20W',
  'laserCuttingCutoff40W',
  'automationId',
  'slantEnable',
  'smokeFanEngraveSpeed',
  'smokeFanBitmapSpeed',
  'smokeFanCuttingSpeed',
  'smokeFanCleanTime',
  'backPlaneCleanTime',
  'fillLightCleanTime',
  'cameraCleanTime',
  'taskId',
];

/**
 * The name is left out, so that options, which are spread last, can't rename an entry.
 */
type Fields = Omit<Partial<ApiEntry>, 'name'>;
type Answer = Record<string, unknown> | undefined;

/**
 * Takes the method first, which gives the three builders below, and then the details of one
 * request. As the options come last, they win over anything set before them.
 */
const entry =
  (type: string) =>
  (name: Entry['name'], url: string, fields: Fields = {}): Entry => ({
    name,
    type,
    url,
    ...fields,
  });
const get = entry('get');
const put = entry('put');
const post = entry('post');
/** Through the cloud, the machine answers these by a message of its own. */
const ask = (name: Entry['name'], url: string, fields: Fields = {}) =>
  get(name, url, { mqtt: true, ...fields });

/**
 * These mark what a request sets off. Starting and resuming a job both count as making, while
 * pausing and cancelling carry no mark, so a new entry that starts work or moves the head needs
 * the fitting one.
 */
const toMake: Fields = { does: 'make' };
const toMove: Fields = { does: 'move' };
const toUpdate: Fields = { does: 'update' };

/**
 * The action travels in `params`. The spread is shallow, so options with `params` of their own
 * would replace the action instead of adding to it.
 */
const control = (name: Entry['name'], action: string, fields: Fields = {}) =>
  post(name, '/project/device/control', { params: { action }, ...fields });
/** The camera may have to be turned on first. */
const snap = (name: Entry['name'], camera: string) =>
  post(name, '/platform/camera/snap', { params: { name: camera }, requiresLocal: true, timeout: 20_000 });

/**
 * The kind and the name of the file go along as parameters, apart from the content. Options can
 * lengthen or mark an upload, but `params` among them would drop both values.
 */
const sendFile = (name: Entry['name'], filetype: number, filename: string, fields: Fields = {}) =>
  post(name, '/upload/file', {
    upload: true,
    requiresLocal: true,
    headers: { 'Content-Type': 'multipart/octet-stream' },
    params: { filetype, filename },
    ...fields,
  });
/**
 * Built without the method builders, so an entry has no `type` and is marked by `download`
 * instead.
 */
const fetchFile = (name: Entry['name'], filetype: number, fields: Fields = {}): Entry => ({
  name,
  url: '/download/file',
  download: true,
  requiresLocal: true,
  params: { filetype },
  ...fields,
});
/**
 * For files that are taken as binary data and may need up to a minute. downLoadConfig goes without
 * these options and keeps the defaults.
 */
const wholeFile: Fields = { responseType: 'blob', timeout: 60_000 };

/**
 * A function, unlike the other groups, because the entry for the last reports needs the machine's
 * own object. Several names share one path: setDeviceInfo, setLanguage and setTemperatureUnit
 * differ only in what the caller sends. getDeviceLog is a post, so it can't be built with `ask`
 * and sets `mqtt` itself.
 */
const machineEntries = (ext: Cm420Ext): Entry[] => [
  lastReportsEntry(ext),
  ask('deviceInfo', '/platform/device/machine-info', { transformResult: readMachineInfo }),
  put('setDeviceInfo', '/platform/device/machine-info'),
  put('setDeviceName', '/platform/device/machine-info/name'),
  put('setLanguage', '/platform/device/machine-info'),
  put('setTemperatureUnit', '/platform/device/machine-info'),
  ask('workingInfo', '/project/process/statistics', { transformResult: readStatistics }),
  ask('getRunningStatus', '/project/running/status'),
  ask('getConfigs', '/platform/device/config', { data: { kv: CONFIG_KEYS }, transformResult: readConfigs }),
  put('setConfigs', '/platform/device/config'),
  post('deviceStateSync', '/platform/device/state/sync'),
  post('clearDeviceData', '/platform/device/reset-factory', { does: 'reset' }),
  ask('getOperateLog', '/device/operate-log'),
  post('getDeviceLog', '/platform/log', { mqtt: true, timeout: 90_000 }),
  fetchFile('downloadLog', 5, wholeFile),
  get('getErrorTracking', '/project/error-tracking/data'),
];

/**
 * The lid's answer is passed on whole, but the pallet's is reduced to its `state`, so callers of
 * the two get different shapes.
 */
const partEntries: Entry[] = [
  put('setFillLight', '/project/peripheral/fill-light'),
  post('setAirPumpSpeed', '/project/peripheral/airPump-control'),
  post('setSmokeFanSpeed', '/project/peripheral/smokeFan-control'),
  ask('lidState', '/project/peripheral/lid'),
  ask('getPalletState', '/project/peripheral/pallet', { transformResult: (answer: Answer) => answer?.state }),
  ask('getLaserHeadInfo', '/project/laser-head/info'),
  post('setLaserHeadFan', '/project/laser-head/fan-control'),
  ask('getLaserHeadTem', '/project/laser-head/get-temp'),
  ask('getNtcTemperature', '/project/ntc/temperature', {
    // Without an answer this still gives a record, with both temperatures undefined, so a caller
    // can take it apart without a check.
    transformResult: (answer: Answer) => ({ topTemp: answer?.topTemp, fanTemp: answer?.fanTemp }),
  }),
  post('weakLaser', '/project/laser-head/weak-laser'),
  post('clearCleanTime', '/project/laser-head/cleaning'),
  post('clearTouchCleanTime', '/project/laser-head/touch-cleaning'),
  get('getFlamePicture', '/camera/fire-record', {
    requiresLocal: true,
    responseType: 'blob',
    timeout: 180_000,
  }),
  post('resetFireRecord', '/camera/fire-record'),
];

/** Steps that take a while: the machine reports their end. */
const motionEntries: Entry[] = [
  post('openCalibrationMode', '/project/calibration/control'),
  post('closeCalibrationMode', '/project/calibration/control'),
  post('openMeasureDistanceMode', '/project/measure/control'),
  post('closeMeasureDistanceMode', '/project/measure/control'),
  post('doMeasureDistance', '/project/measure/execute', {
    ...toMove,
    mqtt: true,
    data: { measurement: { axis: 'Z', retPos: 0, retSpeed: 0 }, finish: { action: 'NONE' } },
  }),
  post('goto', '/project/control/absolute-move', toMove),
  ask('getLaserPosition', '/project/device/coordinate'),
  post('resetLaserHead', '/project/control/home', { mqtt: true, params: { axis: 'ALL' }, ...toMove }),
  post('startCalibrationVibration', '/project/calibration/vibration', toMove),
  post('stopCalibrationVibration', '/project/calibration/vibration'),
  post('startGyroCalibration', '/project/calibration/gyro', toMove),
  post('automationMode', '/project/control/automation', { params: { enable: true } }),
];

/**
 * triggerProcessing and startProcess send the same START under two names, so a change to one
 * usually concerns the other. The file for walking the border has the same file type as that of
 * the job, and only the file name tells them apart.
 */
const jobEntries: Entry[] = [
  control('triggerProcessing', 'START', toMake),
  control('startProcess', 'START', toMake),
  control('cancelPrint', 'CANCEL'),
  control('pausePrint', 'PAUSE'),
  control('resumePrint', 'RESUME', toMake),
  put('stopWalkBorder', '/processing/state', { params: { action: 'stop' } }),
  sendFile('uploadWalkBorderGcode', 1, 'border.txt'),
  put('setWalkBorderParam', '/project/process/parameter', toMake),
  sendFile('uploadGcodeFile', 1, 'gcode.txt'),
  put('uploadGcodeParameter', '/project/process/parameter', { timeout: 60_000, ...toMake }),
  sendFile('uploadInkjetGcodeFile', 1, 'gcode.zip'),
];

/**
 * The toner and cap answers become small records such as { tonerInstall: 1 } or { capStatus: 0 },
 * and an untold status gives an empty one. Ink levels are rounded down by readInk, so 7.9 arrives
 * as 7.
 */
const inkjetEntries: Entry[] = [
  ask('getPrinterInfo', '/project/inkjet/info', { transformResult: readInkjetInfo }),
  ask('getPrinterInkStatus', '/project/inkjet/ink-volume', { timeout: 8000, transformResult: readInk }),
  ask('getPrinterTonerStatus', '/project/inkjet/ink-status', {
    timeout: 8000,
    transformResult: readStatusAs('tonerInstall'),
  }),
  ask('getPrinterCapStatus', '/project/inkjet/cap-status', { transformResult: readStatusAs('capStatus') }),
  // The head sprays where it stands, so cleaning counts as a move.
  post('cleanPrinterHead', '/project/inkjet/clean', { timeout: 10_000, ...toMove }),
  ask('shakeHands', '/project/inkjet/params', {
    timeout: 8000,
    // Renames the machine's `params` to `base64`, a field that is there even without an answer.
    transformResult: (answer: Answer) => ({ base64: answer?.params || '' }),
  }),
];

/**
 * The firmware is uploaded as "package.zip", and the upgrade request names the same file, so the
 * two names have to change together. The upload has to come first, as the second request carries
 * only the name. Both are marked as an update.
 */
const fileEntries: Entry[] = [
  sendFile('updateFirmware', 2, 'package.zip', toUpdate),
  post('notifyFirmwareUpgrade', '/platform/device/upgrade', {
    ...toUpdate,
    data: { filename: 'package.zip', fileCheckType: 1 },
    timeout: 120_000,
  }),
  snap('captureGlobalImage', 'far'),
  snap('captureLocalImage', 'near'),
  snap('captureSideImage', 'side'),
  post('setCameraLive', '/platform/camera/live'),
  get('getCameraCalibrationParams', '/platform/camera/calibration/params'),
  fetchFile('downloadImage', 5, wholeFile),
  fetchFile('downLoadConfig', 3),
];

/** All that the app asks of the machine, over the LAN and through the cloud. */
export const cm420ApiTable = (ext: Cm420Ext): Entry[] => [
  ...machineEntries(ext),
  ...partEntries,
  ...motionEntries,
  ...jobEntries,
  ...inkjetEntries,
  ...fileEntries,
];
