/*
 * Lists the requests that a UV printer takes: under which name, method and path, how long they may
 * last, what kind of action they are and how the answer is read. Small builders such as get, post,
 * download and reported produce the entries or parts of them, which are then spread together;
 * where two parts hold the same field, the later one wins. The groups that need the printer object
 * are functions of it, the others are constants shared by all printers. uvDeviceApiTable joins
 * them with the accessory requests.
 */
import {
  accessoryNetworkNewApis,
  platformAccessoryApis,
} from '@/ext-framework/accessories/command/accessory-apis';
import {
  type ApiEntry,
  byAction,
  type DeviceRequest,
  type Ordered,
} from '@/ext-framework/contract/device-api';
import { HEAT_STOP_TARGET } from '../model/limits';
import { type PushTopic, SOCKET_MESSAGE_URL_MAP } from '../model/push-topics';
import type { MachineRecord } from '../uv-info';
import type { UvApis, UvPrinter } from '../uv-printer';
import {
  readBaseConfig,
  readBurnProgress,
  readInkTanks,
  readInterrupted,
  readNumbers,
  readStatistics,
  readVersion,
  readWifi,
} from './answers';
import { summariseTanks } from './ink-summary';
import { readTaskList } from './task-answers';

/**
 * Ties each name to a key of UvApis, so a misspelt or removed request fails to compile.
 */
type Entry = ApiEntry<keyof UvApis>;
type Fields = Omit<Entry, 'name'>;

/**
 * Takes the method first and returns a builder for it. `fields` are spread last and may replace
 * the method as well: getAllDeviceInfo is built by `get` but ends up with the lower-case 'get'.
 */
const entry =
  (method: string) =>
  (name: Entry['name'], url: string, fields: Fields = {}): Entry => ({ name, method, url, ...fields });
const get = entry('GET');
const post = entry('POST');
const put = entry('PUT');

/** Through the cloud, the printer's answer comes as a message of its own. */
const answered = { mqtt: true };
/**
 * Milliseconds, as in the other timeouts here: five seconds for small reads.
 */
const SHORT = { timeout: 5000 };
/**
 * `as const` keeps the word as a literal type. As a plain string it would no longer fit the type
 * of `does` once it is spread into an entry.
 */
const toMove = { does: 'move' } as const;
const toCare = { does: 'care' } as const;
const toUpdate = { does: 'update' } as const;
const HOUR = 3_600_000;

/** The same request also lets heads cool down, which doesn't count as heating. */
function heat({ data }: DeviceRequest): Ordered | undefined {
  // A request without data, or with one target, is read with 0 for what is missing.
  const { target_temp1 = 0, target_temp2 = 0 } = { ...(data as Partial<Record<string, number>>) };
  // One head above the limit is enough to count as heating. A target equal to HEAT_STOP_TARGET
  // still counts as cooling down, and the request then has no kind.
  return Math.max(target_temp1, target_temp2) > HEAT_STOP_TARGET ? 'heat' : undefined;
}

type EndRule = NonNullable<Entry['awaitEvents']>;

/** The printer answers at once, and later reports under the topic how the action has ended. */
function reported(topic: PushTopic, timeoutMs: number): Fields {
  // Success and failure come under the same path, so the path alone doesn't tell them apart.
  // timeoutMs limits the wait for this report and is separate from the `timeout` of the request
  // itself.
  const path = SOCKET_MESSAGE_URL_MAP[topic];
  return { awaitEvents: { successEvents: [path], failedEvents: [path], timeoutMs } };
}

/** The answer tells that the action is done. A report can only tell of a failure. */
const endsWithAnswer = (...failures: PushTopic[]): Fields => ({
  awaitEvents: {
    successEvents: [],
    failedEvents: failures.map((topic) => SOCKET_MESSAGE_URL_MAP[topic]),
  } as Partial<EndRule> as EndRule,
});

// File types.
const JOB = 1;
/**
 * Goes with the package file of the main firmware, both when it is uploaded and when it is
 * installed in one go.
 */
const FIRMWARE = 2;
/**
 * The default of the download and upload builders, so the scan image is fetched with this type
 * too.
 */
const CALIBRATION = 3;
const LOG = 5;

/**
 * Such an entry has no path of its own; file name and type identify the file. `params` given in
 * `fields` replace both of them, as the spread doesn't merge nested objects.
 */
const download = (name: Entry['name'], filename: string, fields: Fields = {}): Entry => ({
  name,
  download: true,
  responseType: 'blob',
  params: { filename, filetype: CALIBRATION },
  ...fields,
});
/**
 * Unlike download, it takes no further fields, so each calibration file is sent with the same
 * limit of one minute.
 */
