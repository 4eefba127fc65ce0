/** The phone's storage for secrets. */
export interface SecureStorage {
  getItem(key: string): Promise<unknown>;
  setItem(key: string, value: string): Promise<unknown>;
  removeItem(key: string): Promise<unknown>;
}

/** Gives nothing where the phone offers no such storage. */
export type SecureStorageSource = () => SecureStorage | undefined;
