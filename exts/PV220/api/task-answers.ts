import { isRecord } from '@/common/records';
import { type ReportedTask, toEndedTask } from '../../printer-core/device-tasks';
import { deviceTaskStatusMap } from '../model/device-states';

/** A task as the printer lists it. */
export interface UvReportedTask extends ReportedTask {
  updatedAt?: unknown;
  frameIndex?: number;
  printNum?: number;
  currentPrintPass?: number;
  totalPrintPass?: number;
}

/** The same task, with its status and times as the app uses them. The task that is being printed has the index -1. */
export interface UvDeviceTask extends UvReportedTask {
  /** Absent for a status that the app doesn't know. */
  currentStatus?: string;
  /** Milliseconds. */
  timeUse: number;
  finishTime: unknown;
  /** How many tasks wait. */
  total?: number;
}

export interface TaskListAnswer {
  print_tasks?: UvReportedTask[] | null;
  history_tasks?: UvReportedTask[] | null;
  totalPrintTaskCount?: number;
}

export interface UvTaskList extends TaskListAnswer {
  deviceProTasks: UvDeviceTask[];
  /** The last two; the answer's own list has all. */
  deviceHisTasks: UvDeviceTask[];
}

const SHOWN_HISTORY = 2;

const statusMap = deviceTaskStatusMap as Readonly<Record<string, string>>;

export const toTask = (task: UvReportedTask): UvDeviceTask => ({
  ...toEndedTask(task, statusMap),
  finishTime: task.updatedAt,
});

const isEmpty = (list: unknown) => (isRecord(list) ? !Object.keys(list).length : (list ?? null) === null);

/** An empty queue may come as null or as an empty record. Any other answer that is no list doesn't tell the queue. */
function readQueue({ print_tasks: tasks, totalPrintTaskCount }: TaskListAnswer): UvReportedTask[] {
  if (Array.isArray(tasks) && tasks.every(isRecord)) return tasks;
  if (isEmpty(tasks) && !(Number(totalPrintTaskCount) > 0)) return [];
  throw new Error('the printer does not tell its queue');
}

/** An answer without lists doesn't mean that the printer has lost its tasks. */
export const tellsTasks = ({ print_tasks: tasks, history_tasks: ended }: TaskListAnswer) =>
  Boolean(tasks || ended);

/** Skips old prints that can't be read, as they must not make the whole answer fail. */
export const readHistory = ({ history_tasks: tasks }: TaskListAnswer): UvReportedTask[] =>
  Array.isArray(tasks) ? tasks.filter(isRecord) : [];

export function readTaskList(answer: TaskListAnswer): UvTaskList {
  const { totalPrintTaskCount = 0 } = answer;
  const print_tasks = readQueue(answer);
  const history_tasks = readHistory(answer);
  const isPrinting = print_tasks.some(({ index }) => index === 0);

  function statusOf({ type, status, index }: UvReportedTask): string | undefined {
    if (type === 'RIP_PROCESSING' && status === 'TRANSFERRING') return 'START_PROCESS';
    return index === 1 && !isPrinting ? 'WAIT_START' : undefined;
  }

  return {
    ...answer,
    deviceProTasks: print_tasks.map((task) => {
      const known = toTask(task);
      return {
        ...known,
        currentStatus: statusOf(task) ?? known.currentStatus,
        index: (task.index ?? 0) - 1,
        frameIndex: Math.max(task.frameIndex ?? 1, 1),
        total: isPrinting ? totalPrintTaskCount - 1 : totalPrintTaskCount,
      };
    }),
    deviceHisTasks: history_tasks.slice(0, SHOWN_HISTORY).map(toTask),
  };
}
