import { AsyncQueue } from './queue';

const KEY = Symbol.for('page-state');

const page = globalThis as { [KEY]?: Map<string, unknown> };

/**
 * State that the whole page shares. The host and each extension are built with a copy of every module of their
 * own, so a module's variable is one of several. Whoever asks first creates the state.
 */
export function pageState<T>(key: string, create: () => T): T {
  page[KEY] ??= new Map();
  if (!page[KEY].has(key)) page[KEY].set(key, create());
  return page[KEY].get(key) as T;
}

/** Tests that share this module leave each other no queue: it may wait for a clock that is gone. */
export function forgetQueues(): void {
  for (const [key, state] of page[KEY] ?? []) if (state instanceof AsyncQueue) page[KEY]!.delete(key);
}
