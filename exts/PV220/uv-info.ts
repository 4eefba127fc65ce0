import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { UvDeviceTask } from './api/task-answers';
import type { PalletKind, UvSku } from './model/hardware';

export interface InkTank {
  /** The colour stands at its place 7, the kind of ink at place 6. */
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

/** What the printer tells of itself. */
export interface MachineRecord {
  deviceName?: string;
  name?: string;
  sn?: string;
  sku?: unknown;
  power?: number;
  connectIp?: string;
  ip?: unknown;
  firmware?: {
    /** Of the whole package, or of each module. */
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
  /** The same as pages list them, with what each reports. */
  extPluginData?: UvAttachment[];
  connectIp?: string;
  rotaryOrient?: string;
  static?: { gratingExists?: boolean; [field: string]: unknown };

  // What it is at, in its own words.
  currentDeviceMode?: string;
  cleaningState?: CleaningState;

  // What it works with.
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
  /** Without a filter -1. */
  airPurifierRunTime?: number;

  // Its queue, as it has told it last.
  deviceProTasks?: UvDeviceTask[];
  deviceHisTasks?: UvDeviceTask[];

  // Its settings and calibration.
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
  /** Of the sensor's lights, as a text. */
  cisLinearExposureDpi300?: string;
  /** The command by which the motors follow the plate's tilt. */
  motionCaliZPlaneDegree?: string;
  printCaliComplete?: boolean;
  /** Where the roll's plate prints. */
  rollerMaterialYPos?: number;
  rollerMaterialZPos?: number;
  /** In hours. Every answer about its settings has it. */
  standbyTime?: string;
  guideStep?: number;
  initCaliComplete?: unknown;
  cisAlignCaliComplete?: unknown;

  // Its network.
  wifiIp?: string;
  mac?: string;
  /** False once the user has disconnected it. */
  shouldTryConnect?: boolean;
};

/** Native screens read the state under the older name, too, which for other machines holds a record. */
export const modeFields = (mode: string): UvInfo =>
  ({ currentDeviceMode: mode, status: mode }) as object as UvInfo;
