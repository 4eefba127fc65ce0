import type { Logger } from '@/common/log';
import type { FilmPrinter } from '../film-printer';
import { previewHere, removeOldPreviews } from '../rip-files/task-previews';
import { type FilmTaskRecord, isEnded, type LocalTaskListSnapshot, type TaskPatch } from './film-task';
import { mergeTask } from './merge-task';
import { TaskListStore } from './task-list-store';

/** How many ended prints of each printer stay in the list. */
const MAX_HISTORY_TASKS = 20;

/** The printer's names for states that have another name here. */
const pvProcessStatusMap: Readonly<Record<string, string>> = {
  PAUSED: 'PAUSE_PROCESS',
  PRINTING: 'START_PROCESS',
};

const padStates = ['START_PROCESS', 'DISCONNECT', 'PAUSE_PROCESS'];
const phoneStates = ['DISCONNECT'];

type Listener = (snapshot: LocalTaskListSnapshot) => void;

const pending = <T extends TaskPatch>(task: T): T => ({
  ...task,
  order: { ...task.order, status: 'pending' },
});

/**
 * Tasks that have not ended come first, then the newest. For printers that report no time the ids are compared, as they grow
 * with it.
 */
function compareAge(one: FilmTaskRecord, other: FilmTaskRecord): number {
  const timeOf = ({ updateAt }: FilmTaskRecord) => Number(updateAt) || 0;
  return (
    Number(isEnded(one)) - Number(isEnded(other)) ||
    timeOf(other) - timeOf(one) ||
    String(other.id).localeCompare(String(one.id), 'en', { numeric: true })
  );
}

/** Keeps the last ended tasks of each printer, and all that have not ended. Expects the newest first. */
function withoutOld(tasks: readonly FilmTaskRecord[]): FilmTaskRecord[] {
  const counts = new Map<string, number>();
  return tasks.filter((task) => {
    if (!isEnded(task)) return true;
    const { snCode = '' } = task;
    const count = (counts.get(snCode) ?? 0) + 1;
    counts.set(snCode, count);
    return count <= MAX_HISTORY_TASKS;
  });
}

/** The tasks of this app: those that a printer still has, and those that have ended. */
export class ProcessingTaskListHost {
  processingTasks: FilmTaskRecord[] = [];
  /** Sorted, the newest first. */
  historyTasks: FilmTaskRecord[] = [];
  private readonly listeners = new Set<Listener>();
  private readonly logger: Logger;
  private readonly store: TaskListStore;

  constructor(
    private readonly ext: FilmPrinter,
    store?: TaskListStore,
  ) {
    this.logger = ext.createLogger('[任务列表]');
    this.store = store ?? new TaskListStore(this.logger);
  }

  // The stored tasks.

  /** Whether a stored task counts as running. On a phone only if the printer has already confirmed that. */
  isTaskInProcessingView({ currentStatus, manualSet }: TaskPatch): boolean {
    const states = this.ext.isPad ? padStates : phoneStates;
    return manualSet === false && states.includes(currentStatus ?? '');
  }

  private async readStored(): Promise<FilmTaskRecord[]> {
    const here = (url?: string) => previewHere(this.ext.basePath, url);
    const records = await this.store.getAll();
    return records.map((record) => ({
      ...record,
      imgUrl: here(record.imgUrl),
      imgThumbUrl: here(record.imgThumbUrl),
    }));
  }

  async hydrateFromPersistenceIfEmpty(): Promise<void> {
    if (this.hasTasks) return;
    try {
      const records = await this.readStored();
      // A task may have begun while the stored ones were read.
      if (records.length === 0 || this.hasTasks) return;
      this.processingTasks = records.filter((record) => this.isTaskInProcessingView(record));
      this.historyTasks = records.filter((record) => !this.isTaskInProcessingView(record)).sort(compareAge);
      if (this.trimHistory().length === 0) void this.removeOldPreviews();
    } catch (error) {
      this.logger.info('ProcessingTaskListHost hydrate', error);
    }
  }

  private get hasTasks(): boolean {
    return this.processingTasks.length + this.historyTasks.length > 0;
  }

  async persistTask(record: FilmTaskRecord): Promise<void> {
    await this.store
      .putTask(record)
      .catch((error) => this.logger.info('ProcessingTaskListHost persistTask', error));
  }

  async removePersistedTask(...ids: string[]): Promise<void> {
    await this.store
      .deleteTask(...ids)
      .catch((error) => this.logger.info('ProcessingTaskListHost removePersistedTask', error));
  }

  // Listeners.

  onTaskListChange(listener: Listener): () => void {
    this.listeners.add(listener);
    listener(this.getSnapshot());
    void this.hydrateFromPersistenceIfEmpty().then(() => {
      if (this.listeners.has(listener)) this.tell(listener, this.getSnapshot());
    });
    return () => void this.listeners.delete(listener);
  }

  getSnapshot(): LocalTaskListSnapshot {
    return { processingTasks: [...this.processingTasks], historyTasks: [...this.historyTasks] };
  }

  notify(): void {
    const snapshot = this.getSnapshot();
    for (const listener of this.listeners) this.tell(listener, snapshot);
  }

