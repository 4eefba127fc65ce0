import { DatabasePatience } from '@/common/database-patience';

/** The phone's storage for secrets. */
export interface SecureStorage {
  getItem(key: string): Promise<unknown>;
  setItem(key: string, value: string): Promise<unknown>;
  removeItem(key: string): Promise<unknown>;
}

/** Returns undefined where the phone offers no such storage. */
export type SecureStorageSource = () => SecureStorage | undefined;

/**
 * Limits the wait for the phone's storage: it may never answer, while a user waits beside the machine for his connection.
 */
export function withPatience(storage: SecureStorage): SecureStorage {
  const patience = new DatabasePatience();
  return {
    getItem: (key) => patience.wait(() => storage.getItem(key)),
    setItem: (key, value) => patience.wait(() => storage.setItem(key, value)),
    removeItem: (key) => patience.wait(() => storage.removeItem(key)),
  };
}
