import { shallowRef } from 'vue';
import type { Logger } from '@/common/log';
import { isSameData } from '@/common/plain-data';
import { IntervalTimer, singleFlight } from '@/common/timing';
import { orderFailure } from '@/ext-framework/core/errors/order-failures';
import { tellUntilAnswered } from '@/ext-framework/core/runs/tell-until-answered';
import { askByEveryRoad } from '@/ext-framework/processing/delivery/roads';
import { askWholeQueue } from '../../printer-core/ask-queue';
import { filesOf } from '../../printer-core/phone';
import type { FilmPrinter } from '../film-printer';
import { FilmDeviceStatus } from '../tables/device-status';
import { type RunningStatus, runningFields, toMachineState } from './device-status';
import { type FilmTaskRecord, isEnded, type LocalTaskListSnapshot, type TaskPatch } from './film-task';
import { RecalledPrint } from './recalled-print';
import { compareTasks, isBegun, isOther, type PrinterTasks, type TaskNews } from './reconcile';
import { ShownPrint, shownPrintOf } from './shown-print';
import { describeTask, keepTaskFiles, type PrintTaskFiles, prepareTask, printTasksOf } from './task-files';
import { UnlistedTasks } from './unlisted-tasks';

const POLL_MS = 1000;
const SHOW_MS = 10;
const HEATED = 2;
const begun: readonly string[] = ['START_PROCESS', 'PAUSE_PROCESS'];

/** Keeps this phone's tasks in step with the printer's, which are right when they differ. */
export class FilmTaskController {
  /** The task of this phone that the printer is at; its alarms name it. */
  firstTaskId = '';
  private readonly queue = shallowRef<FilmTaskRecord[]>([]);
  /** The ended ones of this phone. */
  historyTasks: FilmTaskRecord[] = [];
  readonly shown: ShownPrint;
  readonly unlisted: UnlistedTasks;
  /**
   * Counts the notices of prints, the confirmed cancels and the lost links: an answer to an earlier question is out of date.
   */
  changes = 0;
  private readonly logger: Logger;
  private readonly pendingRemoveTasks = new Set<string>();
  private readonly loop = new IntervalTimer(POLL_MS, () => void this.updateTaskData());
  private isLooping = false;
  /** The link was not lost since the printer has told its queue. */
  private isQueueFollowed = false;
  private lastTaskQueueSignature = '';
  /** The print that comes next. It may begin before it is shown. */
  private next?: FilmTaskRecord;
  recalled: RecalledPrint;
  /** The print whose start was answered, perhaps by the cloud alone, with the value of `changes` before the start. */
  started?: { id: string; changes: number };

  constructor(private readonly ext: FilmPrinter) {
    this.logger = ext.createLogger('[任务]');
    this.shown = new ShownPrint(ext, this.logger);
    this.unlisted = new UnlistedTasks(ext);
    this.recalled = new RecalledPrint(ext, this.logger);
  }

  /** The printer's queue with the tasks of all phones. Observable. */
  get deviceTasks(): FilmTaskRecord[] {
    return this.queue.value;
  }
  set deviceTasks(tasks: FilmTaskRecord[]) {
    this.queue.value = tasks;
  }

  // The loop.

  initTaskLoop(): void {
    this.logger.log('==> initTaskLoop', this.isLooping);
    if (!this.isLooping) this.startTaskLoop();
    this.ext.updateIntenstityAndHead();
  }

  startTaskLoop(): void {
    this.isLooping = true;
    this.loop.start();
  }

  stopTaskLoop(): void {
    this.changes++;
    this.isLooping = false;
    this.isQueueFollowed = false;
    this.recalled.forgetRest();
    this.loop.stop();
  }

  /**
   * Answers whether the printer has told its queue. A slow printer is not asked again before it has answered, as its answers
   * could arrive in the wrong order.
   */
  readonly updateTaskData = singleFlight(async (): Promise<boolean> => {
    let isTold = false;
    try {
      isTold = await this.followQueue();
      if (!isTold) {
        if (this.ext.isCloudOnly) await this.followFromAfar();
        return false;
      }
    } catch (error) {
      this.logger.error('update task data error', error);
    }
    await this.refreshRunningStatus();
    return isTold;
  });

