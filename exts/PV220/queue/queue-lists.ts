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
/** A print that its queue lacks for less may only be between two steps. */
const GAP_MS = 5000;
/** A cancel may wait for what the phone's files tell. */
const FILES_LIMIT_MS = 1000;

const idsOf = (tasks: readonly { id?: unknown }[]) => new Set(tasks.map(({ id }) => id));

interface OwedTask {
  id: string;
  /** What it is made of, or its end: then it can't be printed any more. */
  owes: 'source' | 'cancel';
  /** When it was ordered, or cancelled while it waited for its turn. Milliseconds since 1970. */
  since?: number;
}

/** The printer's queue as the phone knows it. */
export abstract class QueueLists {
  deviceProTasks: UvTask[] = [];
  deviceHisTasks: UvTask[] = [];
  /** The printer's answer lacks them. */
  private leftOut: UvTask[] = [];
  private history: UvReportedTask[] = [];
  /** Created, and not listed yet. */
  readonly prepareTask = new Set<string>();
  readonly givenUp: GivenUpPrints;
  /** Since when this phone's own are taken for ended that the printer has only left out, perhaps between two steps. */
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
  /** The printer does not have it in its queue any more. */
  protected abstract onTaskEnded(taskId: string, stage?: MachineState): void;

  getProcessingTask(): UvTask | undefined {
    return this.deviceProTasks.find(({ index }) => index === PROCESSING_INDEX);
  }

  /** It has begun, also while the printer says that it is idle. */
  get begunTask(): UvTask | undefined {
    if (hasPassed(LONGEST_PRINT_REST_MS, this.ext.modeWatch.changedAt)) return undefined;
    const isLeftOut = (task: UvTask) => task.id === this.ext.endedTaskId || this.leftOut.includes(task);
    return this.deviceProTasks.find((task) => isUnderWay(task) && !isLeftOut(task));
  }

  /** Also an ended one: a power loss ends those that wait as well, which then come before it in the history. */
  findKnownTask(taskId: string | undefined): UvTask | undefined {
    const isMeant = ({ id }: { id: string }) => id === taskId;
    const ended = this.history.find(isMeant);
    return this.deviceProTasks.find(isMeant) ?? (ended && toTask(ended));
  }

  async getTaskDetail(taskId: string): Promise<UvTask | undefined> {
    await this.updateTaskData();
    return this.deviceProTasks.find(({ id }) => id === taskId);
  }

  /** What the printer itself reports to print; nothing while it doesn't print. */
  get reportedTask(): UvTask | undefined {
    const { currentStatus, taskId: id } = this.ext.deviceInfo;
    if (!id || !WORKING_STATUSES.includes(currentStatus)) return undefined;
    const task = { id, currentStatus, index: PROCESSING_INDEX };
    return { ...task, status: 'PRINTING', timeUse: 0, finishTime: undefined };
  }

  /** The printer tells what it comes to, also while it still cares for its heads, before its queue is read anew. */
  get currentTask(): UvTask | undefined {
    const { taskId } = this.ext.deviceInfo;
    return (
      this.reportedTask ?? this.deviceProTasks.find(({ id }) => id === taskId) ?? this.getProcessingTask()
    );
  }

