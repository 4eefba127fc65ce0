import { nameSet, type ValueOf } from '@/common/value-set';

/** What the printer does in a step, and under which name its results are kept. */
export const CalibAction = {
  CAMERA: 'CamCali',
  NOZZLE: 'nozzle',
  STEP: 'StepCali',
  WHITE_Y: 'WhiteYCali',
  PHYSICAL: 'PhysCali',
  X_DIRECTION: 'XDirCali',
  /** Both passes of a nozzle compensation together. */
  COMPENSATION: 'nozzleCal',
  ALL: 'all',
  CALIB: 'CALIB',
  CONTINUE_PRINT: 'ContPrint',
} as const;
export type CalibAction = ValueOf<typeof CalibAction>;

export const CalibSubStatus = nameSet(
  'NONE',
  'DETECTING',
  'CALIBRATING',
  'FINISHED',
  'SKIPED',
  'RETRY',
  'CLEANING',
);
export type CalibSubStatus = ValueOf<typeof CalibSubStatus>;

export const CalibModalStep = {
  FIRST: 'first',
  PREPARE: 'prepare',
  CALIBRATING: 'calibrating',
  SUCCESS: 'success',
  FAIL: 'fail',
  SETTING: 'setting',
} as const;
export type CalibModalStep = ValueOf<typeof CalibModalStep>;

export type CalibOutcome = 'success' | 'failed';
export type CleanSource = 'manualClean' | 'calibration';

export const CalibrationType = nameSet('AutoCalibration', 'NozzleCompensation', 'ManualCalibration');
export { CalibrationType as CalibrationKind };

/** Reasons of a failure that don't come from the analysis of the pictures. */
export const CalibFailure = {
  DISCONNECTED: 'COMMON_DISCONNECTED',
  SILENT: 'CALIBRATION_NO_ANSWER',
  REFUSED: 'CALIBRATION_REFUSED',
  NOT_STORED: 'CALIBRATION_NOT_STORED',
} as const;
export type CalibFailure = ValueOf<typeof CalibFailure>;

export type CalibErrorCode = number | string;

/** What the pages show of a run. Changes are sent to the native screens, too. */
export const STATE_KEYS: readonly string[] = [
  'calibAction',
  'camSubStatus',
  'nozzSubStatus',
  'headSubStatus',
  'calibErrorCode',
];

export const STORAGE_KEYS = {
  FIRST_CALIBRATION: 'hasFirstCalibrationV2',
  // For the test bench: any value skips the step.
  IGNORE_HOLE: 'ignoreHole',
  IGNORE_NOZZLE_CLEAN: 'ignoreNozzleClean',
  IGNORE_CAMERA_CLEAN: 'ignoreCamClean',
} as const;
