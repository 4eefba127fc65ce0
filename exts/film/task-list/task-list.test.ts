/*
 * Checks the task list of film printers from the stored record up to what native screens get. The
 * database tests run on an in-memory IndexedDB: calling startApp twice with one factory plays a
 * restart of the app, as the records stay while the lists in memory begin anew. The tests of
 * merging, comparing, recalling and snapshots call their functions directly with small records.
 * One printer object serves the whole file, so what a test changes on it lasts for the tests
 * below.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, test, vi } from 'vitest';
import { createListedPrinter } from './fake-listed-printer';
import type { FilmTaskRecord } from './film-task';
import { mergeTask } from './merge-task';
import { ProcessingTaskListHost } from './processing-task-list-host';
import { recallPrint } from './recalled-print';
import { compareTasks, type PrinterTasks } from './reconcile';
import { TaskListStore } from './task-list-store';
import { snapshotSignature, toSnapshotEntry } from './task-snapshot';

/**
 * Survives several calls of startApp within a test, as localStorage survives a restart, but is
 * emptied before the next test.
 */
const flags = new Map<string, string>();
beforeEach(() => {
  flags.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => flags.get(key) ?? null,
    setItem: (key: string, value: string) => void flags.set(key, value),
  });
  // Vitest runs a function that beforeEach returns as the cleanup after the test.
  return () => vi.unstubAllGlobals();
});

const ext = createListedPrinter({ basePath: '/var/Application/NEW/Documents' });
/**
 * By default a waiting task of this phone and this printer. A test overrides just the fields it is
 * about, such as snCode 'SN2' for another printer.
 */
const task = (id: string, fields: Partial<FilmTaskRecord> = {}): FilmTaskRecord => ({
  id,
  clientId: 'me',
  snCode: 'SN1',
  isPVTask: true,
  manualSet: false,
  currentStatus: 'WAIT_PRINT',
  ...fields,
});
const idsOf = (tasks: readonly { id: string }[]) => tasks.map(({ id }) => id);

function startApp(factory: IDBFactory) {
  const store = new TaskListStore(ext.createLogger(''), factory);
  return { store, host: new ProcessingTaskListHost(ext, store) };
}

test('values that the printer leaves out do not clear the known ones', () => {
  const record = { name: 'a', index: 2, order: { status: 'x', left: 1 }, none: null as unknown };
  // An empty name, an index of 0 and a null inside `order` leave the known values alone. A real
  // value still replaces null (none becomes 5), and 0 is taken for a key that the record lacks
  // (fresh).
  mergeTask(record, { name: '', index: 0, order: { status: 'pending', left: null }, none: 5, fresh: 0 });
  expect(record).toEqual({ name: 'a', index: 2, order: { status: 'pending', left: 1 }, none: 5, fresh: 0 });
  // JSON.parse makes `__proto__` an own key, which an object literal would not. A merge that
  // followed it would write to the prototype that other objects share.
  mergeTask(record, JSON.parse('{"__proto__": {"polluted": 1}}'));
  expect({}).not.toHaveProperty('polluted');
});

test('the tasks of one phone follow each other, and end in the history', async () => {
  const { host, store } = startApp(new IDBFactory());
  for (const [id, clientId] of Object.entries({ a: 'c1', b: 'c2', c: 'c1', d: 'c2' })) {
    await host.addPVTask(task(id, { clientId }));
  }
  // Grouped by phone: b and d of c2, then a and c of c1. Within a phone, the order of adding
  // stays.
  expect(idsOf(host.processingTasks)).toEqual(['b', 'd', 'a', 'c']);

  await host.updatePVTasks([
    { id: 'b', currentStatus: 'PRINTING' },
    { id: 'a', currentStatus: 'FINISH_PROCESS' },
    { id: 'unknown', currentStatus: 'PRINTING' },
  ]);
  // The update said PRINTING, but the list keeps START_PROCESS for it.
  expect(host.processingTasks[0]).toMatchObject({ id: 'b', currentStatus: 'START_PROCESS' });
  expect(idsOf(host.historyTasks)).toEqual(['a']);
  // With a, these make 22 ended tasks for a history of 20, so a and t0 drop out.
  for (let at = 0; at < 21; at++) {
    await host.addPVTask(task(`t${at}`));
    await host.updatePVTasks([{ id: `t${at}`, currentStatus: 'CANCEL_PROCESS' }]);
  }
  expect(host.historyTasks).toHaveLength(20);
  expect(host.historyTasks[0]!.id).toBe('t20');
  // The record may be deleted after updatePVTasks has resolved, so the database is asked until a
  // is gone.
  await vi.waitFor(async () => expect(idsOf(await store.getAll())).not.toContain('a'));
});

