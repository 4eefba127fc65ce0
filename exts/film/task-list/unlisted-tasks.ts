import { hasPassed } from '@/common/timing';
import type { FilmPrinter } from '../film-printer';
import { type FilmTaskRecord, isEnded, type LocalTaskListSnapshot } from './film-task';
import { isOfPrinter, type PrinterTasks } from './reconcile';

/** For so long a cancelled print may turn up: the link may be lost meanwhile. */
const WITHDRAWN_MS = 600_000;
/** For so long a printer may still tell of a print that it has given up. */
const LAST_PASS_MS = 10_000;
const unfinished: readonly unknown[] = [
  'PRINTING',
  'CONTINUE',
  'PAUSED',
  'TRANSFERRING',
  'WAIT_PRINT',
  'WAIT_START',
];

/** Tasks of this phone that the printer has, and the phone's list of running ones has not. */
export class UnlistedTasks {
  private creating = 0;
  /** When a print was cancelled of which nobody knows whether the printer makes it. */
  private withdrawnAt = Number.NEGATIVE_INFINITY;

  /** Prints that have ended by what is known, and since when the printer tells of them all the same. */
  private goingOn = new Map<string, number>();

  constructor(private readonly ext: FilmPrinter) {}

  /**
   * After a new start of the app, the printer tells which of this phone's tasks still run. It may even have some of
   * which the phone kept no record, or a damaged one: without it they could not be cancelled.
   */
  async takeUp(local: LocalTaskListSnapshot, { tasks }: PrinterTasks): Promise<LocalTaskListSnapshot> {
    const { clientId, deviceInfo, instanceId, processingTaskBridge } = this.ext;
    const idsOf = (tasks: readonly FilmTaskRecord[]) =>
      new Set(tasks.filter((task) => isOfPrinter(task, deviceInfo)).map(({ id }) => id));
    const own = tasks.filter((task) => task.clientId === clientId);
    this.cancelAgain(own, local.historyTasks);
    const running = idsOf(local.processingTasks);
    const missing = own.filter(({ id }) => !running.has(id));
    await this.revive(missing, local.historyTasks);
    if (missing.length === 0) return local;
    await processingTaskBridge.resumeTasks(missing.map(({ id }) => id));
    const ended = idsOf(local.historyTasks);
    const unknown = this.creating > 0 ? [] : missing.filter(({ id }) => !ended.has(id));
    for (const task of unknown) {
      const { snCode } = deviceInfo;
      const record = { ...task, snCode, extInstanceId: instanceId, isPVTask: true, manualSet: false };
      // It may have been made since the lists were read.
      const isListed = await processingTaskBridge.getTaskDetail(task.id);
      await processingTaskBridge.addPVTask(record);
      if (!isListed) this.endWithdrawn(task.id);
    }
    for (const { id } of missing) running.add(id);
    const { processingTasks, historyTasks } = await processingTaskBridge.getLocalTasks();
    return { processingTasks: processingTasks.filter(({ id }) => running.has(id)), historyTasks };
  }

  /** Between two steps a printer may lose sight of a print, and of its cancel with it. */
  private cancelAgain(own: readonly FilmTaskRecord[], history: readonly FilmTaskRecord[]): void {
    const { processor } = this.ext;
    const hasFinished = ({ id }: FilmTaskRecord) =>
      history.some((task) => task.id === id && task.currentStatus === 'FINISH_PROCESS');
    for (const task of this.creating > 0 ? [] : own) {
      if (!unfinished.includes(task.currentStatus) || !processor.isGivenUp(task.id) || hasFinished(task))
        continue;
      this.takeBack(task.id);
    }
  }

  /** Its end was told too early, or the queue has lacked it for a moment: nobody would know that it can still be printed. */
  private async revive(
    missing: readonly FilmTaskRecord[],
    history: readonly FilmTaskRecord[],
  ): Promise<void> {
    const { processingTaskBridge, taskController } = this.ext;
    const hasEnded = (id: string) => history.some((task) => task.id === id && isEnded(task));
    const back = missing.filter((one) => unfinished.includes(one.currentStatus) && hasEnded(one.id));
    this.goingOn = new Map(back.map(({ id }) => [id, this.goingOn.get(id) ?? Date.now()]));
    for (const { id, currentStatus = '' } of back) {
      if (!hasPassed(LAST_PASS_MS, this.goingOn.get(id)!)) continue;
      await processingTaskBridge.updatePVTasks([{ id, currentStatus }]);
      taskController.updateCurrentTaskStatus(id, currentStatus);
    }
  }

  /** The printer may make a cancelled print all the same: it is taken back as soon as the printer tells of it. */
  withdrawNext(): void {
    this.withdrawnAt = Date.now();
  }

  private endWithdrawn(taskId: string): void {
    if (hasPassed(WITHDRAWN_MS, this.withdrawnAt)) return;
    this.withdrawnAt = Number.NEGATIVE_INFINITY;
    this.takeBack(taskId);
  }

  private takeBack(taskId: string): void {
    const failed = (error: unknown) => this.ext.logError('the printer keeps a cancelled task', error);
    this.ext.processor.takeBack(taskId).catch(failed);
  }

  /** Until the work is done, the printer has a task that is in no list yet. */
  async whileCreating<T>(work: () => Promise<T>): Promise<T> {
    this.creating++;
    try {
      return await work();
    } finally {
      this.creating--;
    }
  }
}