  private tell(listener: Listener, snapshot: LocalTaskListSnapshot): void {
    try {
      listener(snapshot);
    } catch (error) {
      this.logger.info('ProcessingTaskListHost listener error', error);
    }
  }

  // Reading.

  async getLocalTasks(): Promise<LocalTaskListSnapshot> {
    await this.hydrateFromPersistenceIfEmpty();
    this.trimHistory();
    return this.getSnapshot();
  }

  getHistoryTasks(): FilmTaskRecord[] {
    this.trimHistory();
    return [...this.historyTasks];
  }

  async getTaskDetail(id: string): Promise<FilmTaskRecord | undefined> {
    await this.hydrateFromPersistenceIfEmpty();
    const isWanted = (record: FilmTaskRecord) => record.id === id;
    const known = this.processingTasks.find(isWanted) ?? this.historyTasks.find(isWanted);
    if (known) return known;
    // Without the database the task is unknown here, and only the printer has it.
    const stored = await this.readStored().catch((): FilmTaskRecord[] => []);
    return stored.find(isWanted);
  }

  // Writing.

  /** Keeps the tasks of one client together, in their order. */
  async addPVTask(task: FilmTaskRecord): Promise<void> {
    const known = this.processingTasks.find(({ id }) => id === task.id);
    const record = known ? mergeTask(known, pending(task)) : pending(task);
    if (!known) {
      const isNeighbour = ({ isPVTask, clientId }: FilmTaskRecord) =>
        isPVTask === true && clientId === task.clientId;
      this.processingTasks.splice(this.processingTasks.findLastIndex(isNeighbour) + 1, 0, record);
    }
    await this.persistTask(record);
    this.notify();
  }

  mergeTaskData(at: number, list: FilmTaskRecord[], patch: TaskPatch): FilmTaskRecord {
    return mergeTask(list[at]!, patch);
  }

  async updatePVTasks(patches: readonly TaskPatch[]): Promise<void> {
    if (patches.length === 0) return;
    for (const patch of patches) this.updateTask(patch);
    const dropped = this.trimHistory();
    if (dropped.length > 0) void this.removePersistedTask(...dropped.map(({ id }) => id));
    this.notify();
  }

  private updateTask(patch: TaskPatch): void {
    const { processingTasks, historyTasks } = this;
    const isWanted = ({ id }: FilmTaskRecord) => id === patch.id;
    const list = [processingTasks, historyTasks].find((tasks) => tasks.some(isWanted));
    if (!list) return;
    const at = list.findIndex(isWanted);
    if (!isEnded(patch) && patch.currentStatus) {
      patch.currentStatus = pvProcessStatusMap[patch.currentStatus] ?? patch.currentStatus;
    }
    const hadEnded = isEnded(list[at]!);
    const record = this.mergeTaskData(at, list, patch);
    if (isEnded(patch)) {
      if (list === processingTasks) this.moveToHistory(at);
      // At the front it would push newer tasks out of the list.
      else if (!hadEnded) historyTasks.sort(compareAge);
    }
    void this.persistTask(record);
  }

  private moveToHistory(at: number): void {
    this.historyTasks.unshift(...this.processingTasks.splice(at, 1));
  }

  /** After a restart of the app these tasks were taken for ended ones, but a printer still works on them. */
  async resumeTasks(ids: readonly string[]): Promise<void> {
    const isResumed = (record: FilmTaskRecord) => ids.includes(record.id) && !isEnded(record);
    const resumed = this.historyTasks.filter(isResumed);
    if (resumed.length === 0) return;
    this.historyTasks = this.historyTasks.filter((record) => !isResumed(record));
    this.processingTasks.push(...resumed);
    this.notify();
  }

  /** A job without an id is not a printer's task. */
  async updateProcessInfo(info: FilmTaskRecord): Promise<void> {
    if (!info.id) return;
    const news = pending(info);
    const at = this.processingTasks.findIndex(({ id }) => id === info.id);
    const isKnown = at >= 0 || this.historyTasks.some(({ id }) => id === info.id);
    if (at >= 0) {
      const record = this.mergeTaskData(at, this.processingTasks, news);
      const isLost = record.currentStatus === 'DISCONNECT' && record.cannotReconnect === true;
      if (isEnded(record) || isLost) this.moveToHistory(at);
      void this.persistTask(record);
    } else if (!isKnown && news.currentStatus === 'START_PROCESS') {
      this.processingTasks.unshift(news);
      void this.persistTask(news);
    }
    this.trimHistory();
    this.notify();
  }

  /**
   * Answers the tasks that are no longer listed. Their pictures are removed here, their stored records only by the caller.
   */
  trimHistory(): FilmTaskRecord[] {
    const all = this.historyTasks;
    const listed = withoutOld(all);
    if (listed.length === all.length) return [];
    this.historyTasks = listed;
    void this.removeOldPreviews();
    return all.filter((task) => !listed.includes(task));
  }

  private async removeOldPreviews(): Promise<void> {
    const { ext, store } = this;
    try {
      if (!(await store.ensureLegacyMigration())) return;
      await removeOldPreviews(ext, async () =>
        withoutOld((await store.getAll()).sort(compareAge)).map(({ id }) => id),
      );
    } catch (error) {
      this.logger.info('ProcessingTaskListHost removeOldPreviews', error);
    }
  }
}
