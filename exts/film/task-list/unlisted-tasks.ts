import { hasPassed } from '@/common/timing';
import type { FilmPrinter } from '../film-printer';
import { type FilmTaskRecord, isEnded, type LocalTaskListSnapshot } from './film-task';
import { isOfPrinter, type PrinterTasks } from './reconcile';

/** For so long a cancelled print may turn up: the link may be lost meanwhile. */
const WITHDRAWN_MS = 600_000;
/** For so long a printer may still tell of a print that it has given up. */
const LAST_PASS_MS = 10_000;
const atWork: readonly string[] = ['PRINTING', 'CONTINUE', 'PAUSED'];

/** Tasks of this phone that the printer has, and the phone's list of running ones has not. */
export class UnlistedTasks {
  private creating = 0;
  /** When a print was cancelled of which nobody knows whether the printer makes it. */
  private withdrawnAt = Number.NEGATIVE_INFINITY;

  /** A print that has ended by what is known, and that the printer is still at. */
  private goesOn?: { id: string; since: number };

  constructor(private readonly ext: FilmPrinter) {}

  /**
   * After a new start of the app, the printer tells which of this phone's tasks still run. It may even have some of
   * which the phone kept no record, or a damaged one: without it they could not be cancelled.
   */
  async takeUp(local: LocalTaskListSnapshot, { tasks }: PrinterTasks): Promise<LocalTaskListSnapshot> {
    const { clientId, deviceInfo, instanceId, processingTaskBridge } = this.ext;
    const idsOf = (tasks: readonly FilmTaskRecord[]) =>
      new Set(tasks.filter((task) => isOfPrinter(task, deviceInfo)).map(({ id }) => id));
    const running = idsOf(local.processingTasks);
    const missing = tasks.filter((task) => task.clientId === clientId && !running.has(task.id));
    if (missing.length === 0) {
      this.goesOn = undefined;
      return local;
    }
    await this.revive(missing, local.historyTasks);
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

  /** Its end was told too early, or the queue has lacked it for a moment: it would be shown as ended while it is printed. */
  private async revive(
    missing: readonly FilmTaskRecord[],
    history: readonly FilmTaskRecord[],
  ): Promise<void> {
    const { processingTaskBridge, taskController } = this.ext;
    const hasEnded = (id: string) => history.some((task) => task.id === id && isEnded(task));
    const task = missing.find((one) => atWork.includes(one.currentStatus ?? '') && hasEnded(one.id));
    if (task?.id !== this.goesOn?.id) this.goesOn = task && { id: task.id, since: Date.now() };
    if (!task || !hasPassed(LAST_PASS_MS, this.goesOn!.since)) return;
    const { id, currentStatus = '' } = task;
    await processingTaskBridge.updatePVTasks([{ id, currentStatus }]);
    taskController.updateCurrentTaskStatus(id, currentStatus);
  }

  /** The printer may make a cancelled print all the same: it is taken back as soon as the printer tells of it. */
  withdrawNext(): void {
    this.withdrawnAt = Date.now();
  }

  private endWithdrawn(taskId: string): void {
    const { processor } = this.ext;
    if (hasPassed(WITHDRAWN_MS, this.withdrawnAt)) return;
    this.withdrawnAt = Number.NEGATIVE_INFINITY;
    const failed = (error: unknown) => this.ext.logError('the printer keeps a cancelled task', error);
    processor.takeBack(taskId).catch(failed);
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
