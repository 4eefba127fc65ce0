type StorageHost = { localStorage: Storage; prompt(text: string, value?: string): string | null };

/**
 * Replaces the page's key-value storage. Every change is also sent to the app, and missing values are read from it, because
 * iOS may delete the web view's own storage at any time. The page is blocked while it asks the app.
 */
export function hookLocalStorage(page: StorageHost = globalThis): void {
  const local = page.localStorage;
  const mirrored = {
    setItem(key: string, value: string): void {
      // Removed first: if the web view's storage is full and refuses the new value, the next start must ask the app and not
      // find the old value.
      local.removeItem(key);
      local.setItem(key, value);
      page.prompt(`app_setItem_${key}`, value);
    },
    getItem(key: string): string | null {
      const known = local.getItem(key);
      if (known !== null) return known;
      const restored = page.prompt(`app_getItem_${key}`);
      if (restored !== null) local.setItem(key, restored);
      return restored;
    },
    removeItem(key: string): void {
      local.removeItem(key);
      page.prompt(`app_removeItem_${key}`);
    },
    clear(): void {
      local.clear();
      page.prompt('app_clear');
    },
    key: (index: number) => local.key(index),
  };
  Object.defineProperty(page, 'localStorage', { value: mirrored, configurable: true });
}
