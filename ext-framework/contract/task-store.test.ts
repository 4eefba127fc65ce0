/*
 * Runs `ProcessingTaskStore` on the in-memory IndexedDB of fake-indexeddb, without a browser. No
 * two tests share a database; where two parties must meet on the same data, the test hands one
 * factory to both. Failures are staged from outside: a connection closed behind the store's back,
 * a stubbed `put` or `open`, or a factory that never answers. The expectations then tell what the
 * store still knows from its copies in memory.
 */
import { IDBFactory, IDBObjectStore } from 'fake-indexeddb';
import { expect, it, onTestFinished, vi } from 'vitest';
import { TimeoutError } from '@/common/timing';
import { type ProcessingTaskRecord, ProcessingTaskStore } from './task-store';

const record = (taskId: string, fields: Partial<ProcessingTaskRecord> = {}): ProcessingTaskRecord => ({
  taskId,
  instanceId: 'SabloMax:A1',
  snCode: 'A1',
  stage: 'START_PROCESS',
  rawStatus: 'P_WORKING',
  isConnected: true,
  elapsedTimeMs: 5,
  estimatedTimeSec: null,
  isMinimized: false,
  minimizedAt: null,
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});

it('two stores that open the database for the first time do not shut each other out', async () => {
  const factory = new IDBFactory();
  const [a, b] = [new ProcessingTaskStore(factory), new ProcessingTaskStore(factory)];
  // Either opening may fail here because the other still holds a connection, so `allSettled` lets
  // that pass; the calls after it have to work.
  await Promise.allSettled([a.openDB(), b.openDB()]);
  await a.put(record('T1'));
  expect(await b.get('T1')).toMatchObject({ taskId: 'T1' });
  // The first opening creates version 1 without the object store, and the next one adds it as
  // version 2. The second store finds it there and raises the version no further.
  expect((await b.openDB()).version).toBe(2);
});

it('lets go of the database when another part adds its store', async () => {
  const factory = new IDBFactory();
  const store = new ProcessingTaskStore(factory);
  await store.put(record('T1'));
  await new Promise<void>((resolve, reject) => {
    // Version 3 is one above the store's own 2, so the request has to wait until the store has
    // closed its connection.
    const request = factory.open('vyx_processing_tasks', 3);
    request.onblocked = () => reject(new Error('blocked'));
    request.onupgradeneeded = () => request.result.createObjectStore('task_list');
    request.onsuccess = () => {
      request.result.close();
      resolve();
    };
  });
  expect(await store.getAll()).toHaveLength(1);
});

it('finds and clears the records of one machine, or of all machines of a model', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  await store.put(record('T1'));
  await store.put(record('T2', { instanceId: 'SabloMax:A2', isMinimized: true }));
  await store.put(record('T3', { instanceId: 'LR330:A1' }));
  const ids = (records: ProcessingTaskRecord[]) => records.map(({ taskId }) => taskId);
  expect(ids(await store.getAllByInstanceId('SabloMax'))).toEqual(['T1', 'T2']);
  expect(ids(await store.getAllByInstanceId('SabloMax:A2'))).toEqual(['T2']);
  expect(ids(await store.getAllByInstanceId(':A1'))).toEqual([]);
  expect(ids(await store.getAllMinimized())).toEqual(['T2']);
  await store.clearByInstanceId('SabloMax:A1');
  expect(ids(await store.getAll())).toEqual(['T2', 'T3']);
});

it('thousands of records of earlier versions are gone at one stroke', async () => {
  const factory = new IDBFactory();
  const store = new ProcessingTaskStore(factory);
  for (let at = 0; at < 5; at++) await store.put(record(`T${at}`));
  const begun = vi.spyOn(await store.openDB(), 'transaction');
  await store.clearByInstanceId('SabloMax:A1');
  // One transaction reads the records and one carries all five deletions. The check stands before
  // the next `getAll`, which would begin a third.
  expect(begun.mock.calls.map(([, mode]) => mode)).toEqual(['readonly', 'readwrite']);
  expect(await store.getAll()).toEqual([]);
});

it('an upload resets the record of its task, but not its age', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  await store.put(record('T1', { createdAt: 7 }));
  // `UploadingTask` has no stage, status or update time, and without `createdAt` the store must
  // take the 7 it already has. The `minimizedAt` of 3 is dropped because `isMinimized` is false.
  const { stage, rawStatus, createdAt, updatedAt, ...task } = record('T1', { minimizedAt: 3 });
  await store.ensureUploadingTaskRecord(task);
  expect(await store.get('T1')).toMatchObject({
    stage: 'BEFORE_START',
    rawStatus: '',
    minimizedAt: null,
    createdAt: 7,
  });
});

