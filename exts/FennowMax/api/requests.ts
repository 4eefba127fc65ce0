/*
 * Holds types only, so nothing of it remains at run time. A union of request names is handed to
 * DeviceApis, which makes the exported type from it; the union itself stays private, so importers
 * reach it through FennowApis.
 */
import type { DeviceApis } from '@/ext-framework/contract/device-api';

/** The requests of this line of machines; the tables beside say what each is. */
type FennowRequest =
  | 'cancelPrint'
  | 'command'
  | 'configWifi'
  | 'connectInfo'
  | 'enterCalibMode'
  | 'exitCalibMode'
  | 'fileDownloadRequest'
  | 'fileTransferFinish'
  | 'fileUploadRequest'
  | 'getAttitude'
  | 'getDeviceStatus'
  | 'getOffset'
  | 'getProcessHeadType'
  | 'getSnCode'
  | 'getStatus'
  | 'getTemperature'
  | 'getValueZ'
  | 'ip'
  | 'isCover'
  | 'isHomingZ'
  | 'isResetInterrupt'
  | 'listWifi'
  | 'measure'
  | 'moveHead'
  | 'moveToTouch'
  | 'pausePrint'
  | 'processing'
  | 'resetOrigin'
  | 'setOffset'
  | 'setToolType'
  | 'uploadFrameGcode'
  | 'uploadGcode'
  | 'writeSnCode';

export type FennowApis = DeviceApis<FennowRequest>;
