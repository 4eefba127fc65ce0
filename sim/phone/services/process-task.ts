/*
 * Keeps processing tasks in one stored list, where the page saves, finds, changes and deletes
 * them. The helper by selects tasks by one field, both for the lookups and for the writes through
 * update and remove. These two answer whether they found a task, and they leave the store alone if
 * not.
 */
import type { NativeService, PhoneContext } from '../service';

interface Task {
  id: string | number;
  orderId?: string | number;
  currentStatus?: string;
  deviceName?: string;
  snCode?: string;
  isMinimized?: boolean;
  [field: string]: unknown;
}

/** The store of processing tasks, oldest first. */
export function processTask(phone: PhoneContext): NativeService {
  const store = phone.store<Task[]>('process-task', []);

  // Compares as text, so 5 finds '5'. A missing field counts as '', so an empty value finds the
  // tasks that lack the field.
  const by = (field: string, value: unknown) =>
    store.data.filter((task) => String(task[field] ?? '') === String(value));

  function update(id: unknown, values: Partial<Task>): boolean {
    const [task] = by('id', id);
    if (task) store.change(() => Object.assign(task, values));
    return task !== undefined;
  }

  function remove(tasks: Task[]): boolean {
    // The tasks must be the store's own objects, as includes compares by identity. The filter has
    // finished before splice takes anything out.
    if (tasks.length)
      store.change((all) => all.splice(0, all.length, ...all.filter((task) => !tasks.includes(task))));
    return tasks.length > 0;
  }

  return {
    // Saving a known id merges into the old task, which keeps its place in the list and the fields
    // that the new one lacks.
    save: ([task]: [Task]) => update(task.id, task) || store.change((all) => all.push(task)) > 0,
    getAll: () => store.data,
    getById: ([id]: [string]) => by('id', id)[0] ?? null,
    getByOrderId: ([orderId]: [string]) => by('orderId', orderId),
    getByStatus: ([status]: [string]) => by('currentStatus', status),
    getByDeviceName: ([name]: [string]) => by('deviceName', name),
    getBySnCode: ([snCode]: [string]) => by('snCode', snCode),
    updateStatus: ([id, currentStatus]: [string, string]) => update(id, { currentStatus }),
    updateTime: ([id, startTime, totalTime]: [string, unknown, unknown]) =>
      update(id, { startTime, totalTime }),
    delete: ([id]: [string]) => remove(by('id', id)),
    deleteByOrderId: ([orderId]: [string]) => remove(by('orderId', orderId)),
    // Passes a copy, whose length survives the emptying of the store: remove reads it afterwards
    // for its answer.
    deleteAll: () => remove([...store.data]),
    minimizeTask: ([id]: [string]) => update(id, { isMinimized: true }),
    // Without an id, the first minimized task in the list is the answer.
    getMinimizedTask: ([id]: [string?]) =>
      store.data.find((task) => task.isMinimized && (id === undefined || String(task.id) === String(id))) ??
      null,
    clearMinimizedStatus: ([id]: [string]) => update(id, { isMinimized: false }),
    clearAllMinimizedStatus: () => {
      store.change((all) => {
        for (const task of all) task.isMinimized = false;
      });
      return true;
    },
  };
}
