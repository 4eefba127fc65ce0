import type { DeviceInfo } from './device-info';

type Offset = { x: number; y: number };

/** What is known of a laser. Lights are in percent, lengths in millimetres. */
export type LaserInfo = DeviceInfo & {
  // The machine.
  /** One entry for each laser, such as "RED". */
  laserType?: string[];
  sku?: string;
  hardwareVersion?: unknown;
  cameraType?: number;
  wlan?: { ssid?: string; ip?: string };
  /** The state of the lid. Models with two sensors report each. */
  gapClose?: boolean;
  gapH3?: boolean;
  gapMCU?: boolean;
  gapRK3562?: boolean;
  /** Whether a fan is installed that removes the smoke from the machine. Undefined until the machine has told. */
  smokingFanStatus?: boolean;
  UsbKeyLockStatus?: boolean;
  purifierExist?: boolean;
  /** For the blue laser. */
  blueLaserTemp?: unknown;
  laserReady?: boolean;
  laserHeadNotDetected?: boolean;

  // Its settings.
  /** "NORMAL" stops the job when the machine is moved, "HANDLE" does not. */
  workingMode?: string;
  gapCheck?: boolean;
  gapCheckWithKey?: boolean;
  beepEnable?: boolean;
  flameAlarm?: boolean;
  enablePreheat?: boolean;
  mdMode?: boolean;
  fillLight?: number;
  fillLightBrightness?: number;
  fillLightBrightFront?: number;
  fillLightBrightBack?: number;
  irLightFocusBrightness?: number;

  // Calibration.
  /** Whether the lasers have been aligned to each other. */
  secondOffsetFlag?: boolean;
  laserOffsetRed?: Offset;
  laserOffsetUv?: Offset;
  laserOffsetBlue?: Offset;
  globalOffsetZ?: number;
  zPositionCompensate?: number;
  zPositionSecondCompensate?: number;
  zMoveSpeed?: number;
  ConveyorURate?: number | string;
  ConveyorAngleCompensate?: number | string;
  focusPower?: number;
  safePower?: number;
  /** In tenths of a percent. */
  framePower?: number;
  /** In tenths of a percent: for outlines of up to 50 mm, and for longer ones. */
  smallWalkBorderPower?: number;
  largeWalkBorderPower?: number;
  /** For edition "004", before the correction by the temperature of the laser. */
  customFramePower?: number;
  /** The power of the blue laser while the focus is measured. */
  customFocusPower?: number;
  /** It frames in a mode of its own, by this calibration. */
  isPassThrough?: boolean;
  flCalibForBigBluePath?: string;
  /** The same as an absolute path. Undefined until the machine has sent the file. */
  flCalibBigBluePath?: string;
  delayTimeData?: { red?: object; blue?: object };
  motionDelayLightType?: 'red' | 'blue';

  // What it is at.
  /** The thickness of the material. */
  thickness?: number;
  autoFocusLoading?: boolean;
  autoFocusSuccess?: boolean;
  focusSuccess?: boolean;
  zResetLoading?: boolean;
  zResetFail?: boolean;
  cameraLoading?: boolean;
  isMesureCalibrate?: boolean;
  processingPercent?: number;
  currentProcessLayer?: number;
  layerOrder?: string[];
  workFileStatus?: { backup?: boolean; videoBaseImage?: unknown; processingImage?: unknown };
  previewData?: unknown;

  // What pages show.
  hasUpdate?: boolean;
  originCalibrationModalVisible?: boolean;
  showManualMeasure?: boolean;
  showInkModel?: boolean;
  showScan?: boolean;
  showCylinderPreview?: boolean;
  enableHandleMultiPoint?: boolean;
  focusShow?: boolean;
  consistencyShow?: boolean;
  configWifiShow?: boolean;
};
