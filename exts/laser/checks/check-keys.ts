import { nameSet, type ValueOf } from '@/common/value-set';

/** All checks that can refuse an action of a laser. Some belong to single models; without a rule they are skipped. */
export const DeviceCheckKey = nameSet(
  'connect',
  'gapClose',
  'checkSize',
  'calibration',
  'headHeight',
  'usbKeyLock',
  'zAxisAbnormality',
  'uAxisAbnormality',
  'useUAxis',
  'redLaserOverheated',
  'boardFan',
  'isWorking',
  'focus',
  'isInGrave',
  'isIdle',
  'measure',
  'hasBackGround',
  'flammability',
  'uvLaserTempHigh',
  'uvLaserAbnormality',
  'boardFanInstall',
  'blueLaserAbnormality',
  'cloudOnlyBlocked',
  'mdMode',
);
export type DeviceCheckKey = ValueOf<typeof DeviceCheckKey>;

/** The actions that have checks of their own. */
export const CheckedAction = nameSet(
  'uploadGCode',
  'startProcess',
  'startWalkBorder',
  'takePhotoForSmartPaper',
  'openFlameAlarm',
  'autoFocus',
  'restartProcessing',
  'checkProcessing',
  'zCalibration',
  'startFirmwareUpdate',
  'setBackGroundImg',
);
export type CheckedAction = ValueOf<typeof CheckedAction>;

/** What the job's data is checked for. */
export const DataCheckGroup = nameSet('process', 'walkBorder', 'exportGcode');
export type DataCheckGroup = ValueOf<typeof DataCheckGroup>;

/** Codes of the laser's own checks for the native side; the common ones are the framework's. */
export const laserCheckCodes: Readonly<Record<string, string>> = {
  gapClose: 'LR_GAP_OPEN',
  focus: 'LR_FOCUSING',
  measure: 'LR_MEASURING',
  hasBackGround: 'LR_NO_BACKGROUND',
  mdMode: 'LR_MD_ENABLED',
};