  private async followQueue(): Promise<boolean> {
    while (this.ext.connected) {
      const { changes } = this;
      // Asked again if a task is missing, which would otherwise count as cancelled.
      const news = await askWholeQueue(
        () => this.readNews(),
        (told) => told !== undefined && told.vanished.length > 0,
      );
      if (!news) return false;
      if (changes !== this.changes) continue;
      if (await this.hidesPrint(news.queue, news.vanished)) return false;
      if (changes !== this.changes) continue;
      this.reconcile(news);
      return true;
    }
    return false;
  }

  private followFromAfar(): Promise<void> {
    this.showStarted();
    return this.recalled.follow();
  }

  /**
   * Shows that the started print is running. Through the cloud no queue tells that, and the printer's single notice may get
   * lost. Anything reported since the start is newer.
   */
  private showStarted(): void {
    const { ext, started, changes } = this;
    if (started?.changes !== changes || !ext.isHeadAtJob || ext.deviceInfo.subMode === 'workPause') return;
    this.started = undefined;
    this.updateCurrentTaskStatus(started.id, 'PRINTING');
  }

  /** Called after the printer has confirmed a pause. Its answer names no print. */
  showPaused(id: string): void {
    this.changes++;
    this.noteListed(id, 'PAUSED');
    this.shown.setStage(id, 'PAUSED');
  }

  /**
   * Whether the printer is at a print that its queue lacks, as it may between two steps. If the print counted as gone,
   * nobody could cancel it.
   */
  async hidesPrint(queue: readonly TaskPatch[], missing: readonly { id: string }[]): Promise<boolean> {
    const { ext } = this;
    const shown = shownPrintOf(ext);
    const isMissing = missing.some(({ id }) => id === shown.id) && !queue.some(isOther(isBegun, ext));
    if (!isMissing || !begun.includes(toMachineState(shown.currentStatus ?? ''))) return false;
    await this.refreshRunningStatus();
    return ext.deviceInfo.curStatus === FilmDeviceStatus.P_WORK;
  }

  private async readNews(): Promise<TaskNews | undefined> {
    // One after the other: a print that is made in between would look lost, and no cancel would reach it.
    const local = await this.getLocalTasks();
    const printer = await this.getDeviceTasks();
    if (printer.noTaskData) return undefined;
    return compareTasks(await this.unlisted.takeUp(local, printer), printer, this.ext);
  }

  private reconcile(news: TaskNews): void {
    const { ext, changes } = this;
    this.deviceTasks = news.queue;
    this.historyTasks = news.history;
    this.isQueueFollowed = true;
    this.recalled = new RecalledPrint(ext, this.logger);
    this.logQueue(news.queueText);

    for (const task of news.vanished) {
      this.logger.info('noTask', news.queue, news.history, task);
      void this.moveTaskToHistory(task.id);
    }
    const lost = [...news.vanished, ...news.ended.filter(isCancelled)];
    if (lost.some(({ id }) => id === shownPrintOf(ext).id)) ext.message.warning('device.pv210.cancel_3');
    void this.updatePVTasks(news.changes.map((task) => ({ ...task })));
    const shown = news.changes.find(({ id }) => id === shownPrintOf(ext).id);
    if (shown?.currentStatus) this.updateCurrentTaskStatus(shown.id, shown.currentStatus);

    if (news.head) this.setFirstTaskId(news.head.id);
    const shownTasks = news.head ? [...news.ended, news.head] : news.ended;
    if (shownTasks.length > 0) this.logger.info('[PV-FLOW] notify', shownTasks.map(shortText).join(', '));
    for (const task of shownTasks) {
      setTimeout(() => (changes === this.changes ? this.show(task) : void this.updateTaskData()), SHOW_MS);
    }
    // The printer is back, and has nothing to do for this phone.
    const isIdle = shownTasks.length === 0 && news.vanished.length === 0;
    if (isIdle && ext.deviceInfo.currentStatus === 'DISCONNECT') this.shown.setMachineState('IDLE');
    ext.processingTaskBridge.notifyTaskListChange();
  }

  private logQueue(text: string): void {
    if (text === this.lastTaskQueueSignature) return;
    this.lastTaskQueueSignature = text;
    this.logger.info('[PV-FLOW] taskQueue', text);
  }

