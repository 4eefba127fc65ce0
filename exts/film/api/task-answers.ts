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
  /** The queue. */
  tasks: DeviceTask[];
  historyTasks: DeviceTask[];
  /** The printer has answered without its queue, which says nothing of it. */
  noTaskData?: boolean;
}

const toEnded = (task: ReportedTask) => toEndedTask(task, FilmTaskStatus);

/** The first one in the queue only waits for its start. One that the printer makes itself prints from the beginning. */
function currentStatusOf({ type, status, index }: ReportedTask, known?: string): string | undefined {
  if (type === 'RIP_PROCESSING' && status === 'TRANSFERRING') return 'PRINTING';
  return known === 'WAIT_PRINT' && index === 0 ? 'WAIT_START' : known;
}

export function readTaskList(answer: TaskListAnswer = {}): DeviceTaskList {
  const { printTasks, historyTasks, waitTotalCount: total } = answer;
  if (!printTasks) return { ...answer, tasks: [], historyTasks: [], noTaskData: true };
  // Without its history, a job that has ended would pass for one that was lost.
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
  // An old print that can't be read keeps nobody from the queue.
  return { ...answer, tasks, historyTasks: historyTasks.filter((task) => isRecord(task)).map(toEnded) };
}

/** Older firmware always tells its queue. */
export function readWholeTaskList(answer: TaskListAnswer): DeviceTaskList {
  if (!answer.printTasks) throw new Error('the printer tells no queue');
  return readTaskList(answer);
}

export const readHistory = (answer: { tasks: ReportedTask[] }) => ({
  ...answer,
  tasks: answer.tasks.map(toEnded),
});
