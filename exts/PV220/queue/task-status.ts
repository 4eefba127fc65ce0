import { isValueOf } from '@/common/value-set';
import { MachineState } from '@/ext-framework/contract/machine-state';

/** The printer has finished with the task. */
export const terminalTaskStatuses: readonly string[] = ['FINISH_PROCESS', 'CANCEL_PROCESS'];

const stages: Readonly<Record<string, MachineState>> = {
  DRYING: 'DRYING_PROCESS',
  CANCELED: 'CANCEL_PROCESS',
  CANCELLED: 'CANCEL_PROCESS',
  FINISHED: 'FINISH_PROCESS',
};

/** The stage for the status in which the printer reports a task. Undefined for a status that the app doesn't know. */
export function mapDeviceTaskStatus(status: unknown, isTransferring: boolean): MachineState | undefined {
  const name = String(status ?? '')
    .trim()
    .toUpperCase();
  // The printer reports a task as printing as soon as its turn comes, even if it has nothing to print yet.
  if (name === 'PRINTING' && isTransferring) return 'TRANSFERRING';
  const stage = Object.hasOwn(stages, name) ? stages[name] : name;
  return isValueOf(MachineState, stage) ? stage : undefined;
}