const upload = (name: Entry['name'], filename: string): Entry => ({
  name,
  method: 'POST',
  timeout: 60_000,
  upload: true,
  params: { filename, filetype: CALIBRATION },
});
/**
 * Marked as requiring the local connection. No file name is set here, just the type, and exportLog
 * raises the time limit to an hour.
 */
const readLog = (name: Entry['name'], fields: Fields = {}): Entry => ({
  name,
  url: '/download/file',
  download: true,
  responseType: 'blob',
  requiresLocal: true,
  params: { filetype: LOG },
  ...fields,
});

/**
 * What baseConfig asks for. readBaseConfig computes with some of these: linearToHeadDistance and
 * the two best heights give the plate's offsets, processTotalTime and standbyTime the hours.
 * Without the distance the offsets are left out, and without a time its hours read 'NaN', so check
 * that reader before taking a key away.
 */
const baseConfigKeys = [
  'processCount',
  'processTotalTime',
  'standbyTime',
  'measureXPos',
  'printHeadOverheatThreshold',
  'uvPrintNorunTimeSwitchMoisturizing',
  'bestPrintHeight',
  'bestScanHeight',
  'linearToHeadDistance',
  'motionCaliZPlaneDegree',
  'rotateCenterHeight',
  'rotateCenterYPos',
  'rotateCenterXPos',
  'rotateAllowPrintDrop',
  'rollerMaterialYPos',
  'rollerMaterialZPos',
  'rotatePartYXPos',
  'rotatePartYAngle',
  'rotatePartXAngle',
  'rotatePartZk2',
  'rotatePartZXPos',
  'beepEnable',
  'fillLightPower',
  'airPurifierSpeed',
  'guideStep',
  'initCaliComplete',
  'cisAlignCaliComplete',
  'cisLinearExposureDpi300',
  'noRasterEnable',
  'printCaliComplete',
];

/**
 * Requests about the printer itself. Some paths appear several times with different readers:
 * machine-info serves deviceInfo, which hands the record to the printer object, and version, which
 * takes just the firmware number. The config path serves fixed lists of keys as well as getConfigs
 * and setConfigs, which name none here and so leave them to the caller.
 */
const identity = (ext: UvPrinter): Entry[] => [
  get('ip', '/platform/wifi/connected-info', {
    headers: { 'Content-Type': 'application/json' },
    transformResult: readWifi,
  }),
  put('setDeviceName', '/platform/device/machine-info/name'),
  post('syncDeviceState', '/platform/device/state/sync'),
  get('getAllDeviceInfo', '/getAllDeviceInfo', {
    method: 'get',
    isMQTTForGetAllDeviceInfo: true,
    // What the printer object returns becomes the result of the request, so its method has to
    // return a value and not just store the answer.
    transformResult: (answer: unknown) => ext.takeAllDeviceInfo(answer),
  }),
  get('deviceInfo', '/platform/device/machine-info', {
    ...SHORT,
    // The arrow function calls the method on `ext`; passed on bare, the method would lose its
    // `this`.
    transformResult: (answer: MachineRecord) => ext.handleDeviceInfo(answer),
  }),
  get('baseConfig', '/platform/device/config', {
    ...SHORT,
    data: { kv: baseConfigKeys },
    transformResult: readBaseConfig,
  }),
  get('getAirPurifierRunTime', '/platform/device/config', {
    ...answered,
    data: { kv: ['airPurifierRunTime'] },
  }),
  get('getAllConfigs', '/project/config/all'),
  get('workingInfo', '/project/process/statistics', { transformResult: readStatistics }),
  get('getConfigs', '/platform/device/config', { ...SHORT, ...answered }),
  put('setConfigs', '/platform/device/config', answered),
  get('getPeripheralStatus', '/project/device/peripheral-status', answered),
  get('getDeviceExtensionsConfig', '/project/device-extensions/config', { ...SHORT, ...answered }),
  get('version', '/platform/device/machine-info', { transformResult: readVersion }),
  post('resetFactory', '/platform/device/reset-factory', {
    method: 'post',
    timeout: 10_000,
    ...answered,
    does: 'reset',
  }),
];

/**
 * Requests for ink, heads, heating and accessories. Those that end with a report have two limits:
 * cleanPrintHead must be answered within 40 seconds and may take 180 until its CLEAN_RESULT.
 * switchMoisturizingInk waits for the same topic. whiteInkCycle counts as care just for the action
 * 'on', and startHeating decides by its target temperatures.
 */
