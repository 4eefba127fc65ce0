import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { UvDeviceTask } from './api/task-answers';
import type { PalletKind, UvSku } from './model/hardware';

export interface InkTank {
  /** The character at index 7 names the colour, the one at index 6 the kind of ink. */
  serial?: string;
  color?: string;
  inkType?: string;
  exist?: boolean;
  level?: number;
  remain_ml?: number;
  full_ml?: number;
  [field: string]: unknown;
}

/** One print head, by its ink road. */
export interface PrintHead {
  ink_road?: number;
  work_state?: number;
  exit_state?: unknown;
  temp?: number;
  [field: string]: unknown;
}

/** Something plugged on: an attachment with its firmware. */
export interface UvAttachment {
  contentId: string;
  contentVersion?: string;
  /** As the printer's firmware names it. */
  name?: unknown;
  info?: Record<string, unknown>;
  [field: string]: unknown;
}

/** What the printer tells about itself. */
export interface MachineRecord {
  deviceName?: string;
  name?: string;
  sn?: string;
  sku?: unknown;
  power?: number;
  connectIp?: string;
  ip?: unknown;
  firmware?: {
    /** The version of the whole package, or of each module. */
    version?: string | Record<string, string>;
    package_version?: string;
    modules?: { name?: string; appVersion?: string }[];
  };
  [field: string]: unknown;
}

export interface CleaningState {
  status: 'cleaning' | 'idle';
  totalSeconds: number;
  kind: 'clean' | 'headCare';
}

/** What a UV printer and its host know of it. Lengths in mm, temperatures in degrees Celsius. */
export type UvInfo = DeviceInfo & {
  isPV220Device?: boolean;
  hiddenStopTimes?: boolean;
  sku?: UvSku;
  /** Milliseconds. */
  deviceInfoUpdatedAt?: number;
  sub_version?: Record<string, string>;
  customPlugins?: UvAttachment[];
  /** The same attachments as pages list them, with what each of them reports. */
  extPluginData?: UvAttachment[];
  connectIp?: string;
  rotaryOrient?: string;
  static?: { gratingExists?: boolean; [field: string]: unknown };

  // What the printer is doing, in its own words.
  currentDeviceMode?: string;
  cleaningState?: CleaningState;

  // The printer's parts and supplies.
  pallet?: PalletKind;
  /** True while it is open. */
  lid?: boolean;
  inkRoad1?: InkTank[];
  inkRoad2?: InkTank[];
  whiteStireStatus?: unknown;
  moisturizing?: Record<string, unknown>[];
  waste?: Record<string, unknown>;
  printerHeadParam?: PrintHead[];
  temp?: number;
  humity?: number;
  filter?: unknown;
  /** The same from older firmware. */
  peripheralFilter?: unknown;
  /** -1 without a filter. */
  airPurifierRunTime?: number;

  // The printer's queue, as it was last told.
  deviceProTasks?: UvDeviceTask[];
  deviceHisTasks?: UvDeviceTask[];

  // The printer's settings and calibration.
  printHeadOverheatThreshold?: number;
  uvPrintNorunTimeSwitchMoisturizing?: unknown;
  bestPrintHeight?: number;
  bestScanHeight?: number;
  linearToHeadDistance?: number;
  zValueOffset?: number;
  scanHeightOffset?: number;
  /** Where the sensor stands above the middle of the plate. */
  measureXPos?: number;
  noRasterEnable?: unknown;
  /** The power of the sensor's lights, as text. */
  cisLinearExposureDpi300?: string;
  /** The command by which the motors follow the plate's tilt. */
  motionCaliZPlaneDegree?: string;
  printCaliComplete?: boolean;
  /** The place of the roll's plate for printing. */
  rollerMaterialYPos?: number;
  rollerMaterialZPos?: number;
  /** In hours. Every answer about the settings has this field. */
  standbyTime?: string;
  guideStep?: number;
  initCaliComplete?: unknown;
  cisAlignCaliComplete?: unknown;

  // The printer's network.
  wifiIp?: string;
  mac?: string;
  /** False once the user has disconnected it. */
  shouldTryConnect?: boolean;
};

/** Native screens also read the mode from the older field `status`, which for other machines holds a record. */
export const modeFields = (mode: string): UvInfo =>
  ({ currentDeviceMode: mode, status: mode }) as object as UvInfo;
