import { DatabasePatience } from '@/common/database-patience';
import { matchInstanceId } from '@/common/instance-id';
import type { MinimizedTaskState } from './processing-state';

const DATABASE = 'vyx_processing_tasks';
const STORE = 'processing_tasks';
const INDEXES = ['instanceId', 'snCode', 'stage', 'isMinimized'];

/** One task as it outlives the page. */
export interface ProcessingTaskRecord extends Omit<MinimizedTaskState, 'minimizedAt'> {
  snCode: string;
  isMinimized: boolean;
  minimizedAt: number | null;
  createdAt: number;
  updatedAt: number;
}

export type UploadingTask = Omit<ProcessingTaskRecord, 'stage' | 'rawStatus' | 'createdAt' | 'updatedAt'> & {
  createdAt?: number;
};

/** Keeps the records of tasks in the browser's database, which other parts of the system use too. */
export class ProcessingTaskStore {
  private opening?: Promise<IDBDatabase>;
  private readonly patience = new DatabasePatience();

  constructor(private readonly factory?: IDBFactory) {}

  openDB(): Promise<IDBDatabase> {
    this.opening ??= this.openWithStore().catch((error) => {
      this.opening = undefined;
      throw error;
    });
    return this.opening;
  }

  async put(record: ProcessingTaskRecord): Promise<void> {
    await this.request('readwrite', (store) => store.put(record));
  }

  get(taskId: string): Promise<ProcessingTaskRecord | undefined> {
    return this.request('readonly', (store) => store.get(taskId));
  }

  delete(taskId: string): Promise<void> {
    return this.request('readwrite', (store) => store.delete(taskId));
  }

  getAll(): Promise<ProcessingTaskRecord[]> {
    return this.request('readonly', (store) => store.getAll());
  }

  clearAll(): Promise<void> {
    return this.request('readwrite', (store) => store.clear());
  }

  /** An id without serial number stands for all machines of its model. */
  async getAllByInstanceId(instanceId: string): Promise<ProcessingTaskRecord[]> {
    return (await this.getAll()).filter((record) => matchInstanceId(record.instanceId, instanceId));
  }

  /** Flags can't be looked up by an index. */
  async getAllMinimized(): Promise<ProcessingTaskRecord[]> {
    return (await this.getAll()).filter(({ isMinimized }) => isMinimized);
  }

  /** The jobs go on, but not on the screens of who comes next. */
  async endMinimized(): Promise<void> {
    const records = await this.getAllMinimized();
    for (const record of records) await this.put({ ...record, isMinimized: false, minimizedAt: null });
  }

  /** Writes the record of a job whose upload begins. */
  async ensureUploadingTaskRecord(task: UploadingTask): Promise<void> {
    const existing = await this.get(task.taskId).catch(() => undefined);
    const now = Date.now();
    await this.put({
      ...task,
      stage: 'BEFORE_START',
      rawStatus: '',
      minimizedAt: task.isMinimized ? task.minimizedAt : null,
      createdAt: task.createdAt ?? existing?.createdAt ?? now,
      updatedAt: now,
    });
  }

  async clearByInstanceId(instanceId: string): Promise<void> {
    const records = await this.getAllByInstanceId(instanceId);
    if (records.length === 0) return;
    const transaction = (await this.openDB()).transaction(STORE, 'readwrite');
    const store = transaction.objectStore(STORE);
    for (const { taskId } of records) store.delete(taskId);
    await new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => reject(transaction.error);
    });
  }

  private request<T>(mode: IDBTransactionMode, run: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    return this.patience.wait(async () => {
      const database = await this.openDB();
      return settle(run(database.transaction(STORE, mode).objectStore(STORE)));
    });
  }

  /** The version is whatever the device has: others add stores of their own. */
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
    const blocked = new Promise<never>((_, reject) => {
      request.onblocked = () => reject(new Error(`${DATABASE} is in use`));
    });
    const opened = settle(request).then((database) => {
      const forget = () => {
        database.close();
        this.opening = undefined;
      };
      // Whoever adds a store waits until all others have let go.
      database.onversionchange = forget;
      database.onclose = forget;
      return database;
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

function settle<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
