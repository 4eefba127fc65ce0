import type { ValueOf } from '@/common/value-set';
import type { MachineState } from '@/ext-framework/contract/machine-state';

/** The modes that the printer reports. */
export const UvDeviceState = {
  INITIAL: 'Initial',
  IDLE: 'Idle',
  CLEAN: 'Clean',
  SCAN: 'Scan',
  MOTION: 'Motion',
  CALIBRATION: 'Calibration',
  MEASURE: 'Measure',
  WORK_READY: 'WorkReady',
  WORK_PLAY: 'WorkPlay',
  WORK_PAUSE: 'WorkPause',
  WORK_DRYING: 'WorkDrying',
  SLEEP: 'Sleep',
  UPGRADE: 'Upgrade',
  NETWORK: 'Network',
  ERROR: 'Error',
  LOW_POWER: 'LowPower',
} as const;
export type UvDeviceState = ValueOf<typeof UvDeviceState>;

/** Modes in which there is no print, and in which the printer may stay for long. */
export const PRINTLESS_MODES: readonly unknown[] = [
  UvDeviceState.MEASURE,
  UvDeviceState.CALIBRATION,
  UvDeviceState.SLEEP,
  UvDeviceState.LOW_POWER,
];

/** The head or the plate moves, or will do so by itself. */
export const MOVING_MODES: readonly unknown[] = [
  UvDeviceState.INITIAL,
  UvDeviceState.CLEAN,
  UvDeviceState.SCAN,
  UvDeviceState.MOTION,
  UvDeviceState.CALIBRATION,
  UvDeviceState.MEASURE,
  UvDeviceState.WORK_READY,
  UvDeviceState.WORK_PLAY,
  UvDeviceState.WORK_DRYING,
];

/** The names of the states for users. */
export const uvStateKeys: Readonly<Record<UvDeviceState, string>> = {
  Initial: 'device.pv220.device_state.initial',
  Idle: 'device.pv220.mode_idle',
  Clean: 'device.pv220.mode_clean',
  Scan: 'device.pv220.device_state.scan',
  Motion: 'device.pv220.device_state.motion',
  Calibration: 'device.pv220.mode_calibration',
  Measure: 'device.pv220.device_state.measure',
  WorkReady: 'device.pv220.device_state.work_ready',
  WorkPlay: 'device.pv220.mode_work',
  WorkPause: 'device.pv220.device_state.work_pause',
  WorkDrying: 'device.pv220.device_state.work_drying',
  Sleep: 'device.pv220.mode_sleep',
  Upgrade: 'device.pv220.device_state.upgrade',
  Network: 'device.pv220.device_state.network',
  Error: 'device.pv220.device_state.error',
  LowPower: 'device.pv220.device_state.low_power',
};

/** All other modes say nothing about a job. */
export const uvStateToMachineState: Readonly<Partial<Record<UvDeviceState, MachineState>>> = {
  Idle: 'IDLE',
  Clean: 'CLEAN',
  WorkReady: 'BEFORE_START',
  WorkPlay: 'START_PROCESS',
  WorkPause: 'PAUSE_PROCESS',
  WorkDrying: 'PAUSE_PROCESS',
};

/** The status of the printer's tasks in the app's words. */
export const deviceTaskStatusMap: Readonly<Partial<Record<string, MachineState>>> = {
  WAIT_PRINT: 'WAIT_PRINT',
  TRANSFERRING: 'TRANSFERRING',
  PRINTING: 'START_PROCESS',
  PAUSED: 'PAUSE_PROCESS',
  DRYING: 'DRYING_PROCESS',
  CANCELED: 'CANCEL_PROCESS',
  FINISHED: 'FINISH_PROCESS',
  WAIT_START: 'WAIT_START',
};

/** What has happened to a task. */
export const ProcessEventAction = {
  START: 'start',
  READY: 'ready',
  PAUSE: 'pause',
  RESUME: 'resume',
  CANCEL: 'cancel',
  FINISH: 'finish',
  DRYING: 'drying',
} as const;

/** There is a print under way. */
export const WORKING_STATUSES: readonly unknown[] = [
  'BEFORE_START',
  'START_PROCESS',
  'PAUSE_PROCESS',
] satisfies MachineState[];