test.each(['/PV210/task-preview/a/thumb.png', '/task/a/thumb.png'])(
  'former prints keep their picture %s though an update has moved the folder of the app',
  async (picture) => {
    const factory = new IDBFactory();
    // The part from /PV210 or /task on must stay, while the folder before it is replaced by the
    // present basePath.
    const imgThumbUrl = `file:///var/Application/OLD/Documents${picture}`;
    await startApp(factory).store.putTask(task('a', { currentStatus: 'FINISH_PROCESS', imgThumbUrl }));
    const { historyTasks } = await startApp(factory).host.getLocalTasks();
    expect(historyTasks[0]!.imgThumbUrl).toBe(`file://${ext.basePath}${picture}`);
  },
);

test('after a new start of the app, a task that the printer still works on is taken up again', async () => {
  const factory = new IDBFactory();
  const before = startApp(factory);
  await before.host.addPVTask(task('done', { currentStatus: 'FINISH_PROCESS' }));
  await before.host.addPVTask(task('running', { currentStatus: 'START_PROCESS' }));

  const { host } = startApp(factory);
  // After a restart, even the unfinished task is in the history at first. resumeTasks moves it
  // back, but leaves the ended one there although its id is passed too.
  expect(idsOf((await host.getLocalTasks()).historyTasks)).toEqual(['running', 'done']);
  await host.resumeTasks(['done', 'running']);
  expect(await host.getLocalTasks()).toMatchObject({
    processingTasks: [{ id: 'running' }],
    historyTasks: [{ id: 'done' }],
  });
});

test('after many prints and a new start, the running one and the last ones are there, with their pictures', async () => {
  const factory = new IDBFactory();
  const { store } = startApp(factory);
  // These records have no updateAt, and the database returns them by key, with T10 before T2. The
  // list must still run from T29 down to T10.
  const ended = Array.from({ length: 30 }, (_, at) => `T${at}`);
  for (const id of ended) await store.putTask(task(id, { currentStatus: 'FINISH_PROCESS' }));
  await store.putTask(task('T30', { currentStatus: 'START_PROCESS' }));
  await store.putTask(task('other', { currentStatus: 'FINISH_PROCESS', snCode: 'SN2' }));

  const pictures = new Set([...ended, 'T30', 'other', 'forgotten']);
  // This changes the shared printer, so tests further down also get this basePath and these file
  // functions.
  Object.assign(ext, { basePath: '/app' });
  Object.assign(ext.fileHelper, {
    exists: async () => true,
    readdirSync: async () => [...pictures],
    removeSync: async (path: string) => pictures.delete(path.replace(`/app/${ext.id}/task-preview/`, '')),
  });
  const { historyTasks } = await startApp(factory).host.getLocalTasks();
  const last = ended.slice(10).reverse();
  // The limit of 20 counts the ended prints of one printer: neither the unfinished T30 nor the
  // print of SN2 takes a place from them.
  expect(idsOf(historyTasks)).toEqual(['T30', ...last, 'other']);
  await vi.waitFor(() => expect([...pictures].sort()).toEqual(['T30', 'other', ...last].sort()));
  // Pictures of T0 to T9 are gone, but their records stay: 30 ended ones, T30 and other make 32.
  expect(await store.getAll()).toHaveLength(32);
});

