import type { MachineState } from '@/ext-framework/contract/machine-state';
import type { FilmInfo } from '../film-info';

/** The state of the machine while its task has this one; other states are the machine's own. */
const machineStates: Readonly<Record<string, MachineState>> = {
  PRINTING: 'START_PROCESS',
  // Behind a pause.
  CONTINUE: 'START_PROCESS',
  WAIT_START: 'WAIT_START',
  TRANSFERRING: 'WAIT_START',
  WAIT_PRINT: 'WAIT_START',
  PAUSED: 'PAUSE_PROCESS',
};

export const toMachineState = (taskStatus: string): MachineState =>
  machineStates[taskStatus] ?? (taskStatus as MachineState);

/** What the printer tells beside its queue. */
export interface RunningStatus {
  curMode?: { mode?: string; subMode?: string };
  [field: string]: unknown;
}

/** Through the cloud nobody asks for these. */
const inLanOnly = [
  'deviceBusy',
  'wasteTankState',
  'filmStatus',
  'filmBufferSta',
  'filmPosStatus',
  'heaterAwMaterialState',
] as const;
const sameNamed = [...inLanOnly, 'deviceBusyState'] as const;

/** Once the LAN is lost: a lid that was closed meanwhile would still count as open, or the other way round. */
export const forgottenWithLan: FilmInfo = Object.fromEntries(
  [...inLanOnly, 'gapState'].map((name) => [name, undefined]),
);

export function runningFields(status: RunningStatus): Record<string, unknown> {
  const { curMode, gapState } = status;
  return {
    curStatus: curMode?.mode,
    subMode: curMode?.subMode,
    // A lid that was last seen open is not closed by an answer without it.
    ...(Array.isArray(gapState) && { gapState }),
    ...Object.fromEntries(sameNamed.map((name) => [name, status[name]])),
  };
}
