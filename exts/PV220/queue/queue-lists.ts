import { failureRecord } from '@/common/failure-text';
import type { Logger } from '@/common/log';
import { isRecord } from '@/common/records';
import { hasPassed, singleFlightByKey, sleep, withTimeout } from '@/common/timing';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import { askWholeQueue } from '../../printer-core/ask-queue';
import { GivenUpPrints, REMEMBERED_MS } from '../../printer-core/given-up-prints';
import { LONGEST_PRINT_REST_MS } from '../../printer-core/left-off';
import { filesOf } from '../../printer-core/phone';
import { StoredRecords } from '../../printer-core/stored-records';
import { readHistory, tellsTasks, toTask, type UvReportedTask, type UvTaskList } from '../api/task-answers';
import { PRINTLESS_MODES, WORKING_STATUSES } from '../model/device-states';
import { askState } from '../state/ask-state';
import { correctEnd } from '../state/pass-completion';
import { cancelTask, isKept, isUnderWay } from './halt-print';
import { LostOrders } from './lost-orders';
import type { PrintingPrinter } from './printing-parts';
import { isTaskId, taskFolder } from './task-folders';
import { mapDeviceTaskStatus, terminalTaskStatuses } from './task-status';
import { PROCESSING_INDEX, type UvTask, type UvTaskUpdate } from './uv-task';

const RETRY_MS = 5000;
/** A print that is missing in the queue for less than this may only be between two steps. */
const GAP_MS = 5000;
/** A cancel waits no longer than this for an answer about the phone's files. */
const FILES_LIMIT_MS = 1000;

const idsOf = (tasks: readonly { id?: unknown }[]) => new Set(tasks.map(({ id }) => id));

interface OwedTask {
  id: string;
  /** What the printer still has to get for the task: its source, or its cancel, after which it can't be printed any more. */
  owes: 'source' | 'cancel';
  /** When the print was ordered, or cancelled while it waited. Milliseconds since 1970. */
  since?: number;
}

/** The printer's queue as the phone knows it. */
export abstract class QueueLists {
  deviceProTasks: UvTask[] = [];
  deviceHisTasks: UvTask[] = [];
  /** Running prints that the printer's last answer lacks. */
  private leftOut: UvTask[] = [];
  private history: UvReportedTask[] = [];
  /** Tasks that were created and are not listed yet. */
  readonly prepareTask = new Set<string>();
  readonly givenUp: GivenUpPrints;
  /**
   * Prints of this phone that count as ended, and since when, because the printer no longer lists them. They may only be
   * between two steps.
   */
  protected readonly endedUnseen = new Map<string, number>();
  /** What the printer waits for from this app, before it takes another print. */
  protected readonly owed: StoredRecords<OwedTask>;
  protected readonly lostOrders: LostOrders;
  /** The tasks of this printer whose source lies on the phone, where all UV printers share the folder for it. */
  readonly sources: StoredRecords<{ id: string }>;
  private retry?: ReturnType<typeof setTimeout>;
  protected readonly logger: Logger;
  private reading: Promise<void> = Promise.resolve();
  private nextReading?: Promise<void>;

  constructor(protected readonly ext: PrintingPrinter) {
    this.logger = ext.createLogger('[下位机RIP]');
    this.givenUp = new GivenUpPrints(ext);
    this.owed = new StoredRecords(ext, 'printsOwed');
    this.lostOrders = new LostOrders(ext);
    this.sources = new StoredRecords(ext, 'printSources');
  }

  dispose(): void {
    clearTimeout(this.retry);
  }

  abstract isRipSourceTransferring(taskId: string): boolean;
  protected abstract resendInterrupted(): Promise<void>;
  /** Called when a task is no longer in the printer's queue. */
  protected abstract onTaskEnded(taskId: string, stage?: MachineState): void;

  getProcessingTask(): UvTask | undefined {
    return this.deviceProTasks.find(({ index }) => index === PROCESSING_INDEX);
  }

  /** The print that has begun, even while the printer reports that it is idle. */
  get begunTask(): UvTask | undefined {
    if (hasPassed(LONGEST_PRINT_REST_MS, this.ext.modeWatch.changedAt)) return undefined;
    const isLeftOut = (task: UvTask) => task.id === this.ext.endedTaskId || this.leftOut.includes(task);
    return this.deviceProTasks.find((task) => isUnderWay(task) && !isLeftOut(task));
  }

  /**
   * Also finds ended tasks. A power loss ends the waiting ones, too, which then come before the interrupted one in the
   * history.
   */
  findKnownTask(taskId: string | undefined): UvTask | undefined {
    const isMeant = ({ id }: { id: string }) => id === taskId;
    const ended = this.history.find(isMeant);
    return this.deviceProTasks.find(isMeant) ?? (ended && toTask(ended));
  }

