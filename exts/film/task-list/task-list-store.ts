import { BrowserStore, settle } from '@/common/browser-store';
import type { Logger } from '@/common/log';
import type { FilmTaskRecord } from './film-task';
import { migrateLegacyTasks } from './legacy-tasks';

const DATABASE = 'vyx_pv_task_list';
const STORE = 'task_list';

/** Stores the tasks of all film printers in the database. */
export class TaskListStore {
  private readonly store = new BrowserStore(STORE, () => this.open());
  private migration?: Promise<boolean>;

  constructor(
    private readonly logger: Logger,
    private readonly factory?: IDBFactory,
  ) {}

  /** Starts copying the tasks of earlier versions, but doesn't wait for that. */
  openDB(): Promise<IDBDatabase> {
    const opening = this.store.open();
    void this.ensureLegacyMigration();
    return opening;
  }

  /** Answers whether the tasks of earlier versions have been copied. */
  ensureLegacyMigration(): Promise<boolean> {
    this.migration ??= migrateLegacyTasks(this.databases, () => this.openDB(), this.logger);
    return this.migration;
  }

  withStore<T>(mode: IDBTransactionMode, request: (store: IDBObjectStore) => IDBRequest<T>): Promise<T> {
    void this.ensureLegacyMigration();
    return this.store.request(mode, request);
  }

  async putTask(record: FilmTaskRecord): Promise<void> {
    // Pages pass reactive records, which a database refuses.
    const plain: FilmTaskRecord = JSON.parse(JSON.stringify(record));
    await this.withStore('readwrite', (store) => store.put(plain));
  }

  async getAll(): Promise<FilmTaskRecord[]> {
    await this.store.patience.wait(() => this.ensureLegacyMigration());
    return this.withStore('readonly', (store) => store.getAll());
  }

  /** All in one transaction, as earlier versions have left thousands of tasks. */
  async deleteTask(...ids: string[]): Promise<void> {
    if (ids.length === 0) return;
    await this.withStore('readwrite', (store) => ids.map((id) => store.delete(id)).at(-1)!);
  }

  async clearAll(): Promise<void> {
    await this.withStore('readwrite', (store) => store.clear());
  }

  private get databases(): IDBFactory {
    return this.factory ?? indexedDB;
  }

  private async open(): Promise<IDBDatabase> {
    const request = this.databases.open(DATABASE, 1);
    request.onupgradeneeded = () => {
      const { result } = request;
      if (!result.objectStoreNames.contains(STORE)) result.createObjectStore(STORE, { keyPath: 'id' });
    };
    return settle(request);
  }
}
