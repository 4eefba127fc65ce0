/*
 * Tests the task manager together with the real record API and file names, on top of a store in
 * memory. `manage` returns the manager along with the map and the store object, so a test can
 * check what was saved, plant a damaged entry or replace a method by one that fails. The API asks
 * for the store at each call and gets the same object, so a replaced method works from the next
 * call on. Tests that reach the file helper mock the methods they need.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fileHelper } from '../file-helper';
import type { ProcessTaskClient } from '../native/tasks-and-orders';
import { ProcessTaskApi } from './process-task-api';
import { ProcessTaskFiles } from './process-task-files';
import { TaskManager } from './task-manager';
import type { TaskRecord } from './task-record';

beforeEach(() => {
  vi.stubGlobal('appDataPath', '/data');
  // Several tests provoke errors that are logged, which would clutter the output.
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** A manager with a store that keeps the tasks in memory. */
function manage(...tasks: TaskRecord[]) {
  const stored = new Map(tasks.map((task) => [task.id, task]));
  const store = {
    getAll: async () => [...stored.values()],
    // Copied here and in `save`, so that a later change to the manager's own object can't pass for
    // a saved one.
    getById: async (id: string) => structuredClone(stored.get(id)),
    getByOrderId: async (orderId: unknown) =>
      [...stored.values()].filter((it) => String(it.orderId) === String(orderId)),
    save: async (task: TaskRecord) => stored.set(task.id, structuredClone(task)),
    delete: async (id: string) => stored.delete(id),
  };
  const manager = new TaskManager(
    new ProcessTaskApi(() => store as unknown as InstanceType<typeof ProcessTaskClient>),
  );
  return { manager, stored, store };
}

test('names a task by extension, serial number and time; without an extension it is the temporary one', () => {
  vi.spyOn(Date, 'now').mockReturnValue(17);
  const { manager } = manage();
  const task = manager.createTask('LR310', 'SN1');
  expect(task.gcodePath).toBe('/data/task/LR310_SN1_17/gcode.txt');
  expect(manager.getTask('SN1')).toBe(task);
  expect(manager.createTask('LR310').id).toBe('LR310_17');

  // SN2 was given no task, so this is the temporary one, with its manifest in originalData.
  const { gcode, tar, manifest } = manager.getTask('SN2');
  expect([gcode, tar, manifest]).toEqual([
    'task/gcode.txt',
    '/task/orvel.xf',
    '/data/task/originalData/manifest.json',
  ]);
});

test.each(['/../../../../other-app/x', '..', 'a\\..\\b'])('the serial number %s leads nowhere else', (sn) => {
  const { gcodeRoot, id } = manage().manager.createTask('LR310', sn);
  // The folder must be exactly one level below task/. From 'a\..\b' only 'ab' remains in the id.
  expect(gcodeRoot).toBe(`task/${id}/`);
  expect(id).toMatch(/^LR310_[\w-]+$/);
});

test('finds the task of a running device again, unless its id leads out of the task folder', () => {
  const { manager } = manage();
  const report = (snCode: string, taskId?: string) =>
    manager.checkTaskExist({ id: 'LR310', deviceInfo: { snCode, taskId } });
  report('SN1', 'job1');
  // SN1 already has a task, so this second report must change nothing.
  report('SN1', 'job2');
  // Each bad id comes from a device of its own. With a shared serial number, it could be refused
  // merely because that device had a task.
  for (const [at, taskId] of ['../../main', 'a/b', 'a\\b', undefined].entries()) report(`X${at}`, taskId);
  expect(Object.entries(manager.tasks).map(([snCode, { id }]) => [snCode, id])).toEqual([['SN1', 'job1']]);
});

// Each row holds the stored fields, the update and the expected result. Zero and empty text count
// as empty and replace no stored value, but false does. In the last row x becomes 3, while y stays
// 2 because its update is 0.
test.each<[string, object, object, object]>([
  ['the first estimate', { totalTime: 120 }, { totalTime: 300 }, { totalTime: 120 }],
  ['an estimate where none was', { totalTime: 0 }, { totalTime: 300 }, { totalTime: 300 }],
  ['the first picture', { imgUrl: 'a' }, { imgUrl: 'b' }, { imgUrl: 'a' }],
  ['what the news leaves empty', { name: 'a', at: 5 }, { name: '', at: 0 }, { name: 'a', at: 5 }],
  ['false', { isOpen: true }, { isOpen: false }, { isOpen: false }],
  ['inner records', { size: { x: 1, y: 2 } }, { size: { x: 3, y: 0 } }, { size: { x: 3, y: 2 } }],
])('keeps %s when a task is updated', async (_name, old, news, merged) => {
  const { manager, stored } = manage({ id: 'a', ...old });
  await manager.updateTask({ id: 'a', ...news });
  expect(stored.get('a')).toEqual({ id: 'a', ...merged });
});

test('loses none of two updates at the same time', async () => {
  const { manager, stored } = manage({ id: 'a' });
  // If the second update read the record before the first was saved, its own save would drop x.
  await Promise.all([manager.updateTask({ id: 'a', x: 1 }), manager.updateTask({ id: 'a', y: 2 })]);
  expect(stored.get('a')).toEqual({ id: 'a', x: 1, y: 2 });
});

test('an update before the list was first read hides no other task', async () => {
  const { manager } = manage({ id: 'a' }, { id: 'b' });
  // Task c is saved before the list is first read. If c alone were cached, the list would seem
  // complete without a and b.
  await manager.updateTask({ id: 'c' });
  expect((await manager.readTaskList()).map(({ id }) => id)).toEqual(['a', 'b', 'c']);
});

