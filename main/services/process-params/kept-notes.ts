import { BrowserStore, settle } from '@/common/browser-store';
import { dropOlderOfRefused } from '../refused-storage';
import { storage } from './prefixed-storage';

const DATABASE = 'kept_notes';
const STORE = 'notes';
/** Counts all notes ever written, both in the storage and in the database. The one with the higher count is newer. */
const COUNT = 'noteCount';

interface Note {
  key: string;
  text: string;
  count: number;
}

const store = new BrowserStore(STORE, () => {
  const request = indexedDB.open(DATABASE, 1);
  request.onupgradeneeded = () => request.result.createObjectStore(STORE, { keyPath: 'key' });
  return settle(request);
});

/**
 * To be called at the start. A web view may write its storage to disk only minutes later. If the phone kills the app before
 * that, the last notes of the extensions would be lost, such as the note that an alarm is off. So they are also kept in the
 * browser's database.
 */
export async function keepNotes(): Promise<void> {
  const shared = storage();
  const { storage: local } = shared;
  const countKey = shared.getKey(COUNT);
  const known = Number(local.getItem(countKey));
  const kept = await store.request<Note[]>('readonly', (notes) => notes.getAll()).catch(() => []);
  const isLost = ({ key, count }: Note) => count > known || local.getItem(key) === null;
  for (const note of kept) if (isLost(note)) local.setItem(note.key, note.text);
  let last = Math.max(known, ...kept.map(({ count }) => count));
  shared.onSet = (key, text) => {
    const count = ++last;
    // Written after the note: if only one of the two is stored, it must not count as the newest.
    local.setItem(countKey, String(count));
    store
      .request('readwrite', (notes) => notes.put({ key, text, count }))
      // If the storage was full, it may have stored only the count.
      .then(() => dropOlderOfRefused(local, key))
      .catch(() => undefined);
  };
}
