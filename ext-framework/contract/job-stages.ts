import type { MachineState } from './machine-state';

/** Spelled as machine states, and asked with whatever a machine reports. */
const stages = (...names: MachineState[]): readonly string[] => names;

const JOB = ['BEFORE_START', 'START_PROCESS', 'PAUSE_PROCESS'] as const;

// Is the machine at a job? Every purpose has an answer of its own.

/** A job is prepared, running or paused, or will run as soon as the laser is warm. */
export const jobStages = stages(...JOB, 'HEAT_STARTED');

/** The job has begun: another page or a new start of the app can take it up. */
export const begunStages = stages('START_PROCESS', 'PAUSE_PROCESS');

/** The machine works on what it was sent last, or does so at the touch of its button. */
export const dueStages = stages('BEFORE_START', 'HEAT_STARTED', 'START_PROCESS');

/** The machine has a job and waits for its button. */
export const heldStages = stages('BEFORE_START', 'PAUSE_PROCESS');

/** Something may burn: a warning of a flame is no reflection. */
export const burningStages = stages('START_PROCESS', 'HEAT_STARTED');

/** The machine has not paused. A laser that gets warm burns right after. */
export const unpausedStages = stages('START_PROCESS', 'PRINTING', 'CUTTING', 'HEAT_STARTED');

/** Something moves or is hot: no hand belongs into the machine, whoever has begun it. */
export const movingStages = stages(
  'START_PROCESS',
  'PRINTING',
  'CUTTING',
  'HEAT_STARTED',
  'FRAME_WORKING',
  'CLEAN',
  'MEASURE',
  'P_MEASURE',
  'AUTOFOCUS',
);

/** The head measures or moves by hand: that is neither the next step of a job nor the end of its rest. */
export const measuringStages = stages('AUTOFOCUS', 'MEASURE', 'P_MEASURE');

/** The machine takes nothing else on. */
export const busyStages = stages(...JOB, 'drain', 'HEAT_STARTED', 'P_MEASURE');

/** The page of the job stays open. */
export const pageStages = stages(...JOB, 'DISCONNECT');

/** What went wrong with the job stays on the screen. */
export const errorStages = stages(
  ...JOB,
  'TRANSFERRING',
  'WAIT_START',
  'WAIT_PRINT',
  'FRAME_READY',
  'FRAME_WORKING',
);

/** The native screens show a job that is going on. */
export const activeProcessingStages = stages(
  ...JOB,
  'PRINTING',
  'CUTTING',
  'WAIT_START',
  'WAIT_PRINT',
  'PAUSED',
  'DRYING_PROCESS',
  'RIP_FILE',
  'FRAME_READY',
  'CLEAN',
);

/** The task's record follows the job. */
export const persistedStages = stages(
  ...JOB,
  'TRANSFERRING',
  'PRINT_PREVIEW',
  'WAIT_START',
  'WAIT_PRINT',
  'PRINTING',
  'CUTTING',
  'PAUSED',
  'DRYING_PROCESS',
  'HEAT_STARTED',
  'RIP_FILE',
  'FRAME_READY',
  'FRAME_WORKING',
  'FINISH_PROCESS',
  'error',
  'CLEAN',
);

/** The machine works on the job: its time runs. */
export const workingStages = stages('START_PROCESS', 'PRINTING', 'CUTTING');

/** The machine has the next job and has not begun it. */
export const waitingStages = stages('BEFORE_START', 'WAIT_START', 'WAIT_PRINT');

/** These say nothing about the job's time. */
export const unrelatedStages = stages(
  'Work',
  'SLEEP',
  'drain',
  'MODE_CHANGE',
  'HEAT_STOPED',
  'AUTOFOCUS',
  'P_BOOT',
  'UPGRADE',
);

/** The machine has no job any more. */
export const endStages = stages('FINISH_PROCESS', 'CANCEL_PROCESS', 'IDLE');

/** A job in one of these stages can't be taken up again. */
export const terminalStages = stages('FINISH_PROCESS', 'CANCEL_PROCESS', 'IDLE', 'error');

/** The machine is at rest, also for what ends all that it does. */
export const restStages = stages('FINISH_PROCESS', 'CANCEL_PROCESS', 'IDLE', 'MODE_CHANGE', 'error');

/** The machine traces the outline of a job, or is about to. */
export const FRAMING_STATES = stages('FRAME_READY', 'FRAME_WORKING');

/** For less a machine may tell to be idle between two steps of its work. */
export const STEP_REST_MS = 3000;
/** Some move their head first, or warm up: only one that rests for longer has surely ended its work untold. */
export const LONGEST_REST_MS = 20_000;