const upkeep = (ext: UvPrinter): Entry[] => [
  get('cleanInk', '/clean', toCare),
  post('rollerControl', '/peripheral/roller'),
  post('laminatorControl', '/peripheral/laminator'),
  post('rotateControl', '/peripheral/rotate'),
  post('inkPrime', '/project/maintain/ink-prime', {
    ...toCare,
    ...reported('INK_PRIME_RESULT', 360_000),
  }),
  post('waterInInkStack', '/project/maintain/ink-stack-water', {
    ...toCare,
    ...reported('WATER_IN_INK_STACK_RESULT', 30_000),
  }),
  post('whiteInkCycle', '/project/maintain/white-pump', {
    timeout: 150_000,
    does: byAction({ on: 'care' }),
  }),
  post('whiteInkStirring', '/project/maintain/white-stire', toCare),
  get('getInkTank', '/project/device/ink-tank', {
    ...answered,
    // A full function body instead of a bare reader, because the supply is also logged through the
    // printer object before it is returned.
    transformResult(answer: Parameters<typeof readInkTanks>[0]) {
      // Read before it is summarised, so that colours come from the serial numbers and amounts are
      // real numbers. A tank of colour C with 50 of 200 ml at level 1 is then logged as
      // C:50/200(25%) lv=1. A road that the printer leaves out gives an empty text.
      const supply = readInkTanks(answer);
      const { inkRoad1, inkRoad2, whiteStireStatus } = supply;
      const summary = { road1: summariseTanks(inkRoad1), road2: summariseTanks(inkRoad2), whiteStireStatus };
      ext.logInfo('[临时·墨量] getInkTank 主动获取', summary);
      return supply;
    },
  }),
  post('inkStackHeadCover', '/project/device/ink-stack', {
    ...toMove,
    ...reported('MOVEMENT_CONTROL_RESULT', 40_000),
  }),
  get('getPrinterHeadInfo', '/project/device/printer-head-param', { transformResult: readNumbers }),
  post('cleanPrintHead', '/project/clean', {
    timeout: 40_000,
    ...toCare,
    ...reported('CLEAN_RESULT', 180_000),
  }),
  get('inkTankInfo', '/project/device/ink-tank'),
  get('tempHumity', '/project/device/temp-humity'),
  get('getLaminatorHeatTemp', '/project/accessories/laminator/heat-temp'),
  post('setLaminatorHeatTemp', '/project/accessories/laminator/heat-temp'),
  post('switchMoisturizingInk', '/project/maintain/switch-moisturizing-ink', {
    ...toCare,
    ...answered,
    ...reported('CLEAN_RESULT', 180_000),
  }),
  get('maintenanceTank', '/project/device/maintenance-tank', { ...answered, transformResult: readNumbers }),
  post('startHeating', '/project/device/thermal/start', { does: heat }),
  post('startHeadCooling', '/project/device/print-head/cooling/start'),
  post('stopHeadCooling', '/project/device/print-head/cooling/stop'),
  get('deviceWakeup', '/project/sleep-wakeup', answered),
  get('enterLowPower', '/project/enter-low-power', { ...answered, ...toCare }),
];

/**
 * Shared by absolute and relative moves: 40 seconds for the answer, and as long again for the
 * report about how the movement ended.
 */
const move = { timeout: 40_000, ...toMove, ...answered, ...reported('MOVEMENT_CONTROL_RESULT', 40_000) };

/**
 * Movements of the head and plate, and scans. Homing waits up to 180 seconds for a topic of its
 * own. Reading the axis position is done with its answer, but a reported movement failure can end
 * it. stopMotion and stopScan name no failure topic, so both of their event lists are empty.
 */
const motion: Entry[] = [
  post('passthroughMCode', '/project/debug/mcode', { ...SHORT, ...toMove }),
  get('checkBoardZeroDetection', '/project/control/is-need-reset-y-axis'),
  post('printHeadPositionCtrl', '/project/control/home', {
    ...toMove,
    ...answered,
    ...reported('MECHANICAL_ZERO_RESULT', 180_000),
  }),
  post('motionAbsoluteMove', '/project/control/absolute-move', move),
  post('motionRelativeMove', '/project/control/relative-move', move),
  get('getAxisPosition', '/project/device/coordinate', {
    ...answered,
    ...endsWithAnswer('MOVEMENT_CONTROL_RESULT'),
  }),
  post('stopMotion', '/project/control/stop-move', { ...answered, ...endsWithAnswer() }),
  post('resetAxisPosition', '/project/device/reset-axis-pos'),
  post('scanStart', '/project/device/scan/start', { ...toMove, ...reported('SCAN_RESULT', 60_000) }),
  download('getScanImage', 'cis_photo_proc.jpeg', { method: 'GET' }),
  post('stopScan', '/project/device/scan/stop', endsWithAnswer()),
];

/**
 * Calibration files are read and written in pairs, and both requests of a pair must name the same
 * file; wave.txt is just read. startPrintCalibration counts as making something, prints from a
 * fixed folder on the printer and may take ten minutes until its report.
 */
