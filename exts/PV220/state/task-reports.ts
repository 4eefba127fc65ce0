/*
 * Turns the printer's pushes about tasks into the stage that the app shows and into progress for
 * the queue. Progress reports and task events both end in `ext.shownPrint.taskReported`, which
 * decides whether a stage is shown, so neither sets it directly. A progress report first has its
 * status mapped and its end corrected, and afterwards its fields go to the queue. Requests for
 * print data lead to no upload: they are logged, and the first kind also sets two reactive fields
 * once its task is in the queue.
 */
import { isRecord, type PlainRecord } from '@/common/records';
import { sleep } from '@/common/timing';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { ProcessEventAction } from '../model/device-states';
import { logPushHandler, traceStatus } from '../push/trace';
import { mapDeviceTaskStatus, terminalTaskStatuses } from '../queue/task-status';
import type { UvTask } from '../queue/uv-task';
import type { PushData, UvPrinter } from '../uv-printer';
import { correctEnd, detectPassCompletion } from './pass-completion';
import type { ReportingPrinter } from './reporting-printer';
import type { ReportOutcome } from './shown-print';

const TAG = '[下位机RIP]';

/**
 * The list by which `parseTaskPush` filters. A field added to `TaskPush` alone would compile, but
 * never be filled.
 */
const fieldTypes = {
  id: 'string',
  status: 'string',
  delWhilePrint: 'boolean',
  requestFrameIndex: 'number',
  frameIndex: 'number',
  printNum: 'number',
  currentPrintPass: 'number',
  totalPrintPass: 'number',
  processingTime: 'number',
} as const;

interface TaskPush {
  id?: string;
  status?: string;
  delWhilePrint?: boolean;
  requestFrameIndex?: number;
  frameIndex?: number;
  printNum?: number;
  currentPrintPass?: number;
  totalPrintPass?: number;
  /** Seconds. */
  processingTime?: number;
}

/** A field of another type counts as absent. */
export function parseTaskPush(data: PushData): TaskPush {
  // `content` counts only when `info` is null or undefined. An `info` of another kind, such as
  // text, gives an empty result.
  const told = data.info ?? data.content;
  if (!isRecord(told)) return {};
  // A rejected field leaves no key at all: `{ id: 'a', printNum: '2' }` becomes `{ id: 'a' }`.
  const fields = Object.entries(fieldTypes).filter(([name, type]) => typeof told[name] === type);
  return Object.fromEntries(fields.map(([name]) => [name, told[name]]));
}

const stepLog =
  (ext: UvPrinter, handler: string) =>
  (step: string, ...details: unknown[]) =>
    ext.logInfo(TAG, `phase:${handler}`, `step:${step}`, ...details);

// The progress of a task.

const HANDLER = 'taskDataUpdateHandler';

/**
 * Head temperature is told of every push, even one without an id, which goes no further. The
 * status is handled synchronously, so the stage is settled before the queue update is awaited. A
 * push without a status still brings its progress to the queue.
 */
export async function taskDataUpdateHandler(ext: ReportingPrinter, data: PushData): Promise<void> {
  logPushHandler(ext, HANDLER, data);
  ext.services.headTemp.onTaskUpdated();
  const log = stepLog(ext, HANDLER);
  const task = parseTaskPush(data);
  log('parsedInfo', task);
  log('parsedInfoText', JSON.stringify(task));
  const { id, status } = task;
  if (!id) return;
  if (status) takeTaskStatus(ext, { ...task, id, status });
  await ext.taskQueue.updateProcessingTaskData(task);
}

/**
 * Maps the status to a stage, lets `correctEnd` replace it, ends a running transfer if the print
 * is over, and only then reports the stage.
 */
function takeTaskStatus(ext: ReportingPrinter, task: TaskPush & { id: string; status: string }): void {
  const log = stepLog(ext, HANDLER);
  const trace = (step: string, fields: PlainRecord) => traceStatus(ext, HANDLER, step, fields);
  const { taskQueue } = ext;
  const { id: taskId, status: taskStatus } = task;
  // Read once at the start, because the mapping depends on it and the flag is cleared further
  // down.
  const isRipSourceTransferring = taskQueue.isRipSourceTransferring(taskId);
  const stage = mapDeviceTaskStatus(taskStatus, isRipSourceTransferring);
  const currentStatus = correctEnd(ext, task, stage);
  // The correction is already made. `detectPassCompletion` is asked here only for the reason and
  // details to log.
  if (currentStatus !== stage) {
    const { reason, detail } = detectPassCompletion(ext, task);
    const details = { taskId, incoming: taskStatus, reason, ...detail };
    trace('correctCanceledToFinish', details);
    log('correctCanceledToFinish', details);
  }
  trace('mappedTaskStatus', { taskId, taskStatus, currentStatus, isRipSourceTransferring });
  const text = `taskStatus=${taskStatus}, currentStatus=${currentStatus ?? ''}, isRipSourceTransferring=${isRipSourceTransferring}`;
  log('mappedCurrentStatusText', text);
  if (!currentStatus) {
    ext.logWarn(TAG, `phase:${HANDLER}`, 'step:unknownTaskStatus', taskStatus);
    return;
  }
  // This comes before `taskReported`, so a transfer also ends for a task whose report then counts
  // as queued or stale. The cancellation isn't awaited, and the flag is cleared whether or not an
  // upload was running.
  if (currentStatus === 'IDLE' || terminalTaskStatuses.includes(currentStatus)) {
    const options = { notifyDevice: false, reason: `taskStatus:${taskStatus}` };
    if (isRipSourceTransferring) void taskQueue.cancelUploadRipSource(taskId, options);
    taskQueue.markRipSourceTransferring(taskId, false);
  }
  // Must be read before `taskReported`, which may change the current status. Otherwise the trace
  // would name the new stage as the previous one.
  const { currentStatus: previous } = ext.deviceInfo;
  const outcome = ext.shownPrint.taskReported(taskId, currentStatus);
  const [step, skipped] = outcomeSteps[outcome];
  trace(step, { taskId, previous, incoming: taskStatus, currentStatus });
  if (skipped) log(skipped, { taskId, previous, incoming: taskStatus, currentStatus });
}