  /** Also called without a report, as the phone may have slept through it. */
  private show(task: FilmTaskRecord): void {
    this.shown.take(task);
    if (task.currentStatus !== 'CANCEL_PROCESS') return;
    const failed = (error: unknown) => this.logger.error('cancelPVProcessing', error);
    this.ext.processor.cancelPVProcessing(task.id).catch(failed);
  }

  async refreshRunningStatus(): Promise<void> {
    const { ext } = this;
    if (ext.connector?.isMqttConnected && !ext.connector.isLocalConnected) return;
    const before = { ...ext.deviceInfo } as Record<string, unknown>;
    const status = await ext.apis?.runningStatus<RunningStatus>().catch(() => undefined);
    if (!status?.curMode?.mode) return;
    const info = ext.deviceInfo as Record<string, unknown>;
    // Fields that have changed meanwhile were reported after this answer.
    const news = Object.entries(runningFields(status)).filter(
      ([name, value]) => info[name] === before[name] && !isSameData(value, info[name]),
    );
    if (news.length === 0) return;
    this.logger.info('[PV-FLOW] runningStatus', news);
    ext.updateDeviceInfo(Object.fromEntries(news));
  }

  // The lists.

  AddPVTask(task: FilmTaskRecord): Promise<void> {
    this.ext.processor.forgetCancel(task.id);
    return this.ext.processingTaskBridge.addPVTask(task);
  }
  getTaskDetail(id: string): Promise<FilmTaskRecord | undefined> {
    return this.ext.processingTaskBridge.getTaskDetail(id);
  }
  /** Right after a new start of the app only the printer knows its tasks. */
  async findTask(id: string): Promise<FilmTaskRecord | undefined> {
    const known = await this.getTaskDetail(id);
    if (known) return known;
    await this.updateTaskData();
    return this.getTaskDetail(id);
  }
  updadeTaskInfo(id: string, fields: TaskPatch): Promise<void> {
    return this.updatePVTasks([{ ...fields, id }]);
  }
  getLocalTasks(): Promise<LocalTaskListSnapshot> {
    return this.ext.processingTaskBridge.getLocalTasks();
  }
  updatePVTasks(patches: TaskPatch[]): Promise<void> {
    return this.ext.processingTaskBridge.updatePVTasks(patches);
  }
  getHistoryTasks(): Promise<FilmTaskRecord[]> {
    return this.ext.processingTaskBridge.getHistoryTasks();
  }

  // The printer's queue.

  getDeviceTasks(): Promise<PrinterTasks> {
    return this.ext.apis!.getDeviceTasks({ params: { clientId: this.ext.clientId } });
  }
  getDeviceAllTasks(): Promise<PrinterTasks> {
    return this.ext.apis!.getDeviceTasks();
  }
  async cancelTask(taskId: string, source?: string): Promise<unknown> {
    const tell = () => askByEveryRoad(this.ext, 'cancelTask', { params: { taskId } });
    const answer = await tellUntilAnswered(tell).catch((error) => {
      throw orderFailure(error);
    });
    if (source === 'task') this.ext.message.warning('device.pv210.cancel_3');
    return answer;
  }

  // The files of a task.

  setTaskById(id: string, files: PrintTaskFiles): void {
    printTasksOf(this.ext).setTaskById(id, files);
  }
  getTaskById(id: string): PrintTaskFiles | undefined {
    return printTasksOf(this.ext).getTaskById(id);
  }
  checkTask(id: string): PrintTaskFiles | undefined {
    const files = this.getTaskById(id);
    if (!files) this.logger.error('task not found', id);
    return files;
  }
  genTask(type: string): Promise<PrintTaskFiles> {
    return prepareTask(this.ext, type);
  }
  saveTaskFiles(files: PrintTaskFiles): Promise<void> {
    return keepTaskFiles(this.ext, files);
  }
  getTaskInfo(fields: TaskPatch): Promise<FilmTaskRecord> {
    return describeTask(this.ext, fields);
  }