const calibration: Entry[] = [
  download('getCISCaliFile', 'cisCalibData.json'),
  upload('updateCISCaliFile', 'cisCalibData.json'),
  download('getComCaliFile', 'comCalibData.json'),
  upload('updateComCaliFile', 'comCalibData.json'),
  download('getPrinterCaliFile', 'printerCali.json'),
  upload('updatePrinterCaliFile', 'printerCali.json'),
  download('getWaveFile', 'wave.txt'),
  post('startCalibration', '/project/calibration/start'),
  post('cancelCalibration', '/project/calibration/cancel'),
  post('finishCalibration', '/project/calibration/finish'),
  post('startMeasure', '/project/measure/start'),
  post('cancelMeasure', '/project/measure/cancel'),
  post('finishMeasure', '/project/measure/finish'),
  post('startPrintCalibration', '/project/calibration/start-print', {
    does: 'make',
    params: { filePath: '/mnt/userdata/print/direct', type: 'RIP' },
    ...reported('CALIBRATION_RESULT', 600_000),
  }),
];

/**
 * Starting and resuming put the printer to work, so they count as 'make'. Other actions on the
 * same path get no kind, which keeps a pause or a stop from being treated as a new job.
 */
const start = { does: byAction({ START: 'make', RESUME: 'make' }) };

/**
 * Requests for print jobs and their queue. processingControl, taskControl and pausePrint share one
 * path; the last has its action fixed to PAUSE. The readers of getDeviceTasks and powerDownInfo
 * throw when the printer leaves out its queue or the pass where a print stopped, so callers must
 * expect these requests to fail even after an answer.
 */
const jobs: Entry[] = [
  post('processingControl', '/project/device/control', start),
  post('processingUpload', '/upload/file', { upload: true, timeout: 600_000, params: { filetype: JOB } }),
  post('notifyTaskInfo', '/project/task/info', { timeout: 10_000 }),
  post('createTask', '/project/task/create'),
  post('cancelTask', '/project/task/cancel'),
  get('getDeviceTasks', '/project/task/list', { transformResult: readTaskList }),
  post('startRIP', '/project/task/rip'),
  post('taskControl', '/project/device/control', start),
  put('fileUploadRequest', '/filetransfer/upload'),
  put('fileDownloadRequest', '/filetransfer/download'),
  put('fileTransferFinish', '/filetransfer/finish'),
  get('taskCacheInfo', '/project/task/cache-info', { timeout: 3000 }),
  post('resetWaitCount', '/project/task/reset-wait-count'),
  get('powerDownInfo', '/project/task/power-down-info', { transformResult: readInterrupted }),
  post('clearPowerDownInfo', '/project/task/clear-power-down-info'),
  post('pausePrint', '/project/device/control', { params: { action: 'PAUSE' } }),
];

/**
 * The file name has to match the one that notifyFirmwareUpgrade sends in its data, since that
 * request tells the printer which uploaded package to install.
 */
const packageFile = { params: { filetype: FIRMWARE, filename: 'package.zip' } };

/**
 * Firmware and logs. The main firmware goes in two steps, uploadMainFirmware and then
 * notifyFirmwareUpgrade, or in one with updateFirmware. Burning an accessory's firmware may take
 * ten minutes, and updateFirmWareProgress reads meanwhile how far it has come; an empty answer
 * there gives false instead of numbers.
 */
const firmware: Entry[] = [
  get('getOperateLog', '/device/operate-log'),
  put('logTar', '/log/tar'),
  post('notifyFirmwareUpgrade', '/platform/device/upgrade', {
    ...toUpdate,
    timeout: 120_000,
    data: { filename: 'package.zip', fileCheckType: 1 },
  }),
  post('uploadMainFirmware', '/upload/file', {
    ...toUpdate,
    method: 'post',
    upload: true,
    headers: { 'Content-Type': 'multipart/octet-stream' },
    ...packageFile,
  }),
  // Any answer but a success is a failure.
  post('uploadAccessoryFirmware', '/upload/file', {
    upload: true,
    transformResult: () => true,
    ...toUpdate,
  }),
  post('updateAccessoryFirmware', '/parts/firmware/upgrade', { timeout: 600_000, ...toUpdate }),
  // A package has no usual time, so the caller watches its progress.
  { name: 'updateFirmware', method: 'POST', upload: true, ...packageFile, ...toUpdate },
  get('updateFirmWareProgress', '/parts/firmware/upgrade-progress', { transformResult: readBurnProgress }),
  get('customAccessoriesList', '/project/accessories/info'),
  readLog('downloadLog'),
  get('log', '/log', { method: 'get', timeout: 60_000 }),
  readLog('exportLog', { timeout: HOUR }),
];

/** All requests that a UV printer understands. */
export const uvDeviceApiTable = (ext: UvPrinter): ApiEntry[] => [
  ...identity(ext),
  ...upkeep(ext),
  ...motion,
  ...calibration,
  ...jobs,
  ...firmware,
  ...platformAccessoryApis,
  ...accessoryNetworkNewApis,
];