test('an old print whose end is reported late does not push newer ones off the list', async () => {
  const factory = new IDBFactory();
  const { store } = startApp(factory);
  for (let updateAt = 1; updateAt <= 21; updateAt++) {
    const currentStatus = updateAt === 1 ? 'START_PROCESS' : 'FINISH_PROCESS';
    await store.putTask(task(`T${updateAt}`, { currentStatus, updateAt }));
  }
  const { host } = startApp(factory);
  // 20 ended prints and the open T1. Its end makes 21 ended ones, and T1 has to go as the oldest
  // by updateAt. If the time of the report counted, T2 would be dropped instead.
  expect((await host.getLocalTasks()).historyTasks).toHaveLength(21);
  await host.updatePVTasks([{ id: 'T1', currentStatus: 'CANCEL_PROCESS' }]);
  expect([idsOf(host.historyTasks)[0], idsOf(host.historyTasks).at(-1)]).toEqual(['T21', 'T2']);
});

test('a damaged record does not hide the others, and a broken database does not break the list', async () => {
  const factory = new IDBFactory();
  const { store } = startApp(factory);
  // Numbers are valid database keys, but string methods such as slice would throw on them.
  for (const id of [7, 8, 'T1']) await store.putTask(task(id as string, { currentStatus: 'FINISH_PROCESS' }));
  expect((await startApp(factory).host.getLocalTasks()).historyTasks).toHaveLength(3);

  const refusing = new IDBFactory();
  vi.spyOn(refusing, 'open').mockImplementation(() => {
    throw new Error('refused');
  });
  expect(await startApp(refusing).host.getTaskDetail('T1')).toBeUndefined();
});

test('older tasks are copied once, and never over newer ones', async () => {
  const factory = new IDBFactory();
  await new Promise<void>((resolve) => {
    const request = factory.open('vyx_processing_tasks', 3);
    request.onupgradeneeded = () => {
      // Without a key path, this store accepts the record that has no id. The copying has to pass
      // over it.
      const old = request.result.createObjectStore('task_list', { autoIncrement: true });
      for (const record of [task('a', { name: 'old' }), task('b'), { name: 'without an id' }])
        old.put(record);
    };
    request.onsuccess = () => {
      request.result.close();
      resolve();
    };
  });
  const open = vi.spyOn(factory, 'open');
  // Only the first open fails. ensureLegacyMigration must resolve all the same, and the next start
  // must try again, or b would be missing below.
  open.mockImplementationOnce(() => {
    throw new Error('not now');
  });
  await startApp(factory).store.ensureLegacyMigration();
  const { store } = startApp(factory);
  // putTask starts the copying without waiting for it, so the old a may arrive after the new one
  // and must not replace it.
  await store.putTask(task('a', { name: 'new' }));
  expect((await store.getAll()).map(({ id, name }) => [id, name])).toEqual([
    ['a', 'new'],
    ['b', undefined],
  ]);
  await store.deleteTask('b');
  // A second copying would bring back b, which has just been deleted.
  expect(idsOf(await startApp(factory).store.getAll())).toEqual(['a']);
});

/**
 * `fields` comes last, so a test can also set currentStatus to undefined, for a status word that
 * the app doesn't know.
 */
const listed = (id: string, currentStatus: string, fields: object = {}) =>
  ({
    id,
    clientId: 'me',
    status: currentStatus,
    currentStatus,
    timeUse: 0,
    finishTime: '',
    ...fields,
  }) as const;

test('the list follows the printer’s tasks, and leaves those of other phones and printers alone', () => {
  const local = {
    processingTasks: [
      task('lost'),
      task('late', { currentStatus: 'START_PROCESS' }),
      task('early', { currentStatus: 'START_PROCESS' }),
      task('mine'),
      task('elsewhere', { snCode: 'SN2' }),
    ],
    historyTasks: [task('forgotten', { currentStatus: 'START_PROCESS' })],
  };
  const printer: PrinterTasks = {
    tasks: [listed('theirs', 'WAIT_PRINT', { clientId: 'you' }), listed('mine', 'PRINTING')],
    historyTasks: [
      listed('late', 'FINISH_PROCESS', { updateAt: 20 }),
      listed('early', 'CANCEL_PROCESS', { updateAt: 10 }),
      listed('old', 'FINISH_PROCESS', { clientId: 'you' }),
    ],
  };
  const news = compareTasks(local, printer, ext);
  // late and early are missing in the queue too, but the printer's history has them, so they count
  // as ended and not as vanished.
  expect(idsOf(news.vanished)).toEqual(['lost', 'forgotten']);
  // Sorted by updateAt, 10 before 20, though the printer lists late first.
  expect(idsOf(news.ended)).toEqual(['early', 'late']);
  expect(news.head).toMatchObject({ id: 'mine', isPVTask: true, currentStatus: 'PRINTING' });
  expect(news.queueText).toContain('[idx=- wait=- total=-]theirs:WAIT_PRINT·remote');

  // Now the first entry at the printer belongs to another phone. The search stops there, so mine
  // is no head although it is PRINTING too.
  printer.tasks[0]!.currentStatus = 'PRINTING';
  expect(compareTasks(local, printer, ext).head).toBeUndefined();
  // A task that is still listed after its end would be shown instead of the one that has ended last.
  printer.tasks = [listed('late', 'FINISH_PROCESS')];
  expect(compareTasks(local, printer, ext).head).toBeUndefined();
});