/** The names of the outcomes in the log: for the trace, and for reports that are not shown. */
const outcomeSteps: Readonly<Record<ReportOutcome, readonly [trace: string, skipped?: string]>> = {
  queued: ['skipNonProcessingTask', 'skipNonProcessingTaskStatus'],
  printing: ['skipPrintingStatus', 'skipPrintingCurrentStatus'],
  stale: ['skipStaleStatus', 'skipStaleStatus'],
  shown: ['applyCurrentStatus'],
};

// Events of a task.

const { START, RESUME, PAUSE, DRYING, FINISH, CANCEL } = ProcessEventAction;

const statusOfAction: Readonly<Partial<Record<string, MachineState>>> = {
  [START]: 'START_PROCESS',
  [RESUME]: 'START_PROCESS',
  [PAUSE]: 'PAUSE_PROCESS',
  [DRYING]: 'DRYING_PROCESS',
  [FINISH]: 'FINISH_PROCESS',
  [CANCEL]: 'CANCEL_PROCESS',
};

/**
 * Takes the first of `info` and `content` that is a record, or else the push itself. An id that
 * isn't text becomes empty, which `taskReported` takes as the print in progress and doesn't check
 * against the queue. A cancel that comes back as queued or stale brings up no warning.
 */
export function processHandler(ext: UvPrinter, data: PushData): void {
  logPushHandler(ext, 'processHandler', data);
  const { action, taskId = '' } = [data.info, data.content].find(isRecord) ?? data;
  const id = typeof taskId === 'string' ? taskId : '';
  const status = typeof action === 'string' ? statusOfAction[action] : undefined;
  if (!status || ext.shownPrint.taskReported(id, status) !== 'shown') return;
  if (action === CANCEL) ext.message.warning('device.pv220.cancel_printing');
}

/**
 * The push serves only as a signal: its data is logged, but not handed to the queue.
 */
export async function taskListUpdateHandler(ext: UvPrinter, data: PushData): Promise<void> {
  logPushHandler(ext, 'taskListUpdateHandler', data);
  await ext.taskQueue.updateTaskData();
}

// The printer's requests for print data. It makes these itself, so nothing has to be sent.

const RETRY_MS = 3000;

/** A task that is still being created doesn't count yet. */
async function waitForQueuedTask(ext: UvPrinter, id: string, tries: number): Promise<UvTask | undefined> {
  // Each failed try is followed by the pause, the last one too. With 3 tries, giving up takes at
  // least 9 seconds.
  for (let attempt = 1; attempt <= tries; attempt++) {
    const task = await ext.taskQueue.getTaskDetail(id);
    const isPrepare = ext.taskQueue.prepareTask.has(id);
    if (task && !isPrepare) return task;
    const details = { attempt, id, hasTask: task !== undefined, isPrepare };
    stepLog(ext, 'requestPdFileHandler')('waitForTask.retry', details);
    await sleep(RETRY_MS);
  }
  return undefined;
}

/**
 * Stays pending while it waits for the task, and changes no reactive data if the push has no id or
 * the task doesn't turn up.
 */
export async function requestPdFileHandler(ext: UvPrinter, data: PushData): Promise<void> {
  const NAME = 'requestPdFileHandler';
  logPushHandler(ext, NAME, data);
  const log = stepLog(ext, NAME);
  const warn = (step: string) => ext.logWarn(TAG, `phase:${NAME}`, `step:${step}`);
  log('received', '下位机 RIP 方案下仅记录日志 + 同步反应式状态，不再触发上传');
  const { id, delWhilePrint = false } = parseTaskPush(data);
  if (!id) return warn('noTaskId');
  const task = await waitForQueuedTask(ext, id, 3);
  if (!task) return warn('waitForTask.giveUp');
  // The number of prints comes from the queue's task, not from the push. With `delWhilePrint` set,
  // 3 prints give true for the first field and 1 print gives false. Without it, the first field is
  // false for any number.
  ext.updateReactiveData([
    ['processing.transferExceedLimit', task.printNum !== 1 && delWhilePrint],
    ['processing.delWhilePrint', delWhilePrint],
  ]);
  log('reactiveDataUpdated', id);
}

/**
 * The raw data is logged beside the parsed fields, so that a field dropped for its type can still
 * be seen.
 */
export function requestPdFileAgainHandler(ext: UvPrinter, data: PushData): void {
  const NAME = 'requestPdFileAgainHandler';
  logPushHandler(ext, NAME, data);
  const { id, requestFrameIndex, delWhilePrint } = parseTaskPush(data);
  const details = { id, requestFrameIndex, delWhilePrint, data };
  stepLog(ext, NAME)('received', '下位机 RIP 方案下该 socket 无需处理，仅记录日志', details);
}
