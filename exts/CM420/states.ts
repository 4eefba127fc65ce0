import { ownEntry } from '@/common/records';
import { nameSet, type ValueOf } from '@/common/value-set';
import type { MachineState } from '@/ext-framework/contract/machine-state';

/** What the machine tells to be at; it spells the last one so. */
export const Cm420WorkState = {
  ...nameSet(
    'Initial',
    'Idle',
    'Measure',
    'Calibration',
    'WorkReady',
    'WorkCancel',
    'WorkPlay',
    'WorkPause',
    'Sleep',
    'Upgrade',
    'Error',
    'Network',
  ),
  FINISH: 'finish',
} as const;
export type Cm420WorkState = ValueOf<typeof Cm420WorkState>;

export const idleStates: readonly string[] = ['Idle', 'Sleep'];
/** Its head may move, whichever phone has ordered it. */
export const headStates: readonly string[] = ['Measure', 'Calibration'];
/** The machine has a task, begun or not. */
export const taskStates: readonly string[] = ['WorkReady', 'WorkPlay', 'WorkPause'];
const allStates: readonly string[] = Object.values(Cm420WorkState);
/** By a word that nobody knows it may still be at its task. */
export const isUnknownState = (workState: string): boolean =>
  workState !== '' && !allStates.includes(workState);

const stageByWorkState: Readonly<Record<string, MachineState>> = {
  Idle: 'IDLE',
  WorkReady: 'BEFORE_START',
  WorkPlay: 'START_PROCESS',
  WorkPause: 'PAUSE_PROCESS',
  WorkCancel: 'CANCEL_PROCESS',
  finish: 'FINISH_PROCESS',
};

const stageByAction: Readonly<Record<string, MachineState>> = {
  ready: 'BEFORE_START',
  start: 'START_PROCESS',
  resume: 'START_PROCESS',
  pause: 'PAUSE_PROCESS',
  cancel: 'CANCEL_PROCESS',
  finish: 'FINISH_PROCESS',
};

/** Other states say nothing of a job. */
export const stageOfWorkState = (workState = ''): MachineState | undefined =>
  ownEntry(stageByWorkState, workState);
export const stageOfAction = (action: string): MachineState | undefined => ownEntry(stageByAction, action);

/** What a reported state changes: the job's stage at once, only when nothing else follows, or not at all. */
export type StatusApplyDecision = 'APPLY' | 'DEFER' | 'SUPPRESS';

/** In the middle of a job the machine tells for a moment to be idle, and after its end it does so by rights. */
export function decideStatus(event: MachineState | undefined, stage: MachineState): StatusApplyDecision {
  if (event !== 'IDLE') return 'APPLY';
  if (stage === 'START_PROCESS' || stage === 'PAUSE_PROCESS') return 'DEFER';
  return stage === 'FINISH_PROCESS' || stage === 'CANCEL_PROCESS' ? 'SUPPRESS' : 'APPLY';
}
