import { randomKey } from '@/common/ids';
import { hasPassed } from '@/common/timing';
import { StoredRecords } from '../../printer-core/stored-records';
import type { UvPrinter } from '../uv-printer';
import { PROCESSING_INDEX, type UvTask } from './uv-task';

/** A task that the printer was told to make. */
interface TaskOrder {
  id: string;
  name: string;
  estimateTime: unknown;
  /** The tasks that the printer had before. */
  known: readonly string[];
  /** Milliseconds since 1970. */
  since?: number;
}

/** The longest time that an order is on its way to the printer. */
const LATE_MS = 60_000;

/** A task that the printer is preparing is also listed as not sent, but somebody has sent it. */
const isMadeOf = ({ name, estimateTime, known }: TaskOrder, task: UvTask) =>
  task.status === 'TRANSFERRING' &&
  task.index !== PROCESSING_INDEX &&
  !known.includes(task.id) &&
  task.name === name &&
  task.estimateTime === estimateTime;

/**
 * Orders whose answer has not reached this app, perhaps because it ended meanwhile. If the printer has made a task of such
 * an order, nobody sends the data for which the task waits.
 */
export class LostOrders {
  private readonly orders: StoredRecords<TaskOrder>;
  /** Orders whose answer may still come. */
  private readonly waiting = new Set<string>();

  constructor(private readonly ext: UvPrinter) {
    this.orders = new StoredRecords(ext, 'printOrders');
  }

  private get lost(): TaskOrder[] {
    return this.orders.all.filter(({ id }) => !this.waiting.has(id));
  }

  get isEmpty(): boolean {
    return this.lost.length === 0;
  }

  begin(order: Omit<TaskOrder, 'id' | 'since'>): string {
    const id = randomKey(8);
    this.waiting.add(id);
    this.orders.put({ id, ...order, since: Date.now() });
    return id;
  }

  /** The task that the printer has made of an order, if it is in the queue. */
  find(id: string, tasks: readonly UvTask[]): UvTask | undefined {
    const order = this.orders.all.find((one) => one.id === id);
    return order && this.foreign(tasks).find((task) => isMadeOf(order, task));
  }

  /** The task belongs to this phone from now on, so that no earlier order is taken for the one that has made it. */
  answered(id: string, taskId = ''): void {
    this.ext.processManager.registerLocalTaskId(taskId);
    this.waiting.delete(id);
    this.orders.remove(id);
  }

  /** From now on, the task of this order is to be given up. */
  lose(id: string): void {
    this.waiting.delete(id);
  }

  /** Finds the tasks of lost orders in a queue that was read. The printer may also make such a task later. */
  takeTasks(tasks: readonly UvTask[]): UvTask[] {
    const taken: UvTask[] = [];
    for (const order of this.lost) {
      const isLost = (task: UvTask) =>
        isMadeOf(order, task) && !taken.includes(task) && !this.isAwaited(task);
      const task = this.foreign(tasks).find(isLost);
      if (task) taken.push(task);
      if (task || hasPassed(LATE_MS, order.since ?? 0)) this.orders.remove(order.id);
    }
    return taken;
  }

  /** The task may belong to an order whose answer is still on its way. */
  private isAwaited(task: UvTask): boolean {
    return this.orders.all.some((order) => this.waiting.has(order.id) && isMadeOf(order, task));
  }

  private foreign(tasks: readonly UvTask[]): UvTask[] {
    return tasks.filter(({ id }) => !this.ext.processManager.isOwnTask(id));
  }
}
