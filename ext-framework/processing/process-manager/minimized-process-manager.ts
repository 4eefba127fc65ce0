/*
 * Keeps a list of the jobs whose pages are closed, in memory for display and in the task store for
 * the next start of the app. Minimizing takes a snapshot of a process and subscribes to it, and
 * each later change replaces the entry's state and tells the listeners. Changes of the list take
 * effect at once, while the writes to the store follow later. Entries read back from the store
 * have no subscription until their machine connects. Whoever removes an entry must also end its
 * subscription, which `remove` and `removeAll` do.
 */
import { pageState } from '@/common/page-state';
import { terminalStages } from '../../contract/job-stages';
import type { MinimizedProcesses, ProcessManager } from '../../contract/processing-services';
import type { MinimizedTaskState } from '../../contract/processing-state';
import { type ProcessingTaskRecord, ProcessingTaskStore } from '../../contract/task-store';
import { changeTasks, changeTasksQuietly } from '../../contract/task-writes';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { Listeners } from './listeners';

interface Entry {
  state: MinimizedTaskState;
  /** Stops following the job. Missing after a restart of the app, until the machine is connected. */
  unfollow?(): void;
}

interface MinimizedList {
  readonly entries: Map<string, Entry>;
  readonly listeners: Listeners<[MinimizedTaskState[]]>;
  /** The entries from before a restart of the app, read once for all machines. */
  restoring?: Promise<unknown>;
}

/**
 * Held under a key of the page rather than in the module, so that a second copy of this module
 * works on the same entries. The task store below belongs to each copy.
 */
const list = pageState<MinimizedList>('minimized-processes', () => ({
  entries: new Map(),
  listeners: new Listeners('MinimizedState'),
}));
const { entries, listeners } = list;
let taskStore = new ProcessingTaskStore();

/**
 * Hands out copies, so a listener that changes a state doesn't change the entry.
 */
const allStates = () => [...entries.values()].map(({ state }) => ({ ...state }));
const notify = () => listeners.notify(allStates());

type FollowedProcess = Pick<ProcessManager, 'getProcessingState' | 'onStateChange'>;

function follow(instanceId: string, process: FollowedProcess): () => void {
  return process.onStateChange((next) => {
    const entry = entries.get(instanceId);
    // A change may still come in after the entry was removed. It must not bring the job back into
    // the list.
    if (!entry) return;
    // After a new start of the app, the machine's task is known later than its state.
    const taskId = next.taskId || entry.state.taskId;
    // The time of minimizing is carried over, as the process knows nothing of it.
    entry.state = minimizedState({ ...next, instanceId, taskId }, entry.state.minimizedAt);
    notify();
  });
}

function remove(instanceId: string): MinimizedTaskState | undefined {
  const entry = entries.get(instanceId);
  if (!entry) return undefined;
  entry.unfollow?.();
  entries.delete(instanceId);
  notify();
  return entry.state;
}

/**
 * Tells no listener. A caller whose listeners stay has to call `notify` itself.
 */
function removeAll(): void {
  for (const { unfollow } of entries.values()) unfollow?.();
  entries.clear();
}

/** Jobs that go on while their pages are closed. All machines share one list, by instance id. */
export class MinimizedProcessManager implements MinimizedProcesses {
  constructor(private readonly ext: DeviceExtBase) {
    // The first manager starts the reading and the others share its promise, so the records aren't
    // read again for each machine.
    list.restoring ??= MinimizedProcessManager.restoreFromDB();
    ext.on('connected', this.followRestored, this);
  }

  static getTaskStore(): ProcessingTaskStore {
    return taskStore;
  }

  static setTaskStore(store: ProcessingTaskStore): void {
    taskStore = store;
  }

  /** Restores the entries after a restart of the app. Their state doesn't change until their machine is connected. */
  static async restoreFromDB(): Promise<ProcessingTaskRecord[]> {
    try {
      const records = await changeTasks(() => taskStore.getAllMinimized());
      for (const record of records) {
        // An entry that is already there may be following its machine and is newer than the
        // record.
        if (entries.has(record.instanceId)) continue;
        const state = minimizedState(record, record.minimizedAt ?? Date.now());
        entries.set(record.instanceId, { state });
      }
      if (records.length > 0) notify();
      return records;
    } catch {
      // A store that can't be read counts as empty. So `list.restoring` doesn't reject, and those
      // who wait for it go on.
      return [];
    }
  }

  static destroyAll(): void {
    removeAll();
    listeners.clear();
  }

  static async destroyAllWithDB(): Promise<void> {
    MinimizedProcessManager.destroyAll();
    await changeTasks(() => taskStore.clearAll());
  }

  private async followRestored(): Promise<void> {
    // The machine may connect before the records are read. Without the wait its entry would not be
    // found and would stay unfollowed until the next connection.
    await list.restoring;
    const { instanceId, processManager } = this.ext;
    const entry = entries.get(instanceId);
    // `connected` comes again after each lost link. The check for `unfollow` prevents a second
    // subscription, of which only the last could be ended.
    if (entry && !entry.unfollow && processManager) entry.unfollow = follow(instanceId, processManager);
  }

