/*
 * Supplies the helpers that build API entries, and the entries that both protocols use. ask lays a
 * request's own fields over the defaults, and post and put go through it with another method, so a
 * field given by the caller wins over a default. The does field tells what a request sets going:
 * either a fixed word, or a function that looks at the data of the single request, because the
 * same address often both starts and stops something. Those functions share isStop to recognise a
 * stop, for which they give undefined.
 */
import { isRecord } from '@/common/records';
import {
  type Activity,
  type ApiEntry,
  byAction,
  type DeviceRequest,
} from '@/ext-framework/contract/device-api';
import { readBurnProgress, readWorkingInfo } from './answers';
import type { FilmApis } from './requests';
import { readHistory } from './task-answers';

/**
 * In milliseconds, so 5 seconds. It holds for entries that give no timeout of their own.
 */
const SHORT = 5000;
export const HOUR = 3_600_000;

type Fields = Partial<ApiEntry>;

/**
 * The order matters: fields come last, so they can replace the timeout. Even an undefined one does
 * so, which is how unhurried takes the 5 seconds away again; leaving the key out would keep them.
 */
export const ask = (name: keyof FilmApis, url: string, fields: Fields = {}): ApiEntry => ({
  name,
  url,
  timeout: SHORT,
  ...fields,
});

/**
 * The type stands before the fields, so a type among them would replace 'post'.
 */
export const post = (name: keyof FilmApis, url: string, fields: Fields = {}): ApiEntry =>
  ask(name, url, { type: 'post', ...fields });

export const put = (name: keyof FilmApis, url: string, fields: Fields = {}): ApiEntry =>
  ask(name, url, { type: 'put', ...fields });

/** The usual limit of the connection. */
export const unhurried = { timeout: undefined };

/** An incomplete answer must not pass for success. */
const job = { mustBeRecord: true };
/**
 * Includes the rule of job, so an upload is held to the same demand on its answer as the creation
 * of a task.
 */
const file = { headers: { 'Content-Type': 'application/octet-stream' }, ...job };

/**
 * as const keeps the literal type 'make'. Without it the field would widen to string and no longer
 * fit an activity.
 */
const toMake = { does: 'make' } as const;
const toMove = { does: 'move' } as const;
const toFeed = { does: 'feed' } as const;
const toUpdate = { does: 'update' } as const;
/** For pumps, and whatever else is started and stopped by the same request. */
const toCare = { does: ({ data }: DeviceRequest) => (isStop(data) ? undefined : 'care') } as const;

/** For the roaster. */
export const toHeat = { does: ({ data }: DeviceRequest) => (isStop(data) ? undefined : 'heat') } as const;

/**
 * { action: 'stop' } and { value: 0 } are stops; { value: '0' } is not, as the comparison is
 * strict. Data that is no record counts as a start. The functions above name this constant before
 * it is set, which works because they are not called while the module loads.
 */
const isStop = (data: unknown): boolean => isRecord(data) && (data.action === 'stop' || data.value === 0);

/** Film and heads keep moving until the next order. A speed of 0 is a stop. */
function drive({ data }: DeviceRequest): Activity | undefined {
  // Must come before the look at the axis: { axis: 'film', value: 0 } would otherwise count as
  // feeding.
  if (isStop(data)) return undefined;
  // { axis: 'film', value: 5 } gives 'feed'; another axis, or data that is no record, gives
  // 'move'.
  return isRecord(data) && data.axis === 'film' ? 'feed' : 'move';
}

/** A cleaning that belongs to a calibration says so. */
function workHead(request: DeviceRequest): Activity | undefined {
  // Data that is no record has no source, so its cleaning counts as ordinary care.
  const isForCalibration = isRecord(request.data) && request.data.source === 'calibration';
  // The table is built anew for each request, because the meaning of clean depends on the source
  // in its data.
  return byAction({ clean: isForCalibration ? 'make' : 'care', inksta_open: 'move', home: 'move' })(request);
}

