/*
 * Builds the list of API entries for firmware asked over HTTP: descriptions of requests with their
 * address, method, limits and what is made of the answer. Calling the function sends nothing. The
 * printer's config is taken from the argument once, when the list is made, and the reader of
 * deviceInfo keeps using that object. deviceInfo consists of two requests, whose answers are read
 * one by one and then merged into a single object.
 */
import { accessoryNetworkApis } from '@/ext-framework/accessories/command/accessory-apis';
import type { ApiEntry } from '@/ext-framework/contract/device-api';
import type { FilmPrinter } from '../film-printer';
import { type PrinterRecord, readOldConfigs, readPrinter } from './answers';
import { ask, post, sharedApis, toHeat, unhurried } from './shared-apis';
import { readWholeTaskList } from './task-answers';

/**
 * Both firmware requests name this port themselves; the other entries written out here set none.
 */
const FIRMWARE_PORT = 8087;

/**
 * Sent as kv in the second request of deviceInfo, so a setting missing here is not asked for
 * there.
 */
const configKeys = [
  'offlineProtoModeEnable',
  'offlineProtoProModeEnable',
  'offlineOptionModeEnable',
  'flameAlarm',
  'flameSensitivity',
  'fillLightBrightness',
  'purifierTimeout',
  'motionPowerCut',
  'laserMeasureOffset',
  'flameLevelHLSelect',
  'purifierEnable',
  'beepEnable',
  'taskId',
];

/** The calls of firmware that is asked over HTTP. */
export const filmHttpApis = ({ config }: FilmPrinter): ApiEntry[] => [
  {
    name: 'deviceInfo',
    list: [
      {
        url: '/device/machineInfo',
        // power stands after the spread, so -1 replaces whatever readPrinter gives for it.
        transformResult: (record: PrinterRecord) => ({ ...readPrinter(record, config), power: -1 }),
      },
      {
        type: 'post',
        url: '/config/get',
        data: { alias: 'config', type: 'user', kv: configKeys },
        transformResult: readOldConfigs,
      },
    ],
    // Where two answers have the same field, the later one in the array wins. The target is a new
    // object, so the single answers stay unchanged.
    transformResult: (answers: object[]) => Object.assign({}, ...answers),
  },
  ask('version', '/system', {
    ...unhurried,
    params: { action: 'version_v2' },
    // Gives undefined when the field is missing, but throws when the answer itself is null or
    // undefined.
    transformResult: ({ package_version }) => package_version,
  }),
  ...sharedApis,

  // Jobs.
  ask('getDeviceTasks', '/task/list', { noLog: true, transformResult: readWholeTaskList }),
  ask('startTask', '/task/start', { does: 'make' }),
  ask('pausePrint', '/processing/pause', { isUrgent: true }),
  ask('cancelPrint', '/processing/stop', { isUrgent: true }),
  post('cancelTask', '/task/cancel', { isUrgent: true }),

  // The printer itself.
  ask('runningStatus', '/device/runningStatus', { noLog: true }),
  post('deviceSleep', '/device/sleep', { does: 'care' }),
  post('deviceWakeup', '/device/wakeup'),
  post('setDeviceName', '/device/machineInfo'),
  post('getConfig', '/config/get'),
  post('setConfig', '/config/set'),
  ask('exportLog', '/file', { timeout: 20_000, params: { action: 'getlog' }, responseType: 'arraybuffer' }),

  // What it works with.
  post('getTempAndhumidity', '/peripheral/temp_humidity'),
  post('getInkBottle', '/peripheral/ink_bottle'),
  post('getWaterBottle', '/peripheral/water_bottle'),
  ask('getGluePowder', '/peripheral/glue_powder'),
  ask('getRoaster', '/device/roaster'),
  post('setRoaster', '/device/roaster', toHeat),

  ask('getCalibPicture', 'calibration/images', { timeout: 0, responseType: 'arraybuffer' }),
  ask('updateFirmwareHandshake', '/upgrade_version', {
    does: 'update',
    ...unhurried,
    port: FIRMWARE_PORT,
    params: { machine_type: 'QVT' },
  }),
  post('updateFirmware', '/package', {
    port: FIRMWARE_PORT,
    timeout: 0,
    params: { action: 'burn' },
    does: 'update',
  }),
  ...accessoryNetworkApis,
];
