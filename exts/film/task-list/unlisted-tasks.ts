import { randomKey } from '@/common/ids';
import { hasPassed, withTimeout } from '@/common/timing';
import { StoredRecords } from '../../printer-core/stored-records';
import type { FilmPrinter } from '../film-printer';
import { type FilmTaskRecord, isEnded, type LocalTaskListSnapshot } from './film-task';
import { isBegun, isOfPrinter, type PrinterTasks } from './reconcile';

/** The longest that an order is on its way to the printer. */
const LATE_MS = 60_000;
/** So long a new print or a start waits for a printer that is slow to tell its queue. */
const LOOK_MS = 2000;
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

/** Cancelled, or told as failed, while nobody knows whether the printer makes it. */
interface LostPrint {
  id: string;
  isCancelled: boolean;
  /** Another print was ordered behind it. */
  isReplaced?: boolean;
  since: number;
}

/** Tasks of this phone that the printer has, and the phone's list of running ones has not. */
export class UnlistedTasks {
  private creating = 0;
  /** Who is told of a failure may start the app anew. */
  private readonly lost: StoredRecords<LostPrint>;
  /** By task. */
  private readonly takingBack = new Map<string, Promise<void>>();

  /** Prints that have ended by what is known, and since when the printer tells of them all the same. */
  private goingOn = new Map<string, number>();

  constructor(private readonly ext: FilmPrinter) {
    this.lost = new StoredRecords(ext, 'lostPrints');
  }

  /**
   * After a new start of the app, the printer tells which of this phone's tasks still run. It may even have some of
   * which the phone kept no record, or a damaged one: without it they could not be cancelled.
   */
  async takeUp(local: LocalTaskListSnapshot, { tasks }: PrinterTasks): Promise<LocalTaskListSnapshot> {
    const { clientId, deviceInfo, instanceId, processingTaskBridge, processUtils } = this.ext;
    const idsOf = (tasks: readonly FilmTaskRecord[]) =>
      new Set(tasks.filter((task) => isOfPrinter(task, deviceInfo)).map(({ id }) => id));
    const own = tasks.filter((task) => task.clientId === clientId);
    this.cancelAgain(own, local.historyTasks);
    const running = idsOf(local.processingTasks);
    const missing = own.filter(({ id }) => !running.has(id));
    await this.revive(missing, local.historyTasks);
    if (missing.length === 0) {
      this.forgetUnmade();
      return local;
    }
    await processingTaskBridge.resumeTasks(missing.map(({ id }) => id));
    const ended = idsOf(local.historyTasks);
    const isCreating = this.creating > 0;
    const unknown = isCreating ? [] : missing.filter(({ id }) => !ended.has(id));
    for (const task of unknown) {
      const { snCode } = deviceInfo;
      const record = { ...task, snCode, extInstanceId: instanceId, isPVTask: true, manualSet: false };
      // It may have been made since the lists were read.
      const isListed = await processingTaskBridge.getTaskDetail(task.id);
      await processingTaskBridge.addPVTask(record);
      // The phone may have failed to list the last one that was told as made.
      if (!isListed && task.id !== processUtils.folder.printedTask) this.endLost(task);
    }
    if (!isCreating) this.forgetUnmade();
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

  /** Of so many it is open whether the printer has them. */
  get lostCount(): number {
    return this.lost.all.length;
  }

  /** The printer may make it all the same. */
  lose(isCancelled: boolean): void {
    this.lost.put({ id: randomKey(8), isCancelled, since: Date.now() });
  }

  /** Belongs ahead of a new order. What has failed before and turns up now would be printed in its place. */
  replaceLost(): void {
    for (const lost of this.lost.all) if (!lost.isReplaced) this.lost.put({ ...lost, isReplaced: true });
  }

  /** Once the printer has told its queue: a later print is none of these. */
  private forgetUnmade(): void {
    for (const { id, since } of this.lost.all) if (hasPassed(LATE_MS, since)) this.lost.remove(id);
  }

  /** A slow printer makes a print after it was told as failed: that one can be started, unless the user has gone on. */
  private endLost(task: FilmTaskRecord): void {
    const { all } = this.lost;
    const hasBegun = isBegun(task);
    const lost = (hasBegun && all.find(({ isCancelled }) => isCancelled)) || all[0];
    if (!lost) return;
    this.lost.remove(lost.id);
    // Who has started one that had only failed wants it.
    if (lost.isCancelled || (lost.isReplaced && !hasBegun)) this.takeBack(task.id);
  }

  private takeBack(taskId: string): void {
    const failed = (error: unknown) => this.ext.logError('the printer keeps a cancelled task', error);
    const ending = this.ext.processor.takeBack(taskId).catch(failed);
    this.takingBack.set(taskId, ending);
    void ending.then(() => this.takingBack.delete(taskId));
  }

  isTakenBack(taskId: string): boolean {
    return this.takingBack.has(taskId);
  }

  /** Belongs ahead of a new print and of a start: else a lost one would be started in the place of the next. */
  async clearLost(): Promise<void> {
    const { taskController } = this.ext;
    if (this.lostCount > 0)
      await withTimeout(taskController.updateTaskData(), LOOK_MS).catch(() => undefined);
    await Promise.all(this.takingBack.values());
  }

  /** Until the work is done, the printer has a task that is in no list yet. */
  async whileCreating<T>(work: () => Promise<T>): Promise<T> {
    await this.clearLost();
    this.creating++;
    try {
      return await work();
    } finally {
      this.creating--;
    }
  }
}
