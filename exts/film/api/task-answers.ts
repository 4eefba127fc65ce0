import { isRecord } from '@/common/records';
import { type DeviceTask, type ReportedTask, toEndedTask } from '../../printer-core/device-tasks';

/** The states of a job, by the printer's words for them. */
export const FilmTaskStatus: Readonly<Record<string, string>> = {
  WAIT_PRINT: 'WAIT_PRINT',
  TRANSFERRING: 'TRANSFERRING',
  PRINTING: 'PRINTING',
  PAUSED: 'PAUSED',
  CANCELED: 'CANCEL_PROCESS',
  FINISHED: 'FINISH_PROCESS',
  WAIT_START: 'WAIT_START',
  CUTTING: 'CUTTING',
  CONTINUE: 'CONTINUE',
};

interface TaskListAnswer {
  printTasks?: ReportedTask[];
  historyTasks?: ReportedTask[];
  waitTotalCount?: number;
}

export interface DeviceTaskList extends TaskListAnswer {
  /** The printer's queue. */
  tasks: DeviceTask[];
  historyTasks: DeviceTask[];
  /** The printer has answered without its queue, so the answer says nothing about it. */
  noTaskData?: boolean;
}

const toEnded = (task: ReportedTask) => toEndedTask(task, FilmTaskStatus);

/**
 * The first task of the queue only waits for its start. A task whose print data the printer makes itself counts as printing
 * from the beginning.
 */
function currentStatusOf({ type, status, index }: ReportedTask, known?: string): string | undefined {
  if (type === 'RIP_PROCESSING' && status === 'TRANSFERRING') return 'PRINTING';
  return known === 'WAIT_PRINT' && index === 0 ? 'WAIT_START' : known;
}

export function readTaskList(answer: TaskListAnswer = {}): DeviceTaskList {
  const { printTasks, historyTasks, waitTotalCount: total } = answer;
  if (!printTasks) return { ...answer, tasks: [], historyTasks: [], noTaskData: true };
  // Without the history, a finished job would look like a lost one.
  if (!historyTasks) throw new Error('the printer tells no history');
  const tasks = printTasks.map((task): DeviceTask => {
    const known = toEnded(task);
    return {
      ...known,
      currentStatus: currentStatusOf(task, known.currentStatus),
      index: task.waitIndex ?? task.index,
      heatProgress: Math.floor(task.heatProgress ?? 0),
      total,
    };
  });
  // Old prints that can't be read are left out, so that the queue is still shown.
  return { ...answer, tasks, historyTasks: historyTasks.filter((task) => isRecord(task)).map(toEnded) };
}

/** Older firmware always sends its queue. */
export function readWholeTaskList(answer: TaskListAnswer): DeviceTaskList {
  if (!answer.printTasks) throw new Error('the printer tells no queue');
  return readTaskList(answer);
}

export const readHistory = (answer: { tasks: ReportedTask[] }) => ({
  ...answer,
  tasks: answer.tasks.map(toEnded),
});
