import type { FilmPrinter } from '../film-printer';
import type { FilmTaskRecord, LocalTaskListSnapshot } from './film-task';
import { isOfPrinter, type PrinterTasks } from './reconcile';

/** Tasks of this phone that the printer has, and the phone's list of running ones has not. */
export class UnlistedTasks {
  private creating = 0;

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
    if (missing.length === 0) return local;
    await processingTaskBridge.resumeTasks(missing.map(({ id }) => id));
    const ended = idsOf(local.historyTasks);
    const unknown = this.creating > 0 ? [] : missing.filter(({ id }) => !ended.has(id));
    for (const task of unknown) {
      const { snCode } = deviceInfo;
      const record = { ...task, snCode, extInstanceId: instanceId, isPVTask: true, manualSet: false };
      await processingTaskBridge.addPVTask(record);
    }
    for (const { id } of missing) running.add(id);
    const { processingTasks, historyTasks } = await processingTaskBridge.getLocalTasks();
    return { processingTasks: processingTasks.filter(({ id }) => running.has(id)), historyTasks };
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