  /** For who commands a task: without a queue the printer's own report has to do, and without that it fails. */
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
    // The last words of its transfer may hide that it prints. Told anything else, a pause would hold the next print.
    const { currentStatus, taskId: shown } = this.ext.deviceInfo;
    if (before && shown === taskId && currentStatus === 'TRANSFERRING') return before;
    throw failure.error;
  }

  /** Comes before the task in the queue, whoever has ordered it. */
  findTaskAhead(taskId: string): UvTask | undefined {
    const task = this.deviceProTasks.find(({ id }) => id === taskId);
    return this.deviceProTasks.find(({ id, index = 0 }) => id !== taskId && index < (task?.index ?? 0));
  }

  /** What is shown is the task that the printer is at, or comes to next. */
  shouldExposeTaskStatus(taskId: string): boolean {
    return Boolean(taskId) && !this.findTaskAhead(taskId);
  }

  /** Never fails. Without an answer it reads once more: a task that has ended would keep the printer busy. */
  async updateTaskData(): Promise<void> {
    await this.readTasks().catch(() => {
      if (!this.ext.isDeviceDisconnected()) this.readAgain();
    });
  }

  /** Fails without an answer: that there is no task is only known from a queue that was read. */
  async readTasks(): Promise<void> {
    try {
      await this.readInTurn();
      await this.takeUpAgain();
    } finally {
      await this.alignProcessingStageFromDeviceTask();
    }
  }

  /** Later it may be another phone's: a printer that has started anew may use its ids again. */
  isEndUnseen(taskId: string): boolean {
    const since = this.endedUnseen.get(taskId);
    return since !== undefined && !hasPassed(REMEMBERED_MS, since);
  }

  /** Also those that wait behind the one that goes on. */
  private async takeUpAgain(): Promise<void> {
    for (const { id } of this.deviceProTasks.filter(isKept)) {
      if (this.isEndUnseen(id)) await this.ext.processManager.noteAgain(id);
      this.endedUnseen.delete(id);
    }
  }

  /** An older answer must not replace a newer one. Who asks while a reading waits for its turn shares it. */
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
    // The tasks of other phones are theirs.
    for (const { id } of before) {
      if (listed.has(id) || !ext.processManager.isOwnTask(id)) continue;
      if (!this.settleEnded(id)) void this.checkMissing(id);
    }
    for (const { id } of this.lostOrders.takeTasks(this.deviceProTasks)) void this.giveUp(id);
    // Between two steps the printer may have known neither of the print nor of its cancel.
    for (const task of answer.deviceProTasks ?? []) {
      if (isKept(task) && this.givenUp.has(task.id)) void this.giveUp(task.id);
    }
    if (!this.lostOrders.isEmpty) this.readAgain();
    this.settleOwed(listed);
    // After years there are thousands of old prints, and each message about the printer would carry them.
    const { history_tasks: _history, ...told } = answer;
    ext.updateDeviceInfo(told);
    ext.shownPrint.taskRead(this.getProcessingTask());
  }

  /** Answers false while nobody knows of an end. A printer may tell it long before its history has it. */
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
    // Without an answer nobody knows whether it is there again.
    else if (!this.ext.isDeviceDisconnected()) await this.checkMissing(id);
  }

  /** One that is missing would be cancelled, or its owed cancel forgotten. */
  private lacksTask(answer: UvTaskList): boolean {
    const told = idsOf([...(answer.deviceProTasks ?? []), ...readHistory(answer)]);
    const own = this.deviceProTasks.filter(({ id }) => this.ext.processManager.isOwnTask(id));
    const owed = this.owed.all.filter(({ id }) => !this.isRipSourceTransferring(id));
    return [...own, ...owed].some(({ id }) => !told.has(id));
  }

  /** Between two steps the queue may lack the print that the printer is at: taken for lost, that would be cancelled. */
  private findLeftOut(answer: UvTaskList): UvTask[] {
    const { ext, reportedTask } = this;
    const told = answer.deviceProTasks ?? [];
    const listed = idsOf([...told, ...readHistory(answer)]);
    const isMeant = ({ id }: UvTask) => id === reportedTask?.id && id !== ext.endedTaskId && !listed.has(id);
    // What it tells without an id may be that print.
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
   * For a cancel that the printer has not confirmed. A print that waits begins by itself, perhaps in hours: the printer is told
   * as soon as it is heard again, also by the next start of the app.
   */
  oweCancel(id: string): void {
    // By then another phone's user may count on his.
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
   * Fails when the printer keeps the task. It is told again then, also by the next start of the app, until it does not
   * list it any more.
   */
  protected readonly cancelOnPrinter = singleFlightByKey(async (taskId: string): Promise<void> => {
    // Told again, it is as old as before.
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

  /** A task has vanished from the printer, which does not even know its end. */
  async goBackCanvasAfterTime(taskId: string, seconds: number): Promise<void> {
    const { ext } = this;
    await sleep(seconds * 1000);
    try {
      await ext.apis!.cancelTask({ data: { id: taskId } });
    } catch (error) {
      this.logger.error('goBackCanvasAfterTime error', failureRecord(error));
      // What has become of it stays unknown.
      if (ext.isDeviceDisconnected()) return;
    }
    const isShown = [ext.deviceInfo.taskId, ext.processManager.activeTaskId].includes(taskId);
    this.endedUnseen.set(taskId, Date.now());
    this.onTaskEnded(taskId);
    if (!isShown || this.getProcessingTask()) return;
    ext.shownPrint.vanished();
    const key = 'device.pv220.cancel_printing';
    ext.showMessage({ key, contentI18nKey: key, type: 'warning' });
  }

  // A new start of the app finds the printer at work.

  async alignProcessingStage(task: UvTask | undefined): Promise<void> {
    const { ext } = this;
    const { processManager } = ext;
    if (processManager.getProcessingState().stage !== 'IDLE' || !isTaskId(task?.id)) return;
    const { id, status } = task;
    await processManager.ledger.isRead;
    // The answer is from before its end.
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

  /** A full phone may have refused all records of it. What it was made of lies there until it ends. */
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