test.each([
  ['was cancelled', 'CANCEL_PROCESS'],
  ['has ended in a way that the app does not know', undefined],
])('a print that %s while the app was closed does not count as running', async (_, currentStatus) => {
  const factory = new IDBFactory();
  // heatProgress is 0 on both sides, so the comparison of the histories finds no change. The print
  // gets into `changes` because the phone's record of it is still open.
  await startApp(factory).store.putTask(task('a', { currentStatus: 'START_PROCESS', heatProgress: 0 }));
  const { host } = startApp(factory);
  const historyTasks = [listed('a', 'FAILED', { heatProgress: 0, currentStatus })];
  const { changes } = compareTasks(await host.getLocalTasks(), { tasks: [], historyTasks }, ext);
  await host.updatePVTasks(changes);
  expect(host.historyTasks).toMatchObject([{ id: 'a', currentStatus: 'CANCEL_PROCESS' }]);
});

test.each<[string, boolean, object, object?]>([
  ['under way', true, {}],
  ['that would be over by now', false, { estimatedTime: 50 }],
  ['that waits behind others', false, { currentStatus: 'WAIT_PRINT' }],
  ['of another printer', false, { snCode: 'SN2' }],
  ['beside a printer at rest', false, {}, { curStatus: 'P_IDLE' }],
])(
  'without the printer’s queue, the page recalls a print %s: %s',
  (_, isRecalled, fields, info = { curStatus: 'Work' }) => {
    // In seconds. The last update was 60 seconds ago: within the estimate of 600, but past that of
    // 50.
    const updateAt = Date.now() / 1000 - 60;
    const print = task('a', { currentStatus: 'START_PROCESS', updateAt, estimatedTime: 600, ...fields });
    const deviceInfo = { snCode: 'SN1', ...info } as typeof ext.deviceInfo;
    const recalled = recallPrint({ deviceInfo }, { processingTasks: [], historyTasks: [print] });
    expect(recalled?.id).toBe(isRecalled ? 'a' : undefined);
  },
);

test('a finished print stays finished when the printer reports its end by an unknown word', () => {
  const local = { processingTasks: [], historyTasks: [task('a', { currentStatus: 'FINISH_PROCESS' })] };
  // The missing status is filled from the phone's record, which says FINISH_PROCESS. The new
  // heatProgress is what makes the task a change.
  const historyTasks = [listed('a', 'DONE', { currentStatus: undefined, heatProgress: 100 })];
  const { changes } = compareTasks(local, { tasks: [], historyTasks }, ext);
  expect(changes).toMatchObject([{ id: 'a', currentStatus: 'FINISH_PROCESS' }]);
});

test('the native screens are told only what they show', () => {
  const snapshotOf = (fields: object) => ({
    processing: [toSnapshotEntry(task('a', { fileName: 'b.vyx', estimateTime: 5, ...fields }))],
    history: [],
    updatedAt: Date.now(),
  });
  expect(snapshotOf({}).processing[0]).toMatchObject({ taskId: 'a', name: 'b.vyx', estimatedTimeSec: 5 });
  const signature = snapshotSignature(snapshotOf({}));
  // passNum is in the entry but not in the signature, and neither is updatedAt, which may differ
  // between the two calls.
  expect(snapshotSignature(snapshotOf({ passNum: 8 }))).toBe(signature);
  expect(snapshotSignature(snapshotOf({ processingTime: 8 }))).not.toBe(signature);
});
