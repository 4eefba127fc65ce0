import type { DeviceTask } from '../../printer-core/device-tasks';
import { isPrinting } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { FilmDeviceStatus } from '../tables/device-status';
import { type FilmTaskRecord, isEnded, type LocalTaskListSnapshot, type TaskPatch } from './film-task';
import { diffTaskLists } from './task-diff';

/** What a film printer tells of its tasks. */
export interface PrinterTasks {
  /** Its queue, with the tasks of all phones. */
  tasks: DeviceTask[];
  historyTasks: DeviceTask[];
  /** The printer has told nothing of its tasks. */
  noTaskData?: boolean;
  /** The queue as it came. */
  printTasks?: DeviceTask[];
}

export interface TaskNews {
  queue: FilmTaskRecord[];
  history: FilmTaskRecord[];
  /** Tasks that the printer has lost or forgotten. */
  vanished: { id: string }[];
  /** The oldest first. */
  ended: FilmTaskRecord[];
  /** For the task list; the ended ones are among them. */
  changes: FilmTaskRecord[];
  /** The task that the printer is at, when it is one of this phone. */
  head?: FilmTaskRecord;
  queueText: string;
}

/** The printer works on the task, or has it ready to start. A task that has ended may stay in the queue for a while. */
export const isAtPrinter = (task: TaskPatch) => task.currentStatus !== 'WAIT_PRINT' && !isEnded(task);

export const isBegun = (task: TaskPatch) => isAtPrinter(task) && task.currentStatus !== 'WAIT_START';

/** For a queue that lacks a print of this phone: an entry without an id may be that print. */
export const isOther =
  (is: typeof isBegun, { clientId }: Pick<FilmPrinter, 'clientId'>) =>
  (task: TaskPatch) =>
    Boolean(task.id || (task.clientId && task.clientId !== clientId)) && is(task);

/** Whether the task belongs to this printer, by the phone's record of it. */
export const isOfPrinter = ({ isPVTask, snCode }: FilmTaskRecord, deviceInfo: FilmPrinter['deviceInfo']) =>
  isPVTask === true && snCode === deviceInfo.snCode;

/**
 * When the app doesn't know the status of a task, the printer's mode tells whether it is being printed. If it counted as
 * idle, nobody could cancel it after a new start of the app.
 */
function withStatus(
  task: FilmTaskRecord,
  queue: readonly FilmTaskRecord[],
  deviceInfo: FilmPrinter['deviceInfo'],
): FilmTaskRecord {
  const isAnotherPrinted = queue.some((other) => other.currentStatus && isBegun(other));
  if (task.currentStatus || isAnotherPrinted || deviceInfo.curStatus !== FilmDeviceStatus.P_WORK) return task;
  return { ...task, currentStatus: isPrinting(deviceInfo) ? 'PRINTING' : 'PAUSED' };
}

/** Compares what the printer tells with what the phone remembers of it. */
export function compareTasks(
  local: LocalTaskListSnapshot,
  printer: PrinterTasks,
  { clientId, deviceInfo }: Pick<FilmPrinter, 'clientId' | 'deviceInfo'>,
): TaskNews {
  const { connectedRoaster } = deviceInfo;
  const isOwn = (task: FilmTaskRecord) => isOfPrinter(task, deviceInfo);
  const running = local.processingTasks.filter(isOwn);
  const remembered = local.historyTasks.filter(isOwn);
  const runningById = new Map(running.map((task) => [task.id, task]));
  const known = new Map([...remembered, ...running].map((task) => [task.id, task]));
  const laid = (task: DeviceTask): FilmTaskRecord => ({ ...known.get(task.id), ...task });

  const queue = printer.tasks.map((task) => ({ ...laid(task), connectedRoaster }));
  // A task in the history has ended, whatever status the printer gives it. Otherwise it would be shown as going on.
  const history = printer.historyTasks
    .filter((task) => task.clientId === clientId)
    .map((task): FilmTaskRecord => {
      const { currentStatus: before } = known.get(task.id) ?? {};
      const end = before === 'FINISH_PROCESS' ? before : 'CANCEL_PROCESS';
      return { ...laid(task), currentStatus: task.currentStatus ?? end };
    });
  // Tasks that have ended while the app was closed. Without their end they would pass for the print that the printer works
  // on.
  const open = remembered.filter((task) => !isEnded(task));
  const openIds = new Set(open.map(({ id }) => id));
  const { sourceChangeTasks, removeTasks } = diffTaskLists([...running, ...open], queue);
  const endedIds = new Set(history.map(({ id }) => id));
  const rememberedIds = new Set(remembered.map(({ id }) => id));
  const ended = history
    .filter(({ id, currentStatus }) => {
      const before = runningById.get(id);
      return before && before.currentStatus !== currentStatus;
    })
    .sort((one, other) => Number(one.updateAt) - Number(other.updateAt));
  const head = queue.find(isAtPrinter);
  return {
    queue,
    history,
    vanished: removeTasks.filter(({ id }) => !endedIds.has(id)),
    ended,
    changes: [
      ...ended,
      ...sourceChangeTasks.filter(({ id }) => !rememberedIds.has(id)),
      ...history.filter((task) => openIds.has(task.id) && isEnded(task)),
      ...diffTaskLists(remembered, history, ['heatProgress']).sourceChangeTasks,
    ],
    head: head && runningById.has(head.id) ? withStatus(head, queue, deviceInfo) : undefined,
    queueText: describeQueue(queue, clientId, { local: running.length, history: history.length }),
  };
}

function describeQueue(
  queue: readonly FilmTaskRecord[],
  ownId: string,
  counts: { local: number; history: number },
): string {
  const entries = queue.map(({ id, clientId, currentStatus, index, waitIndex, total }) => {
    const place = `[idx=${index ?? '-'} wait=${waitIndex ?? '-'} total=${total ?? '-'}]`;
    return `${place}${id.slice(-6)}:${currentStatus}·${clientId === ownId ? 'local' : 'remote'}`;
  });
  return `device=${queue.length} local=${counts.local} history=${counts.history} ${entries.join(', ')}`;
}
