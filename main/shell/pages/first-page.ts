import type { Router } from 'vue-router';

/** Settles when the first page is drawn, or can't be loaded. After that, the rest can be loaded. */
export function firstPage(router: Router): Promise<void> {
  return new Promise((resolve) => {
    router.afterEach((_to, _from, failure) => {
      if (!failure) setTimeout(resolve);
    });
    router.onError(() => resolve());
  });
}
