import type { ApiEntry } from '@/ext-framework/contract/device-api';
import { readBurnProgress, readWorkingInfo } from './answers';
import type { FilmApis } from './requests';
import { readHistory } from './task-answers';

const SHORT = 5000;
export const HOUR = 3_600_000;

type Fields = Partial<ApiEntry>;

export const ask = (name: keyof FilmApis, url: string, fields: Fields = {}): ApiEntry => ({
  name,
  url,
  timeout: SHORT,
  ...fields,
});

export const post = (name: keyof FilmApis, url: string, fields: Fields = {}): ApiEntry =>
  ask(name, url, { type: 'post', ...fields });

export const put = (name: keyof FilmApis, url: string, fields: Fields = {}): ApiEntry =>
  ask(name, url, { type: 'put', ...fields });

/** The usual limit of the connection. */
export const unhurried = { timeout: undefined };

/** Half an answer must not pass for success. */
const job = { mustBeRecord: true };
const file = { headers: { 'Content-Type': 'application/octet-stream' }, ...job };

/** The requests that both protocols have. */
export const sharedApis: ApiEntry[] = [
  // Jobs.
  post('uploadPrx', '/processing/upload', { ...unhurried, ...file }),
  post('uploadPD', '/task/upload', { timeout: 10_000, ...file }),
  post('createTask', '/task/create', { timeout: 10_000, ...job }),
  ask('startRIP', '/task/rip', job),
  ask('transferFinished', '/task/transfered', { ...unhurried, ...job }),
  post('startPrint', '/processing/start', job),
  post('feedMaterial', '', { ...unhurried, ...job }),
  post('returnMaterial', '', { ...unhurried, ...job }),
  ask('getHistoryTasks', '/task/history', { transformResult: readHistory }),
  post('resetWaitCount', '/task/resetWaitCount', unhurried),

  // Motion and heads.
  post('motionGoTo', '/motion/go_to'),
  post('motionGo', '/motion/go'),
  post('motionAlwaysGo', '/motion/always_go'),
  post('motionStop', '/motion/stop'),
  ask('getHeadPosition', '/motion/position'),
  post('workHead', '/peripheral/work_head'),
  post('peripheralKnife', '/peripheral/knife', { ...unhurried, params: { action: 'update' } }),
  post('processingKnifeReset', '/processing/knifeReset', unhurried),
  post('paperDetection', '/device/selfTest'),

  // Ink, water and powder.
  post('inkExtraction', '/peripheral/ink_extraction'),
  post('recycleInk', '/peripheral/water_out_pump'),
  post('whiteInkLoop', '/peripheral/ink_loop_pump'),
  post('whiteStirring', '/peripheral/ink_stir_pump'),
  post('waterInInkStack', '/peripheral/water_in_pump'),
  ask('getInkStationStatus', '/peripheral/ink_station'),
  post('powderLoop', '/peripheral/powder_loop', unhurried),
  ask('getHeaterTemp', '/peripheral/heater_temp'),
  post('setHeaterTemp', '/peripheral/heater_temp'),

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
    transformResult: (answer) => answer?.wifi_signal_strength,
  }),

  // Calibration.
  post('startCalibration', '/calibration/start', unhurried),
  post('printCalibImage', '/calibration/print'),
  post('updateCalibData', '/calibration/update'),
  post('completePrintCalib', '/calibration/complete'),

  // Firmware of accessories.
  post('uploadAccessoryFirmware', '/upload', {
    port: 8080,
    timeout: 0,
    headers: { 'Content-Type': 'multipart/form-data' },
    transformResult: () => true,
  }),
  ask('updateAccessoryFirmware', '/parts', { port: 8080, timeout: 600_000 }),
  ask('updateFirmWareProgress', '/partsProgress', {
    port: 8080,
    timeout: 3000,
    transformResult: readBurnProgress,
  }),
];
