import { settle, whenComplete } from '@/common/browser-store';
import type { Logger } from '@/common/log';
import type { FilmTaskRecord } from './film-task';

const LEGACY_DATABASE = 'vyx_processing_tasks';
const STORE = 'task_list';
const MIGRATED_KEY = 'vyx_pv_task_list_migrated_v1';
const DONE = '1';

const keyValues = () => (globalThis as { localStorage?: Storage }).localStorage;

function markMigrated(): void {
  try {
    keyValues()?.setItem(MIGRATED_KEY, DONE);
  } catch {
    // A failure here does no harm: the next start looks again, and finds nothing new.
  }
}

/** Also fails while another page changes the database. */
function openLegacy(factory: IDBFactory): Promise<IDBDatabase> {
  const request = factory.open(LEGACY_DATABASE);
  const blocked = new Promise<never>((_, reject) => {
    request.onblocked = () => reject(new Error('another page changes the older tasks'));
  });
  return Promise.race([settle(request), blocked]);
}

async function readLegacy(factory: IDBFactory): Promise<FilmTaskRecord[]> {
  const database = await openLegacy(factory);
  try {
    if (!database.objectStoreNames.contains(STORE)) return [];
    return await settle(database.transaction(STORE, 'readonly').objectStore(STORE).getAll());
  } finally {
    database.close();
  }
}

/**
 * Copies the tasks that earlier versions kept in another database, once. Tasks that are already here are newer and stay.
 * Answers whether all are copied; after a failure the next start tries again.
 */
export async function migrateLegacyTasks(
  factory: IDBFactory,
  openTarget: () => Promise<IDBDatabase>,
  logger: Logger,
): Promise<boolean> {
  if (keyValues()?.getItem(MIGRATED_KEY) === DONE) return true;
  try {
    const records = await readLegacy(factory);
    if (records.length > 0) await insertMissing(await openTarget(), records, logger);
    markMigrated();
    return true;
  } catch (error) {
    logger.info('TaskListStore migrate failed', error);
    return false;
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