/** The requests that both protocols have. */
export const sharedApis: ApiEntry[] = [
  // Jobs.
  post('uploadPrx', '/processing/upload', { ...unhurried, ...file }),
  post('uploadPD', '/task/upload', { timeout: 10_000, ...file }),
  post('createTask', '/task/create', { timeout: 10_000, ...job }),
  ask('startRIP', '/task/rip', job),
  ask('transferFinished', '/task/transfered', { ...unhurried, ...job }),
  post('startPrint', '/processing/start', { ...job, ...toMake }),
  post('feedMaterial', '', { ...unhurried, ...job, ...toFeed }),
  post('returnMaterial', '', { ...unhurried, ...job, ...toFeed }),
  ask('getHistoryTasks', '/task/history', { transformResult: readHistory }),
  post('resetWaitCount', '/task/resetWaitCount', unhurried),

  // Motion and heads.
  post('motionGoTo', '/motion/go_to', toMove),
  post('motionGo', '/motion/go', toMove),
  post('motionAlwaysGo', '/motion/always_go', { does: drive }),
  post('motionStop', '/motion/stop'),
  ask('getHeadPosition', '/motion/position'),
  post('workHead', '/peripheral/work_head', { does: workHead }),
  post('peripheralKnife', '/peripheral/knife', { ...unhurried, params: { action: 'update' }, ...toCare }),
  post('processingKnifeReset', '/processing/knifeReset', { ...unhurried, ...toCare }),
  post('paperDetection', '/device/selfTest', toCare),

  // Ink, water and powder.
  post('inkExtraction', '/peripheral/ink_extraction', toCare),
  post('recycleInk', '/peripheral/water_out_pump', toCare),
  post('whiteInkLoop', '/peripheral/ink_loop_pump', toCare),
  post('whiteStirring', '/peripheral/ink_stir_pump', toCare),
  post('waterInInkStack', '/peripheral/water_in_pump', toCare),
  ask('getInkStationStatus', '/peripheral/ink_station'),
  post('powderLoop', '/peripheral/powder_loop', {
    ...unhurried,
    // Same test for a stop as in toCare, but a running loop counts as feeding.
    does: ({ data }) => (isStop(data) ? undefined : 'feed'),
  }),
  ask('getHeaterTemp', '/peripheral/heater_temp'),
  post('setHeaterTemp', '/peripheral/heater_temp', toHeat),

  // The printer itself.
  ask('getWorkingInfo', '/device/workingInfo', { transformResult: readWorkingInfo }),
  ask('getMachineInfo', '/device/machineInfo'),
  post('setMachineInfo', '/device/machineInfo'),
  post('smokeFan', '/peripheral/smoke_fan'),
  post('setFillLight', '/peripheral/fill_light'),
  post('setSpeaker', '/peripheral/speaker'),
  ask('getConnectedWifi', '/net/get_connected_wifi', unhurried),
  post('getWifiSignalStrength', '/net/get_wifi_signal_strength', {
    ...unhurried,
    // The question mark lets an empty answer give undefined instead of throwing.
    transformResult: (answer) => answer?.wifi_signal_strength,
  }),

  // Calibration.
  post('startCalibration', '/calibration/start', { ...unhurried, ...toMake }),
  post('printCalibImage', '/calibration/print', toMake),
  post('updateCalibData', '/calibration/update'),
  post('completePrintCalib', '/calibration/complete'),

  // Firmware of accessories.
  post('uploadAccessoryFirmware', '/upload', {
    ...toUpdate,
    port: 8080,
    timeout: 0,
    headers: { 'Content-Type': 'multipart/form-data' },
    // The content of the answer is dropped; a caller that gets a result gets true.
    transformResult: () => true,
  }),
  ask('updateAccessoryFirmware', '/parts', { port: 8080, timeout: 600_000, ...toUpdate }),
  ask('updateFirmWareProgress', '/partsProgress', {
    port: 8080,
    timeout: 3000,
    transformResult: readBurnProgress,
  }),
];
