import { uuid } from '@/common/ids';
import type { KeyValueStorage } from '@/ext-framework/contract/app-context';

const KEY = 'macAddress';

/** The id by which all printers know this phone. It stays until the app is removed. */
export function readClientId(storage: KeyValueStorage): string {
  const known = storage.get<unknown>(KEY, '');
  if (typeof known === 'string' && known) return known;
  const id = uuid();
  storage.set(KEY, id);
  return id;
}
