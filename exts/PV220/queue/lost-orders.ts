import { randomKey } from '@/common/ids';
import type { UvPrinter } from '../uv-printer';
import { StoredRecords } from './stored-records';
import type { UvTask } from './uv-task';

/** A task that the printer was told to make. */
interface TaskOrder {
  id: string;
  name: string;
  estimateTime: unknown;
  /** The tasks that it had before. */
  known: readonly string[];
}

const isMadeOf = ({ name, estimateTime, known }: TaskOrder, task: UvTask) =>
  task.status === 'TRANSFERRING' &&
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

  begin(order: Omit<TaskOrder, 'id'>): string {
    const id = randomKey(8);
    this.waiting.add(id);
    this.orders.put({ id, ...order });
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

  /** Takes the tasks of lost orders out of a queue that was read. */
  takeTasks(tasks: readonly UvTask[]): UvTask[] {
    const { lost } = this;
    for (const { id } of lost) this.orders.remove(id);
    return this.foreign(tasks).filter((task) => lost.some((order) => isMadeOf(order, task)));
  }

  private foreign(tasks: readonly UvTask[]): UvTask[] {
    return tasks.filter(({ id }) => !this.ext.processManager.isOwnTask(id));
  }
}