  async getTaskDetail(taskId: string): Promise<UvTask | undefined> {
    await this.updateTaskData();
    return this.deviceProTasks.find(({ id }) => id === taskId);
  }

  /** The print that the printer reports; undefined while it doesn't print. */
  get reportedTask(): UvTask | undefined {
    const { currentStatus, taskId: id } = this.ext.deviceInfo;
    if (!id || !WORKING_STATUSES.includes(currentStatus)) return undefined;
    const task = { id, currentStatus, index: PROCESSING_INDEX };
    return { ...task, status: 'PRINTING', timeUse: 0, finishTime: undefined };
  }

  /**
   * The task that the printer works on. It reports the next one before its queue is read again, even while it still cares
   * for its heads.
   */
  get currentTask(): UvTask | undefined {
    const { taskId } = this.ext.deviceInfo;
    return (
      this.reportedTask ?? this.deviceProTasks.find(({ id }) => id === taskId) ?? this.getProcessingTask()
    );
  }

  /** For commands. If the queue can't be read, the printer's own report counts. Without that, the call fails. */
  async findTask(taskId: string, limitMs?: number): Promise<UvTask | undefined> {
    const findReported = () => (this.reportedTask?.id === taskId ? this.reportedTask : undefined);
    const before = findReported();
    const failure = await withTimeout(this.readTasks(), before && limitMs).then(
      () => undefined,
      (error) => ({ error }),
    );
    const listed = failure ? undefined : this.deviceProTasks.find(({ id }) => id === taskId);
    const found = listed ?? findReported();
    if (found || !failure) return found;
    // A late report of the transfer may hide that the task is already printing. If it counted as waiting, a pause would hold
    // the next print.
    const { currentStatus, taskId: shown } = this.ext.deviceInfo;
    if (before && shown === taskId && currentStatus === 'TRANSFERRING') return before;
    throw failure.error;
  }

  /** A task that comes before this one in the queue, whoever has ordered it. */
  findTaskAhead(taskId: string): UvTask | undefined {
    const task = this.deviceProTasks.find(({ id }) => id === taskId);
    return this.deviceProTasks.find(({ id, index = 0 }) => id !== taskId && index < (task?.index ?? 0));
  }

  /** Only the task that the printer works on, or comes to next, is shown. */
  shouldExposeTaskStatus(taskId: string): boolean {
    return Boolean(taskId) && !this.findTaskAhead(taskId);
  }

  /** Never fails. Without an answer the queue is read again later: a task that has ended would make the printer look busy. */
  async updateTaskData(): Promise<void> {
    await this.readTasks().catch(() => {
      if (!this.ext.isDeviceDisconnected()) this.readAgain();
    });
  }

  /** Fails without an answer: only a queue that was read can tell that there is no task. */
  async readTasks(): Promise<void> {
    try {
      await this.readInTurn();
      await this.takeUpAgain();
    } finally {
      await this.alignProcessingStageFromDeviceTask();
    }
  }

  /**
   * Whether the print counts as ended though no end was reported. Only for a while: a restarted printer may give its id to
   * another phone's task.
   */
  isEndUnseen(taskId: string): boolean {
    const since = this.endedUnseen.get(taskId);
    return since !== undefined && !hasPassed(REMEMBERED_MS, since);
  }

  /** Takes up prints that only seemed to have ended, also those that wait for the running one. */
  private async takeUpAgain(): Promise<void> {
    for (const { id } of this.deviceProTasks.filter(isKept)) {
      if (this.isEndUnseen(id)) await this.ext.processManager.noteAgain(id);
      this.endedUnseen.delete(id);
    }
  }

  /**
   * Reads the queue one time after the other, so that an older answer never replaces a newer one. Callers share a reading
   * that still waits for its turn.
   */
  private readInTurn(): Promise<void> {
    this.nextReading ??= this.reading.then(() => {
      this.nextReading = undefined;
      const reading = this.readLists();
      this.reading = reading.catch((error) =>
        this.logger.error('updateTaskData error', failureRecord(error)),
      );
      return reading;
    });
    return this.nextReading;
  }

