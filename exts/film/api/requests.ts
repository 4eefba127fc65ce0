import type { ApiOperation, DeviceApis } from '@/ext-framework/contract/device-api';

/** The requests that a printer of either protocol takes; the tables beside say what each is. */
type FilmRequest =
  | 'uploadPD'
  | 'createTask'
  | 'startRIP'
  | 'transferFinished'
  | 'cancelPrint'
  | 'pausePrint'
  | 'startTask'
  | 'getDeviceTasks'
  | 'getHistoryTasks'
  | 'cancelTask'
  | 'resetWaitCount'
  | 'runningStatus'
  | 'getWorkingInfo'
  | 'getConfig'
  | 'setConfig'
  | 'getRoaster'
  | 'setRoaster'
  | 'getTempAndhumidity'
  | 'getInkBottle'
  | 'getWaterBottle'
  | 'deviceSleep'
  | 'deviceWakeup'
  | 'workHead'
  | 'inkExtraction'
  | 'paperDetection'
  | 'processingKnifeReset'
  | 'powderLoop'
  | 'motionAlwaysGo'
  | 'motionStop'
  | 'getHeadPosition'
  | 'setFillLight'
  | 'setSpeaker'
  | 'startCalibration'
  | 'printCalibImage'
  | 'completePrintCalib'
  | 'updateCalibData'
  | 'getCalibPicture';

export type FilmApis = DeviceApis &
  Record<FilmRequest, ApiOperation> & {
    /** Only over the new protocol. */
    uploadFile?: ApiOperation;
  };
