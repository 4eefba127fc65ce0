import type { KeyValueStorage } from '../../contract/app-context';

const memories = new WeakMap<KeyValueStorage, Map<string, unknown>>();

/** By the keys of the storage, and like it one for all machines. What a full phone refuses to store counts all the same. */
export function memoryBeside<T>(storage: KeyValueStorage): Map<string, T> {
  const memory = memories.get(storage) ?? new Map<string, unknown>();
  memories.set(storage, memory);
  return memory as Map<string, T>;
}
