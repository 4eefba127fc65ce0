import type { KeyValueStorage } from '../../contract/app-context';

const memories = new WeakMap<KeyValueStorage, Map<string, unknown>>();

/**
 * A memory with the same keys as the storage, shared by all machines like the storage. It keeps values that a full phone
 * can't store.
 */
export function memoryBeside<T>(storage: KeyValueStorage): Map<string, T> {
  const memory = memories.get(storage) ?? new Map<string, unknown>();
  memories.set(storage, memory);
  return memory as Map<string, T>;
}