  /** The folder is removed as soon as the phone no longer works on print data. */
  addPendingRemoveTask(id: string): void {
    if (this.pendingRemoveTasks.has(id)) return;
    this.pendingRemoveTasks.add(id);
    this.logger.info('generatePrnSync is running, task', id, 'added to pending remove queue');
  }
  processPendingRemoveTasks(): void {
    const ids = [...this.pendingRemoveTasks];
    if (ids.length === 0) return;
    this.pendingRemoveTasks.clear();
    this.logger.info('Processing', ids.length, 'pending remove tasks');
    for (const id of ids) this.removeTaskFolder(id);
  }
  removeTaskFolder(id: string): void {
    const files = this.getTaskById(id);
    // The temporary task has no id. Its files lie beside the folders of all other tasks, which must stay.
    if (!files?.id) return;
    filesOf(this.ext)
      .removeSync(files.gcodeRootPath)
      .catch((error) => this.logger.error('PD directory not removed', id, error));
  }

  // What is shown.

  /** Marks a task for the pages, or none without an id. */
  async setFocusTask(id?: string): Promise<void> {
    const listed = this.deviceTasks.find((task) => task.id === id);
    const task = listed ?? (id ? await this.getTaskDetail(id) : undefined);
    this.ext.updateReactiveData('focusTaskDetail', task);
  }

  setFirstTaskId(id: string): void {
    this.firstTaskId = id;
  }

  updateCurrentTaskStatus(id: string, status: string): void {
    if (this.next?.id === id) this.next.currentStatus = status;
    this.recalled.noteTold(id, status);
    this.noteListed(id, status);
    this.shown.setStage(id, status);
  }

  /** Through the cloud no queue tells the new status. Without this, the list would still show a running print as waiting. */
  private noteListed(id: string, currentStatus: string): void {
    const { ext, deviceTasks } = this;
    if (!ext.isCloudOnly || isEnded({ currentStatus })) return;
    this.deviceTasks = deviceTasks.map((task) => (task.id === id ? { ...task, currentStatus } : task));
    ext.processingTaskBridge.notifyTaskListChange();
  }

  updateDeviceInfoStatus(status: string): void {
    this.shown.setMachineState(status);
  }

  async moveTaskToHistory(id: string): Promise<void> {
    const finishTime = new Date().toLocaleString();
    await this.endTask(id, { currentStatus: 'CANCEL_PROCESS', heatStatus: HEATED, finishTime });
  }

  /**
   * Moves an ended task to the history. Through the cloud no queue tells the end, and a cancel of that task would hit the
   * next print.
   */
  async endTask(id: string, end: TaskPatch & { currentStatus: string }): Promise<void> {
    this.updateCurrentTaskStatus(id, end.currentStatus);
    const listed = this.deviceTasks.find((task) => task.id === id);
    if (listed) {
      const isFirst = listed === this.deviceTasks.find(isOpen);
      this.deviceTasks = this.deviceTasks.filter((task) => task !== listed);
      this.historyTasks = [{ ...listed, ...end }, ...this.historyTasks];
      this.ext.processingTaskBridge.notifyTaskListChange();
      if (isFirst) this.showNext();
    }
    await this.updadeTaskInfo(id, end);
  }

  /** Through the cloud the printer doesn't tell either whose turn it is now. New prints come after those that are known. */
  private showNext(): void {
    const { ext, deviceTasks, isQueueFollowed } = this;
    const next = deviceTasks.find(isOpen);
    if (!next || next.clientId !== ext.clientId || !ext.isCloudOnly || !isQueueFollowed) return;
    this.next = { ...next, currentStatus: 'WAIT_START' };
    setTimeout(() => this.isQueueFollowed && this.show(this.next!), SHOW_MS);
  }

  // Whether a task belongs to this printer.

  isSelftTask(snCode?: string): boolean {
    const isOwn = snCode === this.ext.deviceInfo.snCode;
    if (!isOwn) this.ext.message.info('device.status.please_connect_device');
    return isOwn;
  }

  async checkTaskExtInstanceId(id: string): Promise<FilmTaskRecord | undefined> {
    const task = await this.getTaskDetail(id);
    if (!task) throw new Error('task id not found');
    if (task.extInstanceId === this.ext.instanceId) return task;
    this.ext.message.info('device.status.please_connect_device');
    return undefined;
  }
}

const isOpen = (task: FilmTaskRecord) => !isEnded(task);
const isCancelled = ({ currentStatus }: FilmTaskRecord) => currentStatus === 'CANCEL_PROCESS';

const shortText = ({ id, currentStatus }: FilmTaskRecord) => `${id.slice(-6)}:${currentStatus}`;
