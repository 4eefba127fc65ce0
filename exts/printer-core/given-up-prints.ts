import { hasPassed } from '@/common/timing';
import { mayBeRefusal } from '@/ext-framework/core/errors/order-failures';
import { StoredRecords } from './stored-records';

/** So long counts what the app has last known of a print. Later its user has seen it go on, and let it. */
export const REMEMBERED_MS = 600_000;

/**
 * Prints that the user has cancelled. Between two steps a printer may know neither of its print nor of the cancel, and the
 * app may be closed before the next one.
 */
export class GivenUpPrints {
  private readonly kept: StoredRecords<{ id: string; since: number }>;
  /** Not confirmed yet. Who has begun them sees to them as long as this app runs. */
  private readonly open = new Set<string>();

  constructor(ext: ConstructorParameters<typeof StoredRecords>[0]) {
    this.kept = new StoredRecords(ext, 'givenUpPrints');
  }

  has(taskId: string): boolean {
    const isMeant = this.kept.all.some(({ id, since }) => id === taskId && !hasPassed(REMEMBERED_MS, since));
    return isMeant && !this.open.has(taskId);
  }

  /** Kept from the tap on, for the next start of the app: this one may be closed ahead of the answer. */
  begin(taskId: string): void {
    for (const { id, since } of this.kept.all) if (hasPassed(REMEMBERED_MS, since)) this.kept.remove(id);
    this.open.add(taskId);
    this.kept.put({ id: taskId, since: Date.now() });
  }

  /** The user was told that it is cancelled. */
  confirm(taskId: string): void {
    this.open.delete(taskId);
    this.kept.put({ id: taskId, since: Date.now() });
  }

  forget(taskId: string): void {
    this.open.delete(taskId);
    this.kept.remove(taskId);
  }

  /** For a print whose cancel has failed before, and that is wanted now. */
  async start<T>(taskId: string, order: () => Promise<T>): Promise<T> {
    const isCancelled = this.has(taskId);
    this.forget(taskId);
    try {
      return await order();
    } catch (error) {
      // The printer may only rest, and go on by itself.
      if (isCancelled && mayBeRefusal(error)) this.confirm(taskId);
      throw error;
    }
  }
}
