import type { KeyValueStorage } from '@/ext-framework/contract/app-context';

interface Options {
  prefixKey?: string;
  storage?: Pick<Storage, 'getItem' | 'setItem' | 'removeItem' | 'clear'>;
}

const THIRTY_DAYS = 60 * 60 * 24 * 30;

/** Key-value storage for any JSON value. Keys are in upper case and have a prefix. Cookies use the same keys. */
export class PrefixedStorage implements KeyValueStorage {
  readonly prefixKey: string;
  readonly storage: NonNullable<Options['storage']>;
  onSet?: (key: string, text: string) => void;

  constructor({ prefixKey = '', storage = localStorage }: Options = {}) {
    this.prefixKey = prefixKey;
    this.storage = storage;
  }

  getKey(name: string): string {
    return (this.prefixKey + name).toUpperCase();
  }

  set(name: string, value: unknown): void {
    const key = this.getKey(name);
    const text = JSON.stringify(value);
    this.storage.setItem(key, text);
    this.onSet?.(key, text);
  }

  /** Returns the fallback if the value is missing or not JSON. */
  get<T = unknown>(name: string, fallback: T = null as T): T {
    try {
      return JSON.parse(this.storage.getItem(this.getKey(name)) || '');
    } catch {
      return fallback;
    }
  }

  remove(name: string): void {
    const key = this.getKey(name);
    this.storage.removeItem(key);
    // A listener that keeps a copy would otherwise restore the value.
    this.onSet?.(key, '');
  }

  /** Clears the whole storage, including the keys with other prefixes. */
  clear(): void {
    this.storage.clear();
  }

  /** `maxAge` is in seconds. */
  setCookie(name: string, value: string | number, maxAge = THIRTY_DAYS): void {
    writeCookie(`${this.getKey(name)}=${value}; Max-Age=${maxAge}`);
  }

  getCookie(name: string): string {
    const start = `${this.getKey(name)}=`;
    const cookie = document.cookie.split('; ').find((text) => text.startsWith(start));
    return cookie?.slice(start.length) ?? '';
  }

  removeCookie(name: string): void {
    this.setCookie(name, 1, -1);
  }

  clearCookie(): void {
    for (const cookie of document.cookie.split('; ')) {
      writeCookie(`${cookie.split('=')[0]}=; Max-Age=0`);
    }
  }
}

function writeCookie(text: string): void {
  // biome-ignore lint/suspicious/noDocumentCookie: web views have no cookie store
  document.cookie = text;
}

let shared: PrefixedStorage | undefined;

/** The storage that all extensions share. */
export function storage(): PrefixedStorage {
  shared ??= new PrefixedStorage();
  return shared;
}
