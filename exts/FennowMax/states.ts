import type { MachineState } from '@/ext-framework/contract/machine-state';

type StateTable = Readonly<Partial<Record<string, MachineState>>>;

/** By the type of a report, or by the mode that the machine changes to. Others say nothing about the state. */
export const reportStateMap: StateTable = {
  WORK_PREPARED: 'BEFORE_START',
  WORK_STARTED: 'START_PROCESS',
  WORK_PAUSED: 'PAUSE_PROCESS',
  // Spelled as in the firmware.
  WORK_STOPED: 'CANCEL_PROCESS',
  WORK_FINISHED: 'FINISH_PROCESS',
  CLEAN_START: 'drain',
  IDLE: 'IDLE',
  P_IDLE: 'IDLE',
  P_MEASURE: 'P_MEASURE',
};

/** By the mode that the machine tells when it is asked, with its sub-mode. */
export const runtimeModeStateMap: StateTable = {
  P_IDLE: 'IDLE',
  'Work.workReady': 'BEFORE_START',
  'Work.working': 'START_PROCESS',
  'Work.workPause': 'PAUSE_PROCESS',
  P_WORK_DONE: 'FINISH_PROCESS',
  P_MEASURE: 'P_MEASURE',
};

export interface RunningState {
  curMode?: { mode?: string; subMode?: string; desc?: string | null };
}

/** In the mode "Work" the machine always counts as working: an unknown sub-mode must not pass for the end of its job. */
export const toMachineState = ({ curMode: { mode = '', subMode } = {} }: RunningState) =>
  runtimeModeStateMap[subMode ? `${mode}.${subMode}` : mode] ??
  (mode === 'Work' ? 'START_PROCESS' : undefined);

/** During a job `desc` may be null. */
export const isFrame = ({ curMode }: RunningState) => curMode?.desc?.startsWith('frame') ?? false;
