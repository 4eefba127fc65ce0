import type { Logger } from '@/common/log';

/** The listeners for one kind of change. If one throws, the others aren't called, and the caller gets the error. */
export class Listeners<A extends unknown[]> {
  private readonly listeners = new Set<(...args: A) => void>();

  constructor(
    private readonly name: string,
    private readonly logger?: Logger,
  ) {}

  /** Calls the listener at once. Answers a function that removes it. */
  add(listener: (...args: A) => void, ...current: A): () => void {
    this.listeners.add(listener);
    listener(...current);
    return () => this.listeners.delete(listener);
  }

  notify(...args: A): void {
    for (const listener of this.listeners) {
      try {
        listener(...args);
      } catch (error) {
        this.logger?.error(`notify${this.name}Listeners error`, error, listener, ...args);
        throw error;
      }
    }
  }

  clear(): void {
    this.listeners.clear();
  }
}
