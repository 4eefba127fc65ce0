/*
 * Lets a loader fail twice, once in advance and once during rendering, and expects the third call
 * to supply the component.
 */
import { expect, test, vi } from 'vitest';
import { type Component, h } from 'vue';
import { renderToString } from 'vue/server-renderer';
import { loadLater, loadRest } from './load-later';

test('a component that could not be loaded in advance is loaded when it is needed, with a second try', async () => {
  vi.useFakeTimers();
  const missing = new Error('the file can’t be had now');
  const load = vi.fn(async (): Promise<Component> => () => h('p', 'Flames!'));
  load.mockRejectedValueOnce(missing).mockRejectedValueOnce(missing);
  const component = loadLater('warning', load);
  await loadRest();
  // Not awaited yet: the render can't finish before the fake clock has moved on to the second try.
  const shown = renderToString(h(component));
  await vi.advanceTimersByTimeAsync(1000);
  expect(await shown).toBe('<p>Flames!</p>');
  vi.useRealTimers();
});
