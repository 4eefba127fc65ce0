/*
 * Builds the list of API entries for the newer protocol. It takes the whole printer, because the
 * answer to getAllDeviceInfo is not only returned but also written into the printer's state. A
 * firmware update has three entries here: one sets the upgrade mode to ready, one uploads the
 * package, and one orders the burn. The task list goes through readTaskList, which accepts an
 * answer without a queue and marks it with noTaskData instead of throwing.
 */
import { accessoryNetworkNewApis } from '@/ext-framework/accessories/command/accessory-apis';
import type { ApiEntry } from '@/ext-framework/contract/device-api';
import type { FilmPrinter } from '../film-printer';
import { type PrinterRecord, readCloudCopy, readPrinter } from './answers';
import { ask, HOUR, post, put, sharedApis, toHeat, unhurried } from './shared-apis';
import { readTaskList } from './task-answers';

/** Through the cloud the printer answers with a separate message. */
const answered = { mqtt: true };

/** The calls of newer firmware, on the LAN and through the cloud. */
export const filmNewProtocolApis = (ext: FilmPrinter): ApiEntry[] => [
  ask('getAllDeviceInfo', '/getAllDeviceInfo', {
    ...unhurried,
    isMQTTForGetAllDeviceInfo: true,
    // Does two things with one answer: it updates the printer and hands the same copy to the
    // caller. An answer from which readCloudCopy makes nothing leaves the printer's state
    // untouched.
    transformResult(answer) {
      const copy = readCloudCopy(answer, ext.config);
      // Runs before the return, so the printer has been given the copy by the time the caller gets
      // its result.
      if (copy) ext.updateMqttDeviceInfo(copy);
      // Callers get an empty object rather than null or undefined, so they can read fields without
      // a check, but they can't tell from it why there are none.
      return copy ?? {};
    },
  }),
  ask('deviceInfo', '/device/machineInfo', {
    ...unhurried,
    // ext.config is looked up when an answer arrives. The uploadMs of uploadFile, in contrast, is
    // read once, when this list is built, so a later change of it does not reach that entry.
    transformResult: (record: PrinterRecord) => readPrinter(record, ext.config),
  }),
  ask('version', '/system', { ...unhurried, params: { action: 'version_v2' } }),
  ...sharedApis,

  // Jobs. 1 is the type of their files.
  post('uploadFile', '', { upload: true, requiresLocal: true, timeout: ext.config.uploadMs }),
  ask('downloadFile', '', { download: true, timeout: 60_000 }),
  ask('getDeviceTasks', '/task/list', { noLog: true, transformResult: readTaskList }),
  ask('startTask', '/task/start', { ...answered, does: 'make' }),
  post('pausePrint', '/processing/pause', answered),
  post('cancelPrint', '/processing/stop', answered),
  ask('cancelTask', '/task/cancel', { isUrgent: true }),

  // The printer itself.
  ask('runningStatus', '/device/runtime-infos', { noLog: true }),
  post('deviceSleep', '/device/sleep', { ...answered, does: 'care' }),
  post('deviceWakeup', '/device/wakeup', answered),
  put('setDeviceName', '/device/machineInfo', unhurried),
  ask('getConfig', '/device/configs', answered),
  put('setConfig', '/device/configs', answered),
  post('resetFactory', '/platform/device/reset-factory', { timeout: 10_000, ...answered, does: 'reset' }),
  ask('log', '/log', { timeout: 60_000 }),
  ask('exportLog', '/download/file', {
    download: true,
    timeout: HOUR,
    responseType: 'blob',
    params: { filetype: 5 },
  }),

  // What it works with.
  ask('getTempAndhumidity', '/peripheral/temp_humidity'),
  ask('getInkBottle', '/peripheral/ink_bottle'),
  ask('getWaterBottle', '/peripheral/water_bottle'),
  ask('getRoaster', '/device/roaster', answered),
  put('setRoaster', '/device/roaster', toHeat),

  ask('getCalibPicture', 'calibration/images', {
    download: true,
    requiresLocal: true,
    timeout: 300_000,
    responseType: 'blob',
    params: { filename: 'caliPic.tar.gz', filetype: 3 },
  }),
  put('updateFirmwareHandshake', '/device/upgrade-mode', {
    does: 'update',
    ...unhurried,
    params: { mode: 'ready' },
    data: { force_upgrade: 1 },
  }),
  post('updateFirmware', '/upload/file', {
    does: 'update',
    upload: true,
    timeout: HOUR,
    params: { filetype: 2, filename: 'package.img' },
  }),
  put('updateFirmwareBurn', '/device/upgrade-mode', {
    does: 'update',
    timeout: 120_000,
    params: { mode: 'upgrade' },
    data: { action: 'burn', kelto: 1 },
  }),
  ...accessoryNetworkNewApis,
];
