type StorageHost = { localStorage: Storage; prompt(text: string, value?: string): string | null };

/**
 * Replaces the page's key-value storage by one that tells the app every change, and asks the app for what
 * is missing: iOS may drop the web view's own storage at any time. The page stands still while it asks.
 */
export function hookLocalStorage(page: StorageHost = globalThis): void {
  const local = page.localStorage;
  const mirrored = {
    setItem(key: string, value: string): void {
      // Where a full web view refuses the new one, the next start must ask the app, and not find the old one.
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
