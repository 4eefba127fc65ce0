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
  /** The tasks that it had before. */
  known: readonly string[];
  /** Milliseconds since 1970. */
  since?: number;
}

/** The longest that an order is on its way to the printer. */
const LATE_MS = 60_000;

/** One for which the printer makes ready is told as unsent, too, but somebody has sent it. */
const isMadeOf = ({ name, estimateTime, known }: TaskOrder, task: UvTask) =>
  task.status === 'TRANSFERRING' &&
  task.index !== PROCESSING_INDEX &&
  !known.includes(task.id) &&
  task.name === name &&
  task.estimateTime === estimateTime;

/**
 * Orders of which this app has not heard, perhaps because it ended meanwhile, whether the printer has made a task of them.
 * Nobody sends such a task what it waits for.
 */
export class LostOrders {
  private readonly orders: StoredRecords<TaskOrder>;
  /** Their answers may still come. */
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

  /** Its task, if the printer has one in its queue. */
  find(id: string, tasks: readonly UvTask[]): UvTask | undefined {
    const order = this.orders.all.find((one) => one.id === id);
    return order && this.foreign(tasks).find((task) => isMadeOf(order, task));
  }

  answered(id: string): void {
    this.waiting.delete(id);
    this.orders.remove(id);
  }

  /** From now on its task is to be given up. */
  lose(id: string): void {
    this.waiting.delete(id);
  }

  /** Takes the tasks of lost orders out of a queue that was read. The printer may make them later still. */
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

  /** It may be that of the order whose answer is on its way. */
  private isAwaited(task: UvTask): boolean {
    return this.orders.all.some((order) => this.waiting.has(order.id) && isMadeOf(order, task));
  }

  private foreign(tasks: readonly UvTask[]): UvTask[] {
    return tasks.filter(({ id }) => !this.ext.processManager.isOwnTask(id));
  }
}
