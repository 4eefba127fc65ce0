/*
 * Keeps texts by key in the phone's store named 'secure-storage'. Writes go through `change`, not
 * directly to the data.
 */
import type { NativeService, PhoneContext } from '../service';

export function xsecureStorage(phone: PhoneContext): NativeService {
  const store = phone.store<Record<string, string>>('secure-storage', {});
  return {
    // An unknown key gives null, not undefined.
    getItem: ([key]: [string]) => store.data[key] ?? null,
    setItem: ([key, value]: [string, string]) => {
      store.change((data) => {
        data[key] = value;
      });
      return true;
    },
    removeItem: ([key]: [string]) => {
      store.change((data) => delete data[key]);
      return true;
    },
  };
}