test('keeps what is known of a task beside damaged ones and while the store is silent', async () => {
  const { manager, stored, store } = manage({ id: 'a', imgUrl: 'a.png' });
  stored.set('damaged', null as never);
  await manager.readTaskList();
  await manager.updateTask({ id: 'a', x: 1 });
  // From here on the stored record can't be read, so the update is merged into the copy in the
  // list. That copy has the picture and x only because the list was read and the first update was
  // cached.
  store.getById = async () => Promise.reject('the phone took too long');
  await manager.updateTask({ id: 'a', y: 2 });
  expect(stored.get('a')).toEqual({ id: 'a', imgUrl: 'a.png', x: 1, y: 2 });
});

test('keeps one task for each side of an order, the one just started first', async () => {
  const { manager, stored } = manage({ id: 'a', orderId: 1, sideId: 1 }, { id: 'b', orderId: 1, sideId: 2 });
  await manager.readTaskList();
  // Has the same order and side as a, so a is deleted. The status puts c at the head of the list,
  // while the map keeps the order of insertion.
  await manager.updateTask({ id: 'c', orderId: 1, sideId: 1, currentStatus: 'START_PROCESS' });
  await manager.updateTask({ id: 'd', currentStatus: 'DISCONNECT', cannotReconnect: true });
  expect([...stored.keys()]).toEqual(['b', 'c', 'd']);
  expect((await manager.readTaskList()).map(({ id }) => id)).toEqual(['c', 'b', 'd']);
  expect(stored.get('d')?.manualSet).toBe(true);
});

// Ids are compared as text, so the number 5 also matches the stored '5'.
test.each([5, '5'])('the tasks of order %o leave the list with it', async (orderId) => {
  const { manager } = manage({ id: 'a', orderId: '5' }, { id: 'b', orderId: 6 });
  await manager.readTaskList();
  await manager.deleteByOrderId(orderId);
  expect((await manager.readTaskList()).map(({ id }) => id)).toEqual(['b']);
});

test('answers as if nothing were stored while the store fails', async () => {
  // Here the store is missing altogether, which must give the same answers as one that fails.
  const manager = new TaskManager(new ProcessTaskApi(() => undefined));
  expect(await manager.readTaskList()).toEqual([]);
  expect(await manager.deleteByOrderId(1)).toBe(false);
});

test('a store that fails for a moment loses nothing', async () => {
  const { manager, stored, store } = manage({ id: 'a', orderId: 5, imgUrl: 'picture' });
  const { getById, getAll, delete: remove } = store;
  const fail = async () => Promise.reject(new Error('locked'));
  // The working methods were kept above and return in two steps, first the reads and then the
  // deletion, so each kind of failure is tested by itself.
  Object.assign(store, { getById: fail, getAll: fail, delete: fail });
  expect(await manager.readTaskList()).toEqual([]);
  // Task a is neither readable nor in the list, so the update must be given up. Saving it would
  // replace the record by one without a picture.
  await manager.updateTask({ id: 'a', currentStatus: 'START_PROCESS' });
  expect(await manager.deleteByOrderId(5)).toBe(false);
  Object.assign(store, { getById, getAll });
  expect(await manager.deleteByOrderId(5)).toBe(false);
  Object.assign(store, { delete: remove });
  expect(stored.get('a')).toEqual({ id: 'a', orderId: 5, imgUrl: 'picture' });
  // The failed read was not cached as an empty list, so this call asks the store again.
  expect(await manager.readTaskList()).toHaveLength(1);
});

test('clears the folders of other platforms and of print data, and no others', async () => {
  // PC_a_b_1 is found by its platform and four parts, PV210_SN1_1 by its print data, whose ending
  // may be in capitals. LR310_SN1_1 fits neither rule. Paths without an entry can't be listed, and
  // count as empty.
  const folders: Record<string, string[]> = {
    '/data/task': ['PC_a_b_1', 'LR310_SN1_1', 'PV210_SN1_1', 'gcode.txt'],
    '/data/task/PV210_SN1_1': ['PV21.PD'],
    '/data/task/LR310_SN1_1': ['gcode.txt'],
  };
  vi.spyOn(fileHelper, 'readdirSync').mockImplementation(async (path) => {
    if (!folders[path]) throw 'not a folder';
    return folders[path];
  });
  vi.spyOn(fileHelper, 'exists').mockResolvedValue(true);
  const remove = vi.spyOn(fileHelper, 'removeSync').mockResolvedValue(true);
  await manage().manager.removeTaskFileDir();
  expect(remove.mock.calls.flat()).toEqual(['/data/task/PC_a_b_1', '/data/task/PV210_SN1_1']);
});

test('reads the manifest of the job, else that of its walk border', async () => {
  // Returns the path in place of the content, so the result shows which file was read.
  vi.spyOn(fileHelper, 'read2JSON').mockImplementation(async (path) => path as never);
  const exists = vi
    .spyOn(fileHelper, 'exists')
    .mockImplementation(async (path) => path.endsWith('borderManifest.json'));
  const task = new ProcessTaskFiles();
  expect(await task.getManifestData()).toBe(task.borderManifest);
  // Now both files exist, and the job's manifest must win.
  exists.mockResolvedValue(true);
  expect(await task.getManifestData()).toBe(task.manifest);
});
