import type { KeyValueStorage } from './app-context';

/** For tests. `stored` outlasts the app: pass it to the next storage to restart the app on the same phone. */
export function createFakeStorage(stored = new Map<string, unknown>()): KeyValueStorage {
  return {
    get: <T>(name: string, fallback?: T) => (stored.get(name) ?? fallback) as T,
    set: (name, value) => void stored.set(name, structuredClone(value)),
    remove: (name) => void stored.delete(name),
  };
}
