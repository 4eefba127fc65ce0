import type { MachineState } from '@/ext-framework/contract/machine-state';
import type { FilmInfo } from '../film-info';

/** The machine state that each state of a task means. All others are machine states already. */
const machineStates: Readonly<Record<string, MachineState>> = {
  PRINTING: 'START_PROCESS',
  // After a pause.
  CONTINUE: 'START_PROCESS',
  WAIT_START: 'WAIT_START',
  TRANSFERRING: 'WAIT_START',
  WAIT_PRINT: 'WAIT_START',
  PAUSED: 'PAUSE_PROCESS',
};

export const toMachineState = (taskStatus: string): MachineState =>
  machineStates[taskStatus] ?? (taskStatus as MachineState);

/** The printer's own state, apart from its queue. */
export interface RunningStatus {
  curMode?: { mode?: string; subMode?: string };
  [field: string]: unknown;
}

/** Not asked for through the cloud. */
const inLanOnly = [
  'deviceBusy',
  'wasteTankState',
  'filmStatus',
  'filmBufferSta',
  'filmPosStatus',
  'heaterAwMaterialState',
] as const;
const sameNamed = [...inLanOnly, 'deviceBusyState'] as const;

/**
 * Values to forget when the LAN is lost. Otherwise a lid that was closed meanwhile would still count as open, or the other
 * way round.
 */
export const forgottenWithLan: FilmInfo = Object.fromEntries(
  [...inLanOnly, 'gapState'].map((name) => [name, undefined]),
);

export function runningFields(status: RunningStatus): Record<string, unknown> {
  const { curMode, gapState } = status;
  return {
    curStatus: curMode?.mode,
    subMode: curMode?.subMode,
    // An answer without lids doesn't mean that an open one was closed.
    ...(Array.isArray(gapState) && { gapState }),
    ...Object.fromEntries(sameNamed.map((name) => [name, status[name]])),
  };
}