  private async readLists(): Promise<void> {
    const { ext } = this;
    const ask = async () => {
      const answer = await ext.apis!.getDeviceTasks<UvTaskList | undefined>();
      return isRecord(answer) && tellsTasks(answer) ? answer : undefined;
    };
    const answer = await askWholeQueue(ask, (queue) => queue !== undefined && this.lacksTask(queue));
    if (!answer) return;
    const before = this.deviceProTasks;
    this.leftOut = this.findLeftOut(answer);
    this.deviceProTasks = [...this.leftOut, ...(answer.deviceProTasks ?? [])];
    this.deviceHisTasks = answer.deviceHisTasks ?? [];
    this.history = readHistory(answer);

    const listed = idsOf(this.deviceProTasks);
    // The tasks of other phones are left to them.
    for (const { id } of before) {
      if (listed.has(id) || !ext.processManager.isOwnTask(id)) continue;
      if (!this.settleEnded(id)) void this.checkMissing(id);
    }
    for (const { id } of this.lostOrders.takeTasks(this.deviceProTasks)) void this.giveUp(id);
    // If a print was cancelled between two steps, the printer may have known neither the print nor its cancel. So it is told
    // again.
    for (const task of answer.deviceProTasks ?? []) {
      if (isKept(task) && this.givenUp.has(task.id)) void this.giveUp(task.id);
    }
    if (!this.lostOrders.isEmpty) this.readAgain();
    this.settleOwed(listed);
    // Without the history: after years it has thousands of prints, which each message about the printer would carry.
    const { history_tasks: _history, ...told } = answer;
    ext.updateDeviceInfo(told);
    ext.shownPrint.taskRead(this.getProcessingTask());
  }

  /** Answers false while no end of the task is known. The printer may report an end long before its history has it. */
  private settleEnded(id: string): boolean {
    const { ext } = this;
    const end = this.history.find((task) => task.id === id);
    if (!end && id !== ext.endedTaskId) return false;
    this.onTaskEnded(id, end && correctEnd(ext, end, mapDeviceTaskStatus(end.status, false)));
    return true;
  }

  private async checkMissing(id: string): Promise<void> {
    await sleep(GAP_MS);
    const { deviceProTasks: before } = this;
    if ((await this.getTaskDetail(id)) || this.settleEnded(id)) return;
    if (this.deviceProTasks !== before) await this.goBackCanvasAfterTime(id, 0);
    // Without a new answer nobody knows whether the task is back.
    else if (!this.ext.isDeviceDisconnected()) await this.checkMissing(id);
  }

  /**
   * Whether the answer lacks a task that should be in it. Then the queue is read again: otherwise that task would be
   * cancelled, or a cancel be forgotten that it still needs.
   */
  private lacksTask(answer: UvTaskList): boolean {
    const told = idsOf([...(answer.deviceProTasks ?? []), ...readHistory(answer)]);
    const own = this.deviceProTasks.filter(({ id }) => this.ext.processManager.isOwnTask(id));
    const owed = this.owed.all.filter(({ id }) => !this.isRipSourceTransferring(id));
    return [...own, ...owed].some(({ id }) => !told.has(id));
  }

  /**
   * Between two steps the queue may lack the print that the printer works on. If that counted as lost, it would be
   * cancelled.
   */
  private findLeftOut(answer: UvTaskList): UvTask[] {
    const { ext, reportedTask } = this;
    const told = answer.deviceProTasks ?? [];
    const listed = idsOf([...told, ...readHistory(answer)]);
    const isMeant = ({ id }: UvTask) => id === reportedTask?.id && id !== ext.endedTaskId && !listed.has(id);
    // An entry without an id may be that print.
    const isElsewhere =
      told.some(({ id, index }) => id && index === PROCESSING_INDEX) ||
      PRINTLESS_MODES.includes(ext.deviceInfo.currentDeviceMode);
    const leftOut = isElsewhere ? [] : this.deviceProTasks.filter(isMeant);
    if (leftOut.length) {
      askState(ext);
      this.readAgain();
    }
    return leftOut;
  }

  protected readAgain(): void {
    clearTimeout(this.retry);
    this.retry = setTimeout(() => this.updateTaskData(), RETRY_MS);
  }

  private settleOwed(listed: ReadonlySet<unknown>): void {
    for (const { id, owes, since } of this.owed.all) {
      if (listed.has(id)) {
        if (owes !== 'cancel') continue;
        if (since && hasPassed(REMEMBERED_MS, since) && this.hasBegun(id)) this.owed.remove(id);
        else void this.giveUp(id);
      } else if (!this.isRipSourceTransferring(id)) this.owed.remove(id);
    }
    void this.resendInterrupted().catch((error) => this.logger.error('step:resend', failureRecord(error)));
  }

  /**
   * Keeps a cancel that the printer has not confirmed. A waiting print begins by itself, perhaps in hours. So the printer is
   * told as soon as it is connected again, even by the next start of the app.
   */
  oweCancel(id: string): void {
    // Not for a print that has begun: by then the printer may work on another phone's.
    if (this.hasBegun(id) || !this.ext.processManager.isOwnTask(id)) return;
    const isForGood = this.owed.all.some((task) => task.id === id && task.owes === 'cancel' && !task.since);
    if (!isForGood) this.owed.put({ id, owes: 'cancel', since: Date.now() });
  }