  getMinimizedState(instanceId = this.ext.instanceId): MinimizedTaskState | undefined {
    const entry = entries.get(instanceId);
    return entry && { ...entry.state };
  }

  getAllMinimizedStates(): MinimizedTaskState[] {
    return allStates();
  }

  isMinimized(instanceId = this.ext.instanceId): boolean {
    return entries.has(instanceId);
  }

  hasAnyMinimized(): boolean {
    return entries.size > 0;
  }

  hasRecoverableTask(instanceId = this.ext.instanceId): boolean {
    const state = this.getMinimizedState(instanceId);
    return state !== undefined && !terminalStages.includes(state.stage);
  }

  hasAnyRecoverableTask(): boolean {
    return allStates().some(({ stage }) => !terminalStages.includes(stage));
  }

  onMinimizedStateChange(listener: (states: MinimizedTaskState[]) => void): () => void {
    return listeners.add(listener, allStates());
  }

  minimize(): boolean {
    const { instanceId, processManager, deviceInfo } = this.ext;
    return this.minimizeByInstanceId(instanceId, processManager!, deviceInfo.snCode);
  }

  minimizeByInstanceId(instanceId: string, process: FollowedProcess, snCode = ''): boolean {
    // A repeated call succeeds but keeps the first entry with its `minimizedAt` and its
    // subscription.
    if (entries.has(instanceId)) return true;
    const snapshot = process.getProcessingState();
    if (!snapshot.isProcessing) return false;

    const state = minimizedState({ ...snapshot, instanceId }, Date.now());
    // `follow` runs before the entry is set, so a state told during the subscription is dropped.
    // The snapshot already holds it.
    entries.set(instanceId, { state, unfollow: follow(instanceId, process) });
    notify();
    this.markMinimized(state, snCode, snapshot.isLocalTask);
    return true;
  }

  restore(instanceId = this.ext.instanceId): MinimizedTaskState | undefined {
    const state = remove(instanceId);
    if (!state) return undefined;
    // The entry is gone from the list at once, and the record follows in its own time. It is read
    // afresh inside the change, so that what was written meanwhile is kept.
    changeTasksQuietly(async () => {
      const record = await taskStore.get(state.taskId);
      if (!record) return;
      // `updatedAt` stays, as it belongs to the elapsed time in the record.
      await taskStore.put({ ...record, isMinimized: false, minimizedAt: null });
    });
    return state;
  }

  restoreAll(): void {
    // Waits for the records, or entries read a moment later would stay minimized. The keys are
    // copied because `restore` deletes from the map during the loop.
    void list.restoring?.then(() => {
      for (const instanceId of [...entries.keys()]) this.restore(instanceId);
    });
  }

  /**
   * Unlike `restore`, this deletes the record too, so the job can't be found again after a
   * restart.
   */
  clearMinimized(instanceId?: string): void {
    const state = remove(instanceId ?? this.ext.instanceId);
    if (state) changeTasksQuietly(() => taskStore.delete(state.taskId));
  }

  clearAllMinimized(): void {
    if (!this.hasAnyMinimized()) return;
    this.clearAllRecords().catch(() => undefined);
  }

  /**
   * Clears the machine's records even if none of its jobs is in the list.
   */
  async clearAllByInstanceId(instanceId = this.ext.instanceId): Promise<void> {
    remove(instanceId);
    await changeTasks(() => taskStore.clearByInstanceId(instanceId));
  }

  async clearAllRecords(): Promise<void> {
    removeAll();
    notify();
    await changeTasks(() => taskStore.clearAll());
  }

  destroy(): void {
    this.clearMinimized();
  }

  private markMinimized(state: MinimizedTaskState, snCode: string, isLocalTask: boolean): void {
    const { minimizedAt } = state;
    changeTasksQuietly(async () => {
      const fresh = { ...state, snCode, createdAt: minimizedAt, updatedAt: minimizedAt };
      // With a record, another phone's job would soon count as this phone's, and a cancelled upload would stop it.
      const record = (await taskStore.get(state.taskId)) ?? (isLocalTask ? fresh : undefined);
      if (record) await taskStore.put({ ...record, isMinimized: true, minimizedAt });
    });
  }
}

/**
 * Picks the fields one by one, as callers pass whole snapshots and records, whose other fields
 * must not get into the list.
 */
function minimizedState(
  source: Omit<MinimizedTaskState, 'minimizedAt'>,
  minimizedAt: number,
): MinimizedTaskState {
  const { instanceId, taskId, stage, rawStatus, isConnected, elapsedTimeMs, estimatedTimeSec } = source;
  return {
    instanceId,
    taskId,
    stage,
    rawStatus,
    isConnected,
    elapsedTimeMs,
    estimatedTimeSec,
    minimizedAt,
  };
}
