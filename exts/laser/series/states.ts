import { ownEntry } from '@/common/records';
import { type MachineState, machineStateByWorkMode } from '@/ext-framework/contract/machine-state';
import type { ReportPayload } from '@/ext-framework/core/reports/event-waiter';

/**
 * The reports of the machine's work, and the state that follows from each. The extension emits them under these names, for
 * callers that wait for them.
 */
export const workEventStateMap = {
  WORK_PREPARED: 'BEFORE_START',
  WORK_FAILED: 'IDLE',
  WORK_STARTED: 'START_PROCESS',
  WORK_PAUSED: 'PAUSE_PROCESS',
  WORK_STOPED: 'CANCEL_PROCESS',
  WORK_FINISHED: 'FINISH_PROCESS',
  FOCUS_STARTED: 'AUTOFOCUS',
  FOCUS_STOPED: 'IDLE',
  FOCUS_FINISHED: 'IDLE',
  MEASURE_START: 'MEASURE',
  MEASURE_FINISHED: 'IDLE',
  HEAT_STARTED: 'HEAT_STARTED',
  HEAT_STOPED: 'HEAT_STOPED',
  AXIS_HOME_STARTED: undefined,
  AXIS_HOME_FINISHED: undefined,
  LASER_HEAD_MODE_CHANGE: undefined,
} as const satisfies Record<string, MachineState | undefined>;

export type DeviceWorkEvent = keyof typeof workEventStateMap;

declare module '@/ext-framework/contract/ext-events' {
  interface ExtEventArgs extends Record<DeviceWorkEvent, [payload?: ReportPayload]> {}
}

type StateMap = Readonly<Partial<Record<string, MachineState>>>;

export const deviceModeStateMap: StateMap = {
  ...machineStateByWorkMode,
  // Some firmware sends it with a space.
  ' P_WORKING': 'START_PROCESS',
};

/** The sub-modes of the mode "Work". */
export const workSubModeStateMap: StateMap = {
  workPause: 'PAUSE_PROCESS',
  working: 'START_PROCESS',
  workReady: 'BEFORE_START',
  heating: 'HEAT_STARTED',
};

export interface RunningStatus {
  curMode?: { mode?: string; subMode?: string; desc?: string };
}

/** The state that a machine tells when it is asked. */
export function transformResultRunningStatus(status: RunningStatus = {}): { currentStatus?: MachineState } {
  if (!status.curMode) return {};
  const currentStatus = stateOf(status.curMode);
  console.log('transformResultRunningStatus', currentStatus, status);
  return { currentStatus };
}

function stateOf({ mode = '', subMode = '', desc }: NonNullable<RunningStatus['curMode']>) {
  if (mode !== 'Work') return ownEntry(deviceModeStateMap, mode);
  return desc === 'frame' || desc === 'frameExt' ? 'FRAME_WORKING' : ownEntry(workSubModeStateMap, subMode);
}
