/**
 * If the web view refuses to store a value, or storage is switched off, the value is kept until the page is closed. This
 * must be imported first, because other modules read the storage while they load.
 */
const { getItem, setItem, removeItem, clear } = Storage.prototype;
const refused = new WeakMap<Storage, Map<string, string>>();

function refusedOf(storage: Storage): Map<string, string> {
  const items = refused.get(storage) ?? new Map<string, string>();
  refused.set(storage, items);
  return items;
}

function attempt<T>(operation: () => T): T | undefined {
  try {
    return operation();
  } catch {
    return undefined;
  }
}

/**
 * For values that are also stored elsewhere: if the new value was refused here, the old one must go, or the next start would
 * use it.
 */
export function dropOlderOfRefused(storage: object, key: string): void {
  if (refused.get(storage as Storage)?.has(key)) attempt(() => removeItem.call(storage, key));
}

Object.assign(Storage.prototype, {
  getItem(this: Storage, key: string): string | null {
    return refusedOf(this).get(String(key)) ?? attempt(() => getItem.call(this, key)) ?? null;
  },
  setItem(this: Storage, key: string, value: string): void {
    const items = refusedOf(this);
    try {
      setItem.call(this, key, value);
      items.delete(String(key));
    } catch {
      items.set(String(key), String(value));
    }
  },
  removeItem(this: Storage, key: string): void {
    refusedOf(this).delete(String(key));
    attempt(() => removeItem.call(this, key));
  },
  clear(this: Storage): void {
    refusedOf(this).clear();
    attempt(() => clear.call(this));
  },
});

for (const name of ['localStorage', 'sessionStorage'] as const) {
  if (attempt(() => globalThis[name])) continue;
  Object.defineProperty(globalThis, name, { value: Object.create(Storage.prototype), configurable: true });
}
