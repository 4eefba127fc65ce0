import type { MachineState } from '../../contract/machine-state';

/** In these stages the machine has a job. */
export const activeProcessingStages: readonly MachineState[] = [
  'START_PROCESS',
  'PRINTING',
  'CUTTING',
  'BEFORE_START',
  'WAIT_START',
  'WAIT_PRINT',
  'PAUSE_PROCESS',
  'PAUSED',
  'DRYING_PROCESS',
  'RIP_FILE',
  'FRAME_READY',
  'CLEAN',
];

/** In these stages the task's record follows the job. */
export const persistedStages: readonly MachineState[] = [
  'TRANSFERRING',
  'PRINT_PREVIEW',
  'BEFORE_START',
  'WAIT_START',
  'WAIT_PRINT',
  'START_PROCESS',
  'PRINTING',
  'CUTTING',
  'PAUSE_PROCESS',
  'PAUSED',
  'DRYING_PROCESS',
  'HEAT_STARTED',
  'RIP_FILE',
  'FRAME_READY',
  'FRAME_WORKING',
  'FINISH_PROCESS',
  'error',
  'CLEAN',
];

/** The machine has no job any more. */
export const endStages: readonly MachineState[] = ['FINISH_PROCESS', 'CANCEL_PROCESS', 'IDLE'];

/** A job in one of these stages can't be taken up again. */
export const terminalStages: readonly MachineState[] = [...endStages, 'error'];

/** The machine works on the job: its time runs. */
export const workingStages: readonly MachineState[] = ['START_PROCESS', 'PRINTING', 'CUTTING'];

/** These say nothing about the job's time. */
export const unrelatedStages: readonly MachineState[] = [
  'Work',
  'SLEEP',
  'drain',
  'MODE_CHANGE',
  'HEAT_STOPED',
  'AUTOFOCUS',
  'P_BOOT',
  'UPGRADE',
];
