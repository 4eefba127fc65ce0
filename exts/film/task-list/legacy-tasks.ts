import type { Logger } from '@/common/log';
import type { FilmTaskRecord } from './film-task';
import { settle, whenComplete } from './task-database';

const LEGACY_DATABASE = 'vyx_processing_tasks';
const STORE = 'task_list';
const MIGRATED_KEY = 'vyx_pv_task_list_migrated_v1';
const DONE = '1';

const keyValues = () => (globalThis as { localStorage?: Storage }).localStorage;

function markMigrated(): void {
  try {
    keyValues()?.setItem(MIGRATED_KEY, DONE);
  } catch {
    // The next start looks again, and finds nothing new.
  }
}

/** Nothing when it can't be opened, also while an other page changes it. */
async function openLegacy(factory: IDBFactory): Promise<IDBDatabase | undefined> {
  try {
    const request = factory.open(LEGACY_DATABASE);
    const opened = settle(request);
    const blocked = new Promise<undefined>((resolve) => {
      request.onblocked = () => resolve(undefined);
    });
    return await Promise.race([opened, blocked]);
  } catch {
    return undefined;
  }
}

async function readLegacy(factory: IDBFactory): Promise<FilmTaskRecord[]> {
  const database = await openLegacy(factory);
  if (!database) return [];
  try {
    if (!database.objectStoreNames.contains(STORE)) return [];
    return await settle(database.transaction(STORE, 'readonly').objectStore(STORE).getAll());
  } finally {
    database.close();
  }
}

/** Copies the tasks that earlier versions kept elsewhere, once. What has been written since is newer. */
export async function migrateLegacyTasks(
  factory: IDBFactory,
  openTarget: () => Promise<IDBDatabase>,
  logger: Logger,
): Promise<void> {
  if (keyValues()?.getItem(MIGRATED_KEY) === DONE) return;
  try {
    const records = await readLegacy(factory);
    if (records.length > 0) await insertMissing(await openTarget(), records, logger);
    markMigrated();
  } catch (error) {
    logger.info('TaskListStore migrate failed', error);
  }
}

async function insertMissing(
  database: IDBDatabase,
  records: FilmTaskRecord[],
  logger: Logger,
): Promise<void> {
  const transaction = database.transaction(STORE, 'readwrite');
  const completed = whenComplete(transaction);
  const store = transaction.objectStore(STORE);
  const known = new Set(await settle(store.getAllKeys()));
  for (const record of records) {
    if (known.has(record.id)) continue;
    try {
      store.put(record);
    } catch (error) {
      logger.info('TaskListStore migrate put failed', error);
    }
  }
  await completed;
}