  private hasBegun(taskId: string): boolean {
    const task = this.deviceProTasks.find(({ id }) => id === taskId);
    return !['TRANSFERRING', 'WAIT_PRINT'].includes(task?.status ?? '');
  }

  /** Never fails. */
  protected giveUp(taskId: string): Promise<void> {
    return this.cancelOnPrinter(taskId).catch(() => undefined);
  }

  /**
   * Cancels the task on the printer. Fails when the printer keeps it. Then it is told again, even by the next start of the
   * app, until the task is gone from its queue.
   */
  protected readonly cancelOnPrinter = singleFlightByKey(async (taskId: string): Promise<void> => {
    // A repeated cancel keeps the time of the first one.
    if (!this.owed.all.some(({ id, owes }) => id === taskId && owes === 'cancel'))
      this.owed.put({ id: taskId, owes: 'cancel' });
    try {
      await cancelTask(this.ext, taskId);
      this.owed.remove(taskId);
    } catch (error) {
      this.readAgain();
      this.logger.error('step:cancelTask.failed', taskId, failureRecord(error));
      throw error;
    }
  });

  async updateProcessingTaskData({ id, currentPrintPass, processingTime = 0 }: UvTaskUpdate): Promise<void> {
    if (currentPrintPass !== undefined && currentPrintPass > -1) {
      const time = { timeUsed: processingTime * 1000, lastStartTime: Date.now() };
      this.ext.updateReactiveData('taskTimeData', time);
    }
    const task = id ? await this.getTaskDetail(id) : undefined;
    if (task && this.shouldExposeTaskStatus(task.id)) this.ext.shownPrint.taskRead(task);
  }

  /** A task has disappeared from the printer, which doesn't even know how it has ended. */
  async goBackCanvasAfterTime(taskId: string, seconds: number): Promise<void> {
    const { ext } = this;
    await sleep(seconds * 1000);
    try {
      await ext.apis!.cancelTask({ data: { id: taskId } });
    } catch (error) {
      this.logger.error('goBackCanvasAfterTime error', failureRecord(error));
      // Disconnected, the printer can't tell what has become of the task.
      if (ext.isDeviceDisconnected()) return;
    }
    const isShown = [ext.deviceInfo.taskId, ext.processManager.activeTaskId].includes(taskId);
    this.endedUnseen.set(taskId, Date.now());
    this.onTaskEnded(taskId);
    if (!isShown || this.getProcessingTask()) return;
    ext.shownPrint.vanished();
    ext.message.warning('device.pv220.cancel_printing');
  }

  // A new start of the app finds the printer at work.

  async alignProcessingStage(task: UvTask | undefined): Promise<void> {
    const { ext } = this;
    const { processManager } = ext;
    if (processManager.getProcessingState().stage !== 'IDLE' || !isTaskId(task?.id)) return;
    const { id, status } = task;
    await processManager.ledger.isRead;
    // The answer is older than the end of the task.
    if (id === ext.endedTaskId) return;
    if (!processManager.isOwnTask(id)) {
      if (!(await this.isMadeHere(id))) return;
      await processManager.noteAgain(id);
    }
    const stage = mapDeviceTaskStatus(status, this.isRipSourceTransferring(id));
    if (!stage || terminalTaskStatuses.includes(stage) || stage === ext.deviceInfo.currentStatus) return;
    this.logger.log('phase:alignProcessingStage', 'step:coldStartAlign', { id, status, stage });
    ext.shownPrint.found(id, stage);
    const { snCode } = ext.deviceInfo;
    if (!snCode) return;
    await processManager.resumeLocalTask(snCode).catch((error) => {
      const details = ['step:resumeLocalTaskFailed', failureRecord(error)];
      this.logger.warn('phase:alignProcessingStage', ...details);
    });
  }

  /**
   * Whether this phone has made the task. A full phone may have no record of it, but the task's source stays there until it
   * ends.
   */
  private async isMadeHere(taskId: string): Promise<boolean> {
    if (this.sources.all.some(({ id }) => id === taskId)) return true;
    const source = taskFolder(this.ext, 'resume', taskId);
    return withTimeout(filesOf(this.ext).exists(source), FILES_LIMIT_MS).catch(() => false);
  }

  alignProcessingStageFromDeviceTask(): Promise<void> {
    return this.alignProcessingStage(this.getProcessingTask());
  }

  async alignProcessingStageFromSnapshot({ deviceProTasks = [] }: Partial<UvTaskList>): Promise<void> {
    const task = deviceProTasks.find(({ index }) => index === PROCESSING_INDEX);
    await this.alignProcessingStage(task as UvTask | undefined).catch((error) =>
      this.logger.error('alignProcessingStageFromSnapshot error', failureRecord(error)),
    );
  }
}
