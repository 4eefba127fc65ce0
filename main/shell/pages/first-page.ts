import type { Router } from 'vue-router';

/** Settles once the first page is drawn, or can't be loaded: what it does without may follow. */
export function firstPage(router: Router): Promise<void> {
  return new Promise((resolve) => {
    router.afterEach((_to, _from, failure) => {
      if (!failure) setTimeout(resolve);
    });
    router.onError(() => resolve());
  });
}
