import { AsyncQueue } from './queue';

const KEY = Symbol.for('page-state');

const page = globalThis as { [KEY]?: Map<string, unknown> };

/**
 * State that is shared by the whole page. The host and each extension have their own copy of every module, so a module's
 * variables aren't shared. The first caller creates the state.
 */
export function pageState<T>(key: string, create: () => T): T {
  page[KEY] ??= new Map();
  if (!page[KEY].has(key)) page[KEY].set(key, create());
  return page[KEY].get(key) as T;
}

/** For tests: removes all queues, as they may wait for a fake clock that no longer exists. */
export function forgetQueues(): void {
  for (const [key, state] of page[KEY] ?? []) if (state instanceof AsyncQueue) page[KEY]!.delete(key);
}
