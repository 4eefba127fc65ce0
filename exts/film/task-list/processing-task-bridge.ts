/*
 * Sends task reads and writes down one of two paths, chosen by a flag that is read once at
 * construction: to the host object in this page, or as a message to the main view. Separately, it
 * builds snapshots from the task controller's current lists, whichever path is in use. Code that
 * changes those lists must call `notifyTaskListChange` afterwards, as nothing here watches them.
 */
import { safeCall } from '@/common/safe-call';
import type { FilmPrinter } from '../film-printer';
import { stripEventPrefix } from './event-name';
import type { FilmTaskRecord, LocalTaskListSnapshot, TaskPatch } from './film-task';
import { ProcessingTaskListHost } from './processing-task-list-host';
import { snapshotSignature, type TaskListSnapshot, toSnapshotEntry } from './task-snapshot';

type SnapshotListener = (snapshot: TaskListSnapshot) => void;

/** Access to the task lists. They are kept here when native screens surround the page, else in the host's main view. */
export class ProcessingTaskBridge {
  readonly isKwsService: boolean;
  readonly host: ProcessingTaskListHost;
  private readonly taskListListeners = new Set<SnapshotListener>();
  private lastSnapshotSignature = '';

  constructor(private readonly ext: FilmPrinter) {
    this.isKwsService = ext.isKwsService;
    this.host = new ProcessingTaskListHost(ext);
  }

  static isGetProcessTaskInfoEvent(name: string, ext: Pick<FilmPrinter, 'commonEventNames'>): boolean {
    return stripEventPrefix(name) === ext.commonEventNames.GetProcessTaskInfo;
  }

  private async askMain<T>(name: string, data?: unknown): Promise<T> {
    // A name missing from the event table is sent as it stands.
    const event = this.ext.commonEventNames[name] ?? name;
    return this.ext.deviceContext.postMessageToMain<T>(event, data);
  }

  /**
   * Without the local host the listener is never called, and the returned function does nothing.
   */
  onNativeTaskListChange(listener: (snapshot: LocalTaskListSnapshot) => void): () => void {
    return this.isKwsService ? this.host.onTaskListChange(listener) : () => undefined;
  }

  getLocalTasks(): Promise<LocalTaskListSnapshot> {
    return this.isKwsService ? this.host.getLocalTasks() : this.askMain('GetLocalTasks');
  }

  /**
   * The host answers with a plain array; `async` makes both paths return a promise.
   */
  async getHistoryTasks(): Promise<FilmTaskRecord[]> {
    return this.isKwsService ? this.host.getHistoryTasks() : this.askMain('GetHistoryTasks');
  }

  updatePVTasks(patches: TaskPatch[]): Promise<void> {
    return this.isKwsService ? this.host.updatePVTasks(patches) : this.askMain('UpdatePVTasks', patches);
  }

  addPVTask(task: FilmTaskRecord): Promise<void> {
    return this.isKwsService ? this.host.addPVTask(task) : this.askMain('AddPVTask', task);
  }

  /** The main view already knows which of its tasks still run. */
  async resumeTasks(ids: readonly string[]): Promise<void> {
    if (this.isKwsService) await this.host.resumeTasks(ids);
  }

  getTaskDetail(id: string): Promise<FilmTaskRecord | undefined> {
    return this.isKwsService ? this.host.getTaskDetail(id) : this.askMain('GetTaskDetail', id);
  }

  /**
   * Waits for the host, but not for the main view: there the promise resolves before any answer,
   * and a failed message does not reach the caller.
   */
  async ingestProcessTaskInfoFromDevice(info: FilmTaskRecord): Promise<void> {
    if (this.isKwsService) await this.host.updateProcessInfo(info);
    else void this.askMain('GetProcessTaskInfo', info);
  }

  notifyProcessTaskInfo(info: FilmTaskRecord): void {
    void this.ingestProcessTaskInfoFromDevice(info);
  }

  // What the native screens show: the tasks of this phone, as the printer lists them.

  getTaskListSnapshot(): TaskListSnapshot {
    const { clientId, taskController } = this.ext;
    // If the printer lists three tasks and two carry this client id, those two stay, in the
    // printer's order. A missing controller gives empty lists.
    const ownOf = (tasks: readonly FilmTaskRecord[] = []) =>
      tasks.filter((task) => task.clientId === clientId).map(toSnapshotEntry);
    return {
      processing: ownOf(taskController?.deviceTasks),
      history: ownOf(taskController?.historyTasks),
      updatedAt: Date.now(),
    };
  }

  onTaskListSnapshotChange(listener: SnapshotListener): () => void {
    this.taskListListeners.add(listener);
    // A new listener gets the present state at once. The stored signature stays untouched, so the
    // next change still reaches the others.
    safeCall(listener, this.getTaskListSnapshot());
    return () => void this.taskListListeners.delete(listener);
  }

  notifyTaskListChange(): void {
    const snapshot = this.getTaskListSnapshot();
    const signature = snapshotSignature(snapshot);
    if (signature === this.lastSnapshotSignature) return;
    // Set before the listeners run, so that one which calls back into this method with unchanged
    // lists stops at the comparison instead of looping.
    this.lastSnapshotSignature = signature;
    for (const listener of this.taskListListeners) safeCall(listener, snapshot);
  }
}
