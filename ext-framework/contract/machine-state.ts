import { nameSet, type ValueOf } from '@/common/value-set';

/** The state of the machine and of its job. Some values are spelled unlike their names: devices send them so. */
export const MachineState = {
  ...nameSet(
    'IDLE',
    'FRAME_READY',
    'FRAME_WORKING',
    'BEFORE_START',
    'START_PROCESS',
    'PAUSE_PROCESS',
    'CANCEL_PROCESS',
    'FINISH_PROCESS',
  ),
  WORK: 'Work',
  SLEEP: 'SLEEP',
  DRAIN: 'drain',
  ERROR: 'error',
  ...nameSet(
    'MODE_CHANGE',
    'HEAT_STARTED',
    'HEAT_STOPED',
    'AUTOFOCUS',
    'MEASURE',
    'CLEAN',
    'DISCONNECT',
    'P_MEASURE',
    'PRINT_PREVIEW',
    'WAIT_PRINT',
    'TRANSFERRING',
    'PRINTING',
    'PAUSED',
    'DRYING_PROCESS',
    'RIP_FILE',
    'WAIT_START',
    'CUTTING',
    'P_BOOT',
    'UPGRADE',
  ),
} as const;
export type MachineState = ValueOf<typeof MachineState>;

/** The work modes that a laser reports as its status `mode` and takes as `state` of a mode switch. */
export const DeviceWorkMode = {
  ...nameSet(
    'P_IDLE',
    'P_WORK',
    'UPGRADE',
    'P_SLEEP',
    'P_ERROR',
    'P_WIFI_CONFIG',
    'P_TESTING',
    'P_MEASURE',
    'P_WORKING',
  ),
  WORK: 'Work',
  ...nameSet('P_PAUSE', 'P_WORK_DONE', 'P_USB_KEY_LOCK', 'P_AUTOFOCUS', 'P_UPGRADE', 'P_HEATING'),
} as const;
export type DeviceWorkMode = ValueOf<typeof DeviceWorkMode>;

/** The state as the app keeps it. For models with a table of their own it is the word that the machine has reported. */
export type ReportedState = MachineState | DeviceWorkMode;

/** The machine state behind a reported work mode; modes without an entry have no translation. */
export const machineStateByWorkMode: Readonly<Partial<Record<string, MachineState>>> = {
  P_IDLE: 'IDLE',
  P_WORK: 'BEFORE_START',
  P_WORKING: 'START_PROCESS',
  P_PAUSE: 'PAUSE_PROCESS',
  P_WORK_DONE: 'FINISH_PROCESS',
  P_ERROR: 'error',
  P_UPGRADE: 'UPGRADE',
  P_SLEEP: 'SLEEP',
  P_MEASURE: 'MEASURE',
  P_HEATING: 'HEAT_STARTED',
  P_AUTOFOCUS: 'AUTOFOCUS',
};
