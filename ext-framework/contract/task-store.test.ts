import { IDBFactory } from 'fake-indexeddb';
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
  await Promise.allSettled([a.openDB(), b.openDB()]);
  await a.put(record('T1'));
  expect(await b.get('T1')).toMatchObject({ taskId: 'T1' });
  expect((await b.openDB()).version).toBe(2);
});

it('lets go of the database when another part adds its store', async () => {
  const factory = new IDBFactory();
  const store = new ProcessingTaskStore(factory);
  await store.put(record('T1'));
  await new Promise<void>((resolve, reject) => {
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

it('an upload resets the record of its task, but not its age', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  await store.put(record('T1', { createdAt: 7 }));
  const { stage, rawStatus, createdAt, updatedAt, ...task } = record('T1', { minimizedAt: 3 });
  await store.ensureUploadingTaskRecord(task);
  expect(await store.get('T1')).toMatchObject({
    stage: 'BEFORE_START',
    rawStatus: '',
    minimizedAt: null,
    createdAt: 7,
  });
});

it('a database that stays silent holds a job up once, and not for long', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const store = new ProcessingTaskStore({ open: () => ({}) } as unknown as IDBFactory);
  for (const wait of [3000, 50]) {
    const writing = expect(store.put(record('T1'))).rejects.toThrow(TimeoutError);
    await vi.advanceTimersByTimeAsync(wait);
    await writing;
  }
});
