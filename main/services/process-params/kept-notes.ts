import { BrowserStore, settle } from '@/common/browser-store';
import { dropOlderOfRefused } from '../refused-storage';
import { storage } from './prefixed-storage';

const DATABASE = 'kept_notes';
const STORE = 'notes';
/** How many notes were ever written, in the storage as in the database: whichever has more of them is newer. */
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
 * Belongs to the start. A web view writes its storage down seconds later, or minutes: when the phone kills the app, the
 * last notes of the extensions are lost, such as that of an alarm that is off. So they also lie in the browser's database.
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
    // Behind the note: one without the other must not pass for the newest.
    local.setItem(countKey, String(count));
    store
      .request('readwrite', (notes) => notes.put({ key, text, count }))
      // A full storage may have taken the count alone.
      .then(() => dropOlderOfRefused(local, key))
      .catch(() => undefined);
  };
}
