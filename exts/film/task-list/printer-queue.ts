import { hasPassed, withTimeout } from '@/common/timing';
import { unpausedStages } from '@/ext-framework/contract/job-stages';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { answerByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import { askWholeQueue } from '../../printer-core/ask-queue';
import { type HaltOutcome, LONGEST_PRINT_REST_MS, LOOK_LIMIT_MS } from '../../printer-core/left-off';
import { offerToEndWaiting } from '../../printer-core/left-waiting';
import type { Command } from '../../printer-core/print-job';
import type { CloudCopy, PrinterStatus } from '../api/answers';
import { isBakingOnly } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { FilmDeviceStatus } from '../tables/device-status';
import { toMachineState } from './device-status';
import { type FilmTaskRecord, isEnded } from './film-task';
import { isAtPrinter, isBegun, isOther, type PrinterTasks } from './reconcile';

/** A command waits no longer than this for the queue. */
const ANSWER_MS = 2000;
const PAUSED = 'PAUSED';

/**
 * The printer's queue now; undefined when the printer is slow. Asked without this phone's id: with it, the printer may leave
 * out the prints of other phones, which commands must not hit.
 */
export async function askQueue(ext: FilmPrinter, limitMs = ANSWER_MS): Promise<PrinterTasks | undefined> {
  const asking = answerByEveryRoad<PrinterTasks>(ext, 'getDeviceTasks');
  const answer = await withTimeout(asking, limitMs).catch(() => undefined);
  return answer?.noTaskData ? undefined : answer;
}

/** As `askQueue`, and asks again when the queue lacks the task. */
export const askQueueFor = (ext: FilmPrinter, taskId: string): Promise<PrinterTasks | undefined> =>
  askWholeQueue(
    () => askQueue(ext),
    (queue) => queue !== undefined && !queue.tasks.some(({ id }) => id === taskId),
  );

/** What has become of an order. If the printer hides its queue, this is judged by whether it prints at all. */
export async function findOutcome(
  ext: FilmPrinter,
  order: 'pausePrint' | 'cancelPrint' | 'cancelTask',
  taskId: string,
  { hasFailed = false } = {},
): Promise<HaltOutcome> {
  const isCancel = order !== 'pausePrint';
  const queue = await askQueue(ext, LOOK_LIMIT_MS);
  const task = queue?.tasks.find(({ id }) => id === taskId);
  if (task) {
    // After a cancel the print must have ended: a paused one is still there.
    if (isCancel ? isEnded(task) : !isUnpaused(task)) return 'obeyed';
    return hasFailed && isAtRest(ext, task) ? 'resting' : 'ignored';
  }
  if (queue) {
    if (order === 'cancelTask' || queue.tasks.some(isOther(isBegun, ext))) return 'obeyed';
    if (queue.historyTasks.some(({ id }) => id === taskId)) return 'obeyed';
    const isPrinting = await ext.taskController.hidesPrint(queue.tasks, [{ id: taskId }]);
    const { deviceInfo } = ext;
    // A paused print would still be in the queue.
    const isHidden = isCancel ? isPrinting && !isBakingOnly(deviceInfo) : deviceInfo.subMode !== 'workPause';
    return isHidden ? 'resting' : 'obeyed';
  }
  const known = isCancel ? await ext.taskController.getTaskDetail(taskId) : undefined;
  // The printer has reported the end by itself.
  if (known && isEnded(known)) return 'obeyed';
  // A waiting print doesn't show in the printer's mode.
  if (order === 'cancelTask') return 'untold';
  const { mode, subMode } = (await askMode(ext)) ?? {};
  if (!mode || (hasFailed && mode === FilmDeviceStatus.P_IDLE && mayRest(ext))) return 'untold';
  const isPrinting = mode === FilmDeviceStatus.P_WORK && (isCancel || subMode !== 'workPause');
  return isPrinting ? 'ignored' : 'obeyed';
}

/** Whether the printer may only rest between two steps. It may not have reported yet that it is idle. */
const mayRest = ({ deviceInfo, modeSince }: FilmPrinter) =>
  deviceInfo.curStatus !== FilmDeviceStatus.P_IDLE || !hasPassed(LONGEST_PRINT_REST_MS, modeSince);

/** The printer's mode. Through the cloud it answers few questions, but the cloud keeps what it has reported. */
async function askMode(ext: FilmPrinter): Promise<PrinterStatus['curMode']> {
  const ask = <T>(name: string) =>
    withTimeout(answerByEveryRoad<T | undefined>(ext, name), LOOK_LIMIT_MS).catch(() => undefined);
  const status = await ask<PrinterStatus>('runningStatus');
  if (status?.curMode || !ext.connector?.isCloudConnected) return status?.curMode;
  return (await ask<Partial<CloudCopy>>('getAllDeviceInfo'))?.statusInfo?.curMode;
}

/** Between two steps the printer may refuse to be stopped, and then go on. With an open lid it refuses for another reason. */
const isAtRest = (ext: FilmPrinter, task: FilmTaskRecord) =>
  isUnpaused(task) && ext.deviceInfo.curStatus === FilmDeviceStatus.P_IDLE && !ext.gapOpenCheck();

export const isUnpaused = ({ currentStatus = '' }: FilmTaskRecord) =>
  unpausedStages.includes(toMachineState(currentStatus));

export function refuseUntold(): never {
  raiseCommonError({ ...CommonError.OPERATION_FAIL, msg: 'the printer does not tell its queue' });
}

/** The printer works on another print. */
export function refuseBehind(ext: FilmPrinter, ahead?: FilmTaskRecord): never {
  offerToEndLeft(ext, ahead);
  raiseCommonError({ ...CommonError.BUSY, msg: ext.formatMsg('device.pv210.processing') });
}

/** Offers to end a print that another phone has left there, waiting or paused. */
export function offerToEndLeft(ext: FilmPrinter, ahead?: FilmTaskRecord): void {
  const isPaused = ahead?.currentStatus === PAUSED;
  // A user who gives up a waiting print has not agreed to lose one that has begun since.
  const due = isPaused ? PAUSED : 'WAIT_START';
  offerToEndWaiting(ext, ahead, {
    ...(isPaused && { question: 'device.common.others_print_paused' }),
    isLeft: ({ clientId, currentStatus }) => clientId !== ext.clientId && currentStatus === due,
    readTasks: async () => (await askQueue(ext, LOOK_LIMIT_MS))?.tasks ?? refuseUntold(),
    cancel: (taskId) => (isPaused ? endPaused(ext, taskId) : ext.taskController.cancelTask(taskId)),
  });
}

/** The print may have been paused to reach into the printer, whose head goes home after a cancel. So not with an open lid. */
async function endPaused(ext: FilmPrinter, taskId: string): Promise<void> {
  await ext.taskController.refreshRunningStatus();
  if (ext.gapOpenCheck()) throw new Error('a lid is open');
  await ext.processor.cancelPrint(taskId);
}

/**
 * The task for a command that names none: the one that the printer works on. Undefined when the printer has none. Fails when
 * that is another phone's, or when nobody can tell.
 */
export async function findMeantTask(
  ext: FilmPrinter,
  command?: Command,
  isForEnded = false,
): Promise<string | undefined> {
  const { taskController, clientId, deviceInfo } = ext;
  if (!ext.connected) raiseCommonError(CommonError.DISCONNECTED);
  if ((await taskController.updateTaskData()) || (await taskController.updateTaskData())) {
    const { deviceTasks } = taskController;
    const current = deviceTasks.find(isForEnded ? isBegun : isAtPrinter);
    if (current?.clientId === clientId) return current.id;
    if (deviceTasks.every(isEnded) || (isForEnded && !current)) return undefined;
    const isHeldUp = command === 'start' && deviceTasks.some((task) => task.clientId === clientId);
    return refuseBehind(ext, isHeldUp ? current : undefined);
  }
  const { processingTasks, historyTasks } = await taskController.getLocalTasks();
  const isThere = (task: FilmTaskRecord) =>
    task.isPVTask && task.snCode === deviceInfo.snCode && !isEnded(task);
  const open = [...processingTasks, ...historyTasks].filter(isThere);
  // The newest task comes first in the list, and waits behind the running one.
  return (open.find(isAtPrinter) ?? open[0])?.id ?? refuseUntold();
}

/** How long this phone's print has been running, in seconds; nothing without one. */
export async function readPrintingTime({ id, clientId, taskController }: FilmPrinter): Promise<unknown> {
  const { tasks, noTaskData } = await taskController.getDeviceTasks();
  if (noTaskData) throw new Error(`[${id}] correctionProcessingTime: 设备未返回任务列表`);
  return tasks.find((task) => task.clientId === clientId && isAtPrinter(task))?.processingTime;
}
