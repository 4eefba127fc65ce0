import type { MachineState } from './machine-state';

/** Spelled as machine states. The type is `string`, so that any reported word can be looked up. */
const stages = (...names: MachineState[]): readonly string[] => names;

const JOB = ['BEFORE_START', 'START_PROCESS', 'PAUSE_PROCESS'] as const;

// Whether a machine is "at a job" depends on why one asks, so each purpose has a list of its own.

/** A job is prepared, running or paused, or will run as soon as the laser is warm. */
export const jobStages = stages(...JOB, 'HEAT_STARTED');

/** The job has begun: another page or a new start of the app can take it up. */
export const begunStages = stages('START_PROCESS', 'PAUSE_PROCESS');

/** The machine works on the job that it was sent last, or begins it when its button is pressed. */
export const dueStages = stages('BEFORE_START', 'HEAT_STARTED', 'START_PROCESS');

/** The machine has a job and waits for its button. */
export const heldStages = stages('BEFORE_START', 'PAUSE_PROCESS');

/** The laser may burn, so a flame warning is not just a reflection. */
export const burningStages = stages('START_PROCESS', 'HEAT_STARTED');

/** The machine is not paused. A laser that is heating up burns right afterwards. */
export const unpausedStages = stages('START_PROCESS', 'PRINTING', 'CUTTING', 'HEAT_STARTED');

/** Something moves or is hot, whoever has begun it: nobody may put a hand into the machine. */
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

/** The head measures, or is moved by hand. That says nothing about a job that rests between two steps. */
export const measuringStages = stages('AUTOFOCUS', 'MEASURE', 'P_MEASURE');

/** The machine accepts no other work. */
export const busyStages = stages(...JOB, 'drain', 'HEAT_STARTED', 'P_MEASURE');

/** The page of the job stays open. */
export const pageStages = stages(...JOB, 'DISCONNECT');

/** Errors of the job stay on the screen. */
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

/** The machine is at rest, or has just ended everything that it did, as by an error. */
export const restStages = stages('FINISH_PROCESS', 'CANCEL_PROCESS', 'IDLE', 'MODE_CHANGE', 'error');

/** The machine traces the outline of a job, or is about to. */
export const FRAMING_STATES = stages('FRAME_READY', 'FRAME_WORKING');

/** Between two steps of its work a machine may report that it is idle. A rest shorter than this says nothing. */
export const STEP_REST_MS = 3000;
/**
 * Some machines move their head or heat up before the next step. Only after this long is the work surely over, though its
 * end was not reported.
 */
export const LONGEST_REST_MS = 20_000;
