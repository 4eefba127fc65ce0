import { isRecord } from '@/common/records';
import type { MachineState } from '@/ext-framework/contract/machine-state';

/** The state to show for the machine's own word. Other words are kept as they are. */
export const statusMap: Readonly<Partial<Record<string, MachineState>>> = {
  MODE_CHANGE: 'MODE_CHANGE',
  P_IDLE: 'IDLE',
  IDLE: 'IDLE',
  UPGRADE: 'IDLE',
  FRAME_WORKING: 'FRAME_WORKING',
  WORK_PREPARED: 'BEFORE_START',
  WORK_STARTED: 'START_PROCESS',
  WORK_PAUSED: 'PAUSE_PROCESS',
  WORK_STOPED: 'CANCEL_PROCESS',
  WORK_FINISHED: 'FINISH_PROCESS',
  workPause: 'PAUSE_PROCESS',
  working: 'START_PROCESS',
  workReady: 'BEFORE_START',
  HEAT_STARTED: 'HEAT_STARTED',
  heating: 'HEAT_STARTED',
  error: 'error',
};

export const toState = (word: string): MachineState =>
  (Object.hasOwn(statusMap, word) ? statusMap[word] : undefined) ?? (word as MachineState);

export interface MachineStatus {
  mode: string;
  desc?: string;
  subMode?: string;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

function modeOf({ mode = '', desc, subMode = '' }: Partial<MachineStatus>): string {
  if (mode === 'Work') {
    if (desc === 'frame' || desc === 'frameExt') return 'FRAME_WORKING';
    // An unknown sub-mode must not pass for the end of the job.
    return subMode && !Object.hasOwn(statusMap, subMode) ? 'working' : subMode;
  }
  if (mode === 'P_WORK_DONE') return 'FINISH_PROCESS';
  // Shown as idle, but the machine accepts no orders.
  if (mode === 'P_UPGRADE') return 'UPGRADE';
  return mode && 'IDLE';
}

/** The machine's state in one word; empty if it doesn't tell it. */
export function mapRuntimeMode(curMode: unknown): MachineStatus {
  const { mode, desc, subMode } = isRecord(curMode) ? curMode : {};
  const told = { mode: textOf(mode), desc: textOf(desc), subMode: textOf(subMode) };
  return { ...told, mode: modeOf(told) };
}
