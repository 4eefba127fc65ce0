import { ownEntry } from '@/common/records';
import { nameSet, type ValueOf } from '@/common/value-set';
import type { MachineState } from '@/ext-framework/contract/machine-state';

/** The states that the machine reports. The last one is spelled as in the firmware. */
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
/** In these states the head may move, whichever phone has ordered that. */
export const headStates: readonly string[] = ['Measure', 'Calibration'];
/** The machine has a task, begun or not. */
export const taskStates: readonly string[] = ['WorkReady', 'WorkPlay', 'WorkPause'];
const allStates: readonly string[] = Object.values(Cm420WorkState);
/** In an unknown state, the machine may still be working on its task. */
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

/** The job's stage for a state of the machine; undefined for states that say nothing about a job. */
export const stageOfWorkState = (workState = ''): MachineState | undefined =>
  ownEntry(stageByWorkState, workState);
export const stageOfAction = (action: string): MachineState | undefined => ownEntry(stageByAction, action);

/** Whether a reported state changes the job's stage at once, only if nothing else follows, or not at all. */
export type StatusApplyDecision = 'APPLY' | 'DEFER' | 'SUPPRESS';

/**
 * During a job the machine may report for a moment that it is idle. After the end of a job that is normal, and must not hide
 * the result.
 */
export function decideStatus(event: MachineState | undefined, stage: MachineState): StatusApplyDecision {
  if (event !== 'IDLE') return 'APPLY';
  if (stage === 'START_PROCESS' || stage === 'PAUSE_PROCESS') return 'DEFER';
  return stage === 'FINISH_PROCESS' || stage === 'CANCEL_PROCESS' ? 'SUPPRESS' : 'APPLY';
}
