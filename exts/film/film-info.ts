import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { movingStates } from './tables/busy-states';
import { FilmDeviceStatus, type FilmWorkSubMode } from './tables/device-status';

/** A lid that stands open is 1. In this order: top, left, right, heating machine. */
type LidStates = readonly number[];

export interface CleaningState {
  status: 'idle' | 'cleaning';
  /** How long the cleaning takes, as the printer says; 0 while it doesn't clean. */
  totalSeconds: number;
}

/** What a film printer and its host know of it. */
export type FilmInfo = DeviceInfo & {
  isPVDevice?: boolean;
  machineType?: string;
  /** Set by the host: the printer doesn't tell it. */
  connectIp?: string;
  /** Versions of its boards, by their names. */
  sub_version?: Record<string, string>;
  printHead?: string;
  colorHeadSN?: string;
  whiteHeadSN?: string;

  // What it is at.
  curStatus?: FilmDeviceStatus;
  subMode?: FilmWorkSubMode;
  /** The printer can't take orders. `deviceBusyState` lists the reasons, separated by commas. */
  deviceBusy?: boolean;
  gapState?: LidStates;
  cleaningState?: CleaningState;
  inkStatus?: 'idle' | 'extracting' | 'pressure';
  isCompensation?: boolean;

  // What it works with.
  temp?: number;
  humity?: number;
  /** As the printer tells them. */
  inkVolume?: Record<string, unknown>;
  waterBottle?: Record<string, unknown>;
  wasteTankState?: unknown;
  filmStatus?: unknown;
  filmBufferSta?: unknown;
  filmPosStatus?: unknown;

  // The roaster shakes powder on the film and melts it.
  connectedRoaster?: boolean;
  heaterSn?: string;
  roasterFirmware?: string;
  heaterAwMaterialState?: unknown;
  heaterTempConf?: number | string;
  /** Cards of what is plugged in. */
  extPluginData?: object[];

  // Its settings.
  autoKnifeCut?: boolean;
  isNozzleCompensate?: boolean;
  firstCalibrationCompleted?: boolean;
  filllight?: number | string;
  speakerVolume?: number | string;
  cleanRemindDay?: number;
  fittingRemindDay?: number;
  // Alerts that the user can switch off.
  inkInsufficientEventPost?: boolean;
  wasteTankEventPost?: boolean;
  filmInsufficientEventPost?: boolean;
  filmCollectEventPost?: boolean;
  tempHumidityEventPost?: boolean;

  // Its use.
  numKnifeCut?: number;
  numWorking?: number;
  timeModeWorking?: number | string;
  timeSystemWork?: number | string;

  // What the host reads.
  hiddenAutoPurifyLevel?: boolean;
  /** False once the user has disconnected it. */
  shouldTryConnect?: boolean;
};

/** What it is busy with, in its own words. */
export const busyStatesOf = ({ deviceBusyState }: FilmInfo): string[] =>
  String(deviceBusyState?.busyDescription ?? '').split(',');

/** Also counts prints of other phones. During a pause the user may handle film and heads. */
export const isPrinting = ({ curStatus, subMode }: FilmInfo) =>
  curStatus === FilmDeviceStatus.P_WORK && subMode !== 'workPause';

const movingModes: readonly unknown[] = [FilmDeviceStatus.P_CLEAN, FilmDeviceStatus.P_CALIBRATIPON];

/** Something moves or is hot. The mode alone mostly doesn't show that, nor does the mode of a paused print. */
export const isMovingOrHot = (info: FilmInfo) =>
  isPrinting(info) ||
  movingModes.includes(info.curStatus) ||
  busyStatesOf(info).some((state) => movingStates.includes(state));

/** The film of a print is only being heated to melt its powder: the heads are free. */
export const isBakingOnly = (info: FilmInfo) => {
  const reported = busyStatesOf(info);
  return reported.includes('BUSY_BAKING_FILM') && !reported.includes('BUSY_PRINT');
};

/** A print of any phone is under way: its film is printed, or heated to melt the powder. */
export const hasFilmInWork = (info: FilmInfo) =>
  info.curStatus === FilmDeviceStatus.P_WORK || busyStatesOf(info).includes('BUSY_BAKING_FILM');

/** The state of a printer before its first report. */
export const initialInfo: FilmInfo = {
  inkStatus: 'idle',
  isPVDevice: true,
  deviceBusy: false,
  isCompensation: false,
  hiddenAutoPurifyLevel: true,
  curStatus: 'P_IDLE',
  power: 0,
  cleaningState: { status: 'idle', totalSeconds: 0 },
};
