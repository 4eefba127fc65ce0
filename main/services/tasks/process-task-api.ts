/*
 * Passes reads and writes of task records to the phone's store, and turns a missing store or a
 * failure into a fallback. Most calls go through `ask`, which logs the error and returns the
 * fallback it was given. `readAll` and `read` bypass it, so that a caller about to write can tell
 * a failed read from an empty answer. A missing store gives an empty answer there too.
 */
import { isRecord } from '@/common/records';
import { createLogger } from '../../bridge/logger';
import type { ProcessTaskClient } from '../native/tasks-and-orders';
import type { TaskRecord } from './task-record';

const logger = createLogger('[ProcessTaskApi]');

type TaskStore = InstanceType<typeof ProcessTaskClient>;
type Id = string | number;

const isTask = (row: unknown): row is TaskRecord => isRecord(row);

/** The store may contain other things, such as the rest of a damaged task. They are skipped. */
const onlyTasks = (answer: unknown) => (Array.isArray(answer) ? answer.filter(isTask) : []);

/** The phone's store of processing tasks. If it is missing or fails, a fallback is returned. */
export class ProcessTaskApi {
  /**
   * A function and not the store itself, so the global is looked up at each call and may be set
   * after this object is created.
   */
  constructor(private readonly getStore = (): TaskStore | undefined => globalThis.QoApi?.processTask) {}

  getAll(): Promise<TaskRecord[]> {
    return this.ask('getAll', [], () => this.readAll());
  }

  getById(id: Id): Promise<TaskRecord | undefined> {
    return this.ask('getById', undefined, () => this.read(id));
  }

  // For callers that store or change what they have read. These throw if the store fails.

  async readAll(): Promise<TaskRecord[]> {
    return onlyTasks(await this.getStore()?.getAll());
  }

  async read(id: Id): Promise<TaskRecord | undefined> {
    // An answer that isn't a record is filtered out of the list of one, which leaves undefined.
    return onlyTasks([await this.getStore()?.getById(id)])[0];
  }

  getByOrderId(orderId: Id): Promise<TaskRecord[]> {
    return this.ask('getByOrderId', [], async (store) =>
      store.getByOrderId
        ? onlyTasks(await store.getByOrderId(orderId))
        : (await this.getAll()).filter((task) => String(task.orderId) === String(orderId)),
    );
  }

  save(task: TaskRecord): Promise<void> {
    return this.ask('save', undefined, (store) => store.save(task));
  }

  async saveAll(tasks: TaskRecord[]): Promise<void> {
    // Each save catches its own error, so one failure doesn't keep the other tasks from being
    // saved.
    await Promise.all(tasks.map((task) => this.save(task)));
  }

  delete(id: Id): Promise<void> {
    return this.ask('delete', undefined, (store) => store.delete(id));
  }

  deleteByOrderId(orderId: Id): Promise<boolean> {
    return this.ask('deleteByOrderId', false, async (store) => {
      if (store.deleteByOrderId) return store.deleteByOrderId(orderId);
      const tasks = (await this.readAll()).filter((task) => String(task.orderId) === String(orderId));
      // If one deletion fails, `ask` answers false, although other tasks of the order may be gone
      // by then.
      await Promise.all(tasks.map(({ id }) => store.delete(id)));
      return tasks.length > 0;
    });
  }

  deleteAll(): Promise<void> {
    return this.ask('deleteAll', undefined, (store) => store.deleteAll());
  }

  private async ask<T>(
    operation: string,
    fallback: T,
    run: (store: TaskStore) => Promise<unknown>,
  ): Promise<T> {
    const store = this.getStore();
    if (!store) return fallback;
    try {
      // The `await` is needed here: a promise returned without it would reject outside this `try`.
      return (await run(store)) as T;
    } catch (error) {
      logger.error(new Date().toLocaleString(), `ProcessTaskApi.${operation}`, error);
      return fallback;
    }
  }
}
