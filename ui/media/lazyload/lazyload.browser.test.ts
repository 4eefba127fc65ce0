/*
 * Runs lazy loading in a real browser, with data addresses in place of a server. Each test mounts
 * an image with the directive and waits until its `_lazy` state or `src` shows the result.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { h, ref, withDirectives } from 'vue';
import { mountForTest } from '../../mount-for-test';
import type { LazyElement } from './lazy-queue';
import { vLazy } from './lazyload';

/**
 * The id makes each address different. The cache of loaded images outlives a test, so a reused id
 * would skip the fetch.
 */
const picture = (id: number) =>
  `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" id="p${id}" width="9" height="9"/>`;

// Otherwise the spies on `window` would stay in place for later tests.
afterEach(() => vi.restoreAllMocks());

function lazyImage(src: string, attributes = {}) {
  const address = ref(src);
  const page = mountForTest({
    render: () =>
      withDirectives(h('img', { width: 20, height: 20, ...attributes }), [[vLazy, address.value]]),
  });
  return { ...page, address, image: page.find<LazyElement & HTMLImageElement>('img')! };
}

test('a broken address is fetched twice, then shows the error image and leaves no listener', async () => {
  const added = vi.spyOn(window, 'addEventListener');
  const removed = vi.spyOn(window, 'removeEventListener');
  const { image, unmount } = lazyImage('data:image/png,broken', { 'lazy-error': picture(1) });
  await vi.waitFor(() => expect(image._lazy!.state).toBe('error'));
  expect(image._lazy!.currentAttempt).toBe(2);
  expect(image.getAttribute('src')).toBe(picture(1));
  const scrolls = (spy: { mock: { calls: unknown[][] } }) =>
    spy.mock.calls.filter(([type]) => type === 'scroll');
  // One listener serves both attempts, and it goes when the queue is empty, before the element is
  // unmounted.
  expect(scrolls(added)).toHaveLength(1);
  expect(scrolls(removed)).toHaveLength(1);
  unmount();
});

test('an address that was loaded before shows without the loading image', async () => {
  const first = lazyImage(picture(2));
  await vi.waitFor(() => expect(first.image.getAttribute('src')).toBe(picture(2)));
  const second = lazyImage(picture(2));
  const shown = vi.spyOn(second.image, 'setAttribute');
  await vi.waitFor(() => expect(second.image._lazy!.state).toBe('success'));
  // The spy misses the blank image set on mounting. Without the cache, the loading image would
  // come first in this list.
  expect(shown.mock.calls).toEqual([['src', picture(2)]]);
  first.unmount();
  second.unmount();
});

test('an element loads once it comes into view; a new address starts it over', async () => {
  const { container, image, address, unmount } = lazyImage(picture(3));
  // This happens before the first check, which waits for `nextTick`, so the image is hidden by
  // then.
  container.style.display = 'none';
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(image._lazy!.state).toBe('pending');
  container.style.display = '';
  await vi.waitFor(() => expect(image._lazy!.state).toBe('success'));

  address.value = picture(4);
  await vi.waitFor(() => expect(image.getAttribute('src')).toBe(picture(4)));
  unmount();
});
