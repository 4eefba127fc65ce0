import { hasPassed } from '@/common/timing';
import { mayBeRefusal } from '@/ext-framework/core/errors/order-failures';
import { StoredRecords } from './stored-records';

/** How long the app's last record of a print counts. After that the user has seen the print go on, and let it. */
export const REMEMBERED_MS = 600_000;

/**
 * Prints that the user has cancelled. They are stored, as between two steps a printer may know neither its print nor the
 * cancel, and the app may be closed before the next step.
 */
export class GivenUpPrints {
  private readonly kept: StoredRecords<{ id: string; since: number }>;
  /** Cancels that are not confirmed yet. While this app runs, the code that has begun them handles them. */
  private readonly open = new Set<string>();

  constructor(ext: ConstructorParameters<typeof StoredRecords>[0]) {
    this.kept = new StoredRecords(ext, 'givenUpPrints');
  }

  has(taskId: string): boolean {
    return this.isCancelled(taskId) && !this.open.has(taskId);
  }

  /** Counts from the tap on. */
  isCancelled(taskId: string): boolean {
    return this.kept.all.some(({ id, since }) => id === taskId && !hasPassed(REMEMBERED_MS, since));
  }

  /** Stored from the tap on, as the app may be closed before the printer answers. */
  begin(taskId: string): void {
    for (const { id, since } of this.kept.all) if (hasPassed(REMEMBERED_MS, since)) this.kept.remove(id);
    this.open.add(taskId);
    this.kept.put({ id: taskId, since: Date.now() });
  }

  /** The user was told that the print is cancelled. */
  confirm(taskId: string): void {
    this.open.delete(taskId);
    this.kept.put({ id: taskId, since: Date.now() });
  }

  forget(taskId: string): void {
    this.open.delete(taskId);
    this.kept.remove(taskId);
  }

  /** Starts a print that may have been cancelled before. The old cancel no longer counts. */
  async start<T>(taskId: string, order: () => Promise<T>): Promise<T> {
    const isCancelled = this.has(taskId);
    this.forget(taskId);
    try {
      return await order();
    } catch (error) {
      // The printer refuses the start, but may only be resting and go on with the cancelled print by itself.
      if (isCancelled && mayBeRefusal(error)) this.confirm(taskId);
      throw error;
    }
  }
}
