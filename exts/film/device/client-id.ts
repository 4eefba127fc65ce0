import { uuid } from '@/common/ids';
import type { KeyValueStorage } from '@/ext-framework/contract/app-context';

const KEY = 'macAddress';

/** By which all printers know this phone, for as long as the app stays installed. */
export function readClientId(storage: KeyValueStorage): string {
  const known = storage.get<unknown>(KEY, '');
  if (typeof known === 'string' && known) return known;
  const id = uuid();
  storage.set(KEY, id);
  return id;
}
