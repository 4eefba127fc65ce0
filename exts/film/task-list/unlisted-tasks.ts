import { randomKey } from '@/common/ids';
import { hasPassed, withTimeout } from '@/common/timing';
import { StoredRecords } from '../../printer-core/stored-records';
import type { FilmPrinter } from '../film-printer';
import { type FilmTaskRecord, isEnded, type LocalTaskListSnapshot } from './film-task';
import { isBegun, isOfPrinter, type PrinterTasks } from './reconcile';

/** After this time, an order can no longer arrive at the printer. */
const LATE_MS = 60_000;
/** How long a new print or a start waits for a printer that is slow to send its queue. */
const LOOK_MS = 2000;
/** How long a printer may still list a print that it has given up. */
const LAST_PASS_MS = 10_000;
const unfinished: readonly unknown[] = [
  'PRINTING',
  'CONTINUE',
  'PAUSED',
  'TRANSFERRING',
  'WAIT_PRINT',
  'WAIT_START',
];

/** A print that was cancelled or reported as failed, while it isn't known whether the printer makes it all the same. */
interface LostPrint {
  id: string;
  isCancelled: boolean;
  /** Another print was ordered after it. */
  isReplaced?: boolean;
  since: number;
}

/** Tasks of this phone that the printer has, but that are missing in the phone's list of running ones. */
export class UnlistedTasks {
  private creating = 0;
  /** Stored, because a user who is told of a failure may restart the app. */
  private readonly lost: StoredRecords<LostPrint>;
  /** Prints that are being withdrawn, by task. */
  private readonly takingBack = new Map<string, Promise<void>>();

  /** Prints that have ended here, but that the printer still lists as unfinished, and since when. */
  private goingOn = new Map<string, number>();

  constructor(private readonly ext: FilmPrinter) {
    this.lost = new StoredRecords(ext, 'lostPrints');
  }

  /**
   * After a restart of the app, the printer tells which of this phone's tasks still run. Some may have no record on the
   * phone, or a damaged one. They are added, as they could not be cancelled otherwise.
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
      // The task may have been listed since the lists were read.
      const isListed = await processingTaskBridge.getTaskDetail(task.id);
      await processingTaskBridge.addPVTask(record);
      // The last task that was reported as made is not a lost one, even if the phone has failed to list it.
      if (!isListed && task.id !== processUtils.folder.printedTask) this.endLost(task);
    }
    if (!isCreating) this.forgetUnmade();
    for (const { id } of missing) running.add(id);
    const { processingTasks, historyTasks } = await processingTaskBridge.getLocalTasks();
    return { processingTasks: processingTasks.filter(({ id }) => running.has(id)), historyTasks };
  }

  /** Between two steps a printer may not find a print, and then the cancel has no effect. So it is repeated. */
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

  /**
   * A print that counts as ended here, but not at the printer: its end was reported too early, or the queue lacked it for a
   * moment. Otherwise the user would not know that it may still be printed.
   */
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

  /** The number of prints of which it isn't known whether the printer has them. */
  get lostCount(): number {
    return this.lost.all.length;
  }

  /** Notes a print that the printer may make although it was cancelled or reported as failed. */
  lose(isCancelled: boolean): void {
    this.lost.put({ id: randomKey(8), isCancelled, since: Date.now() });
  }

  /**
   * To be called before a new order: a print that has failed before, and turns up now, would be printed instead of the new
   * one.
   */
  replaceLost(): void {
    for (const lost of this.lost.all) if (!lost.isReplaced) this.lost.put({ ...lost, isReplaced: true });
  }

  /** Called when the printer has sent its queue: tasks that turn up later are not the lost ones. */
  private forgetUnmade(): void {
    for (const { id, since } of this.lost.all) if (hasPassed(LATE_MS, since)) this.lost.remove(id);
  }

  /**
   * A slow printer may make a print after it was reported as failed. The user can start it then, unless he has ordered
   * another one since.
   */
  private endLost(task: FilmTaskRecord): void {
    const { all } = this.lost;
    const hasBegun = isBegun(task);
    const lost = (hasBegun && all.find(({ isCancelled }) => isCancelled)) || all[0];
    if (!lost) return;
    this.lost.remove(lost.id);
    // If the print was only reported as failed, and somebody has started it, it is wanted.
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

  /** To be called before a new print or a start: otherwise a lost print could be started instead. */
  async clearLost(): Promise<void> {
    const { taskController } = this.ext;
    if (this.lostCount > 0)
      await withTimeout(taskController.updateTaskData(), LOOK_MS).catch(() => undefined);
    await Promise.all(this.takingBack.values());
  }

  /** While `work` runs, the printer may have a task that is in no list yet. */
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