it('the finished jobs of a machine are deleted when it gets its next one', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  await store.put(record('T1', { stage: 'FINISH_PROCESS' }));
  await store.put(record('T2'));
  await store.put(record('T3', { stage: 'FINISH_PROCESS', snCode: 'A2' }));
  const { createdAt: _, ...job } = record('T4');
  await store.ensureUploadingTaskRecord(job);
  expect((await store.getAll()).map(({ taskId }) => taskId)).toEqual(['T2', 'T3', 'T4']);
});

it('a database that stays silent holds a job up once, and not for long', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // `open` returns a request whose events never fire, so that only a time limit can end the wait.
  const store = new ProcessingTaskStore({ open: () => ({}) } as unknown as IDBFactory);
  for (const wait of [3000, 50]) {
    // The expectation is attached before the clock moves, or the rejection would arrive with no
    // handler.
    const writing = expect(store.put(record('T1'))).rejects.toThrow(TimeoutError);
    await vi.advanceTimersByTimeAsync(wait);
    await writing;
  }
});

it('the newest job stays the newest when the clock is set back', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  const { createdAt: _, ...job } = record('T2');
  // T1 lies an hour ahead of the clock, so T2 gets T1's time plus 1 instead of the current time.
  await store.put(record('T1', { createdAt: Date.now() + 3_600_000 }));
  await store.ensureUploadingTaskRecord(job);
  const [old, young] = await store.getAll();
  expect(young!.createdAt).toBeGreaterThan(old!.createdAt);
});

it('finds its records again when the phone has closed the database without telling', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  await store.put(record('T1'));
  // `close()` fires no event at the store, which therefore still holds the dead connection when T2
  // is written.
  (await store.openDB()).close();
  await store.put(record('T2'));
  expect(await store.getAll()).toHaveLength(2);
});

it('a full phone keeps the records of a job as long as the page, and stores them once it has room', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  await store.put(record('T1'));
  const { put } = IDBObjectStore.prototype;
  // The database takes the record at first, but refuses it at the end.
  const refusal = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: never, row) {
    const request = put.call(this, row);
    // The request succeeds and the transaction is then rolled back, so a store that relied on the
    // request's success would take the record for stored.
    request.addEventListener('success', () => request.transaction!.abort());
    return request;
  });
  await expect(store.put(record('T2', { elapsedTimeMs: 9 }))).rejects.toThrow();
  expect(await store.getAll()).toMatchObject([{ taskId: 'T1' }, { taskId: 'T2', elapsedTimeMs: 9 }]);
  refusal.mockRestore();
  await store.put(record('T2', { elapsedTimeMs: 10 }));
  expect(await store.get('T2')).toMatchObject({ elapsedTimeMs: 10 });
});

it('a job stays known when the phone loses its database while the app sleeps', async () => {
  const factory = new IDBFactory();
  const store = new ProcessingTaskStore(factory);
  await store.put(record('T1'));
  // The deletion removes T2 from memory while its write is under way. When the write ends, `put`
  // notices this and does not add T2 to the copy of written records.
  await Promise.all([store.put(record('T2')), store.delete('T2')]);
  (await store.openDB()).close();
  vi.spyOn(factory, 'open').mockImplementation(() => {
    throw new Error('connection lost');
  });
  expect([await store.getAll(), await store.get('T1')]).toEqual([[record('T1')], record('T1')]);
});

it('records of other versions get usable numbers', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  // Text plus 1 would make `Math.max` yield NaN for the next job's time; `toRecord` turns it into
  // 0 first.
  await store.put({ taskId: 'T1', createdAt: 'yesterday' } as never);
  const { createdAt: _, ...job } = record('T2');
  await store.ensureUploadingTaskRecord(job);
  const [old, young] = await store.getAll();
  expect(old).toMatchObject({ createdAt: 0, elapsedTimeMs: 0, estimatedTimeSec: null });
  expect(young!.createdAt).toBeGreaterThan(0);
});

it('shows the next user no job of the last one, and stops none for him', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  await store.put(record('T1', { isMinimized: true, minimizedAt: 5 }));
  await store.put(record('T2', { cancel: { at: 5, runSince: 1 } }));
  await store.forgetUser();
  // T1 is no longer minimized, T2 has lost its cancel, and both records remain.
  expect(await store.getAll()).toEqual([record('T1'), record('T2')]);
});
