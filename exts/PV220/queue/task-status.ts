import { isValueOf } from '@/common/value-set';
import { MachineState } from '@/ext-framework/contract/machine-state';

/** The printer is through with the task. */
export const terminalTaskStatuses: readonly string[] = ['FINISH_PROCESS', 'CANCEL_PROCESS'];

const stages: Readonly<Record<string, MachineState>> = {
  DRYING: 'DRYING_PROCESS',
  CANCELED: 'CANCEL_PROCESS',
  CANCELLED: 'CANCEL_PROCESS',
  FINISHED: 'FINISH_PROCESS',
};

/** The stage behind the status in which the printer reports a task; nothing for one that the app doesn't know. */
export function mapDeviceTaskStatus(status: unknown, isTransferring: boolean): MachineState | undefined {
  const name = String(status ?? '')
    .trim()
    .toUpperCase();
  // It counts as printing as soon as it is the printer's turn, with or without something to print.
  if (name === 'PRINTING' && isTransferring) return 'TRANSFERRING';
  const stage = Object.hasOwn(stages, name) ? stages[name] : name;
  return isValueOf(MachineState, stage) ? stage : undefined;
}
