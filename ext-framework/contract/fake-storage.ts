import type { KeyValueStorage } from './app-context';

/** For tests. What it has `stored` outlasts the app: given to the next storage, it is that of the same phone. */
export function createFakeStorage(stored = new Map<string, unknown>()): KeyValueStorage {
  return {
    get: <T>(name: string, fallback?: T) => (stored.get(name) ?? fallback) as T,
    set: (name, value) => void stored.set(name, structuredClone(value)),
    remove: (name) => void stored.delete(name),
  };
}
