import { BrowserStore, settle } from '@/common/browser-store';
import { matchInstanceId } from '@/common/instance-id';
import type { MinimizedTaskState } from './processing-state';

const DATABASE = 'vyx_processing_tasks';
const STORE = 'processing_tasks';
const INDEXES = ['instanceId', 'snCode', 'stage', 'isMinimized'];

/** A cancel after which the machine may still go on: it has not answered, or only rests between two steps. */
export interface KeptCancel {
  at: number;
  /** When the cancelled run would have begun without its pauses. */
  runSince: number;
}

/** One task as it outlives the page. */
export interface ProcessingTaskRecord extends Omit<MinimizedTaskState, 'minimizedAt'> {
  snCode: string;
  isMinimized: boolean;
  minimizedAt: number | null;
  createdAt: number;
  updatedAt: number;
  cancel?: KeptCancel;
}

export type UploadingTask = Omit<ProcessingTaskRecord, 'stage' | 'rawStatus' | 'createdAt' | 'updatedAt'> & {
  createdAt?: number;
};

const numberOr = <T>(value: unknown, other: T) => (Number.isFinite(value) ? (value as number) : other);

/** Records of other app versions may lack the numbers that the app calculates with. */
const toRecord = (row: ProcessingTaskRecord): ProcessingTaskRecord => ({
  ...row,
  elapsedTimeMs: numberOr(row.elapsedTimeMs, 0),
  estimatedTimeSec: numberOr(row.estimatedTimeSec, null),
  createdAt: numberOr(row.createdAt, 0),
  updatedAt: numberOr(row.updatedAt, 0),
});

/** Keeps the records of tasks in the browser's database, which other parts of the system use too. */
export class ProcessingTaskStore {
  private readonly store = new BrowserStore(STORE, () => this.openWithStore());
  /**
   * Records that the phone refuses to store. Kept until the page ends, so that a job is found again after a lost connection.
   */
  private readonly unwritten = new Map<string, ProcessingTaskRecord>();
  /**
   * Phones may lose their database while the app sleeps. Without this copy the app would take its own job for that of
   * another phone.
   */
  private readonly written = new Map<string, ProcessingTaskRecord>();

  constructor(private readonly factory?: IDBFactory) {}

  openDB(): Promise<IDBDatabase> {
    return this.store.open();
  }

  async put(record: ProcessingTaskRecord): Promise<void> {
    const { taskId } = record;
    this.unwritten.set(taskId, record);
    await this.store.request('readwrite', (store) => store.put(record));
    // The record may have been deleted or replaced meanwhile.
    if (this.unwritten.get(taskId) !== record) return;
    this.unwritten.delete(taskId);
    this.written.set(taskId, record);
  }

  async get(taskId: string): Promise<ProcessingTaskRecord | undefined> {
    const known = this.unwritten.get(taskId);
    if (known) return known;
    const row = await this.store
      .request('readonly', (store) => store.get(taskId))
      .catch((error) => {
        if (this.written.has(taskId)) return this.written.get(taskId);
        throw error;
      });
    return row && toRecord(row);
  }

  /** All in one request: earlier versions may have left thousands of records, and other changes wait for their turn. */
  async delete(...taskIds: string[]): Promise<void> {
    if (taskIds.length === 0) return;
    for (const taskId of taskIds) {
      this.unwritten.delete(taskId);
      this.written.delete(taskId);
    }
    await this.store.request('readwrite', (store) => taskIds.map((taskId) => store.delete(taskId)).at(-1)!);
  }

  async getAll(): Promise<ProcessingTaskRecord[]> {
    const rows = await this.store
      .request<ProcessingTaskRecord[]>('readonly', (store) => store.getAll())
      .catch((error) => {
        if (this.unwritten.size + this.written.size === 0) throw error;
        return [...this.written.values()];
      });
    const stored = rows.filter(({ taskId }) => !this.unwritten.has(taskId)).map(toRecord);
    return [...stored, ...this.unwritten.values()];
  }

  async clearAll(): Promise<void> {
    this.unwritten.clear();
    this.written.clear();
    await this.store.request('readwrite', (store) => store.clear());
  }

  /** An id without serial number stands for all machines of its model. */
  async getAllByInstanceId(instanceId: string): Promise<ProcessingTaskRecord[]> {
    return (await this.getAll()).filter((record) => matchInstanceId(record.instanceId, instanceId));
  }

  /** The browser's database can't index booleans. */
  async getAllMinimized(): Promise<ProcessingTaskRecord[]> {
    return (await this.getAll()).filter(({ isMinimized }) => isMinimized);
  }

  /** After a sign-out the jobs go on, but the next user doesn't see them, and their cancels are not repeated. */
  async forgetUser(): Promise<void> {
    const records = (await this.getAll()).filter(({ isMinimized, cancel }) => isMinimized || cancel);
    for (const { cancel: _, ...record } of records) {
      await this.put({ ...record, isMinimized: false, minimizedAt: null });
    }
  }

  /** Writes the record of a job whose upload begins, in the place of those that its machine has finished. */
  async ensureUploadingTaskRecord(task: UploadingTask): Promise<void> {
    const records = await this.getAll().catch(() => []);
    const others = records.filter(({ taskId }) => taskId !== task.taskId);
    const finished = others.filter(
      ({ snCode, stage }) => snCode === task.snCode && stage === 'FINISH_PROCESS',
    );
    const existing = records.find(({ taskId }) => taskId === task.taskId);
    const now = Date.now();
    // The newest job is found by this time, even if the phone's clock was set back.
    const next = Math.max(now, ...records.map(({ createdAt }) => createdAt + 1));
    await this.put({
      ...task,
      stage: 'BEFORE_START',
      rawStatus: '',
      minimizedAt: task.isMinimized ? task.minimizedAt : null,
      createdAt: task.createdAt ?? existing?.createdAt ?? next,
      updatedAt: now,
    });
    await this.delete(...finished.map(({ taskId }) => taskId));
  }

  async clearByInstanceId(instanceId: string): Promise<void> {
    const records = await this.getAllByInstanceId(instanceId);
    await this.delete(...records.map(({ taskId }) => taskId));
  }

  /** Opens whatever version exists, as other parts of the system add stores of their own. */
  private async openWithStore(): Promise<IDBDatabase> {
    const found = await this.open();
    if (found.objectStoreNames.contains(STORE)) return found;
    found.close();
    return this.open(found.version + 1);
  }

  private async open(version?: number): Promise<IDBDatabase> {
    const request = (this.factory ?? indexedDB).open(DATABASE, version);
    request.onupgradeneeded = () => {
      if (version) addStore(request);
    };
    const opened = settle(request);
    const blocked = new Promise<never>((_, reject) => {
      request.onblocked = () => {
        reject(new Error(`${DATABASE} is in use`));
        opened.then(
          (database) => database.close(),
          () => undefined,
        );
      };
    });
    return Promise.race([opened, blocked]);
  }
}

function addStore({ result, transaction }: IDBOpenDBRequest): void {
  const store = result.objectStoreNames.contains(STORE)
    ? transaction!.objectStore(STORE)
    : result.createObjectStore(STORE, { keyPath: 'taskId' });
  for (const field of INDEXES) {
    const name = `by_${field}`;
    if (!store.indexNames.contains(name)) store.createIndex(name, field);
  }
}
