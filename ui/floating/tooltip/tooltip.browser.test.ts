/*
 * Touches three elements under a fake clock and checks that only the one still held, and not
 * switched off by `show: false`, gets a bubble, which then follows its text until the finger
 * lifts.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { h, nextTick, ref, withDirectives } from 'vue';
import { mountForTest } from '../../mount-for-test';
import { vTooltip } from './tooltip-directive';

const bubbles = () => [...document.querySelectorAll('.ovd-tooltip')].map((bubble) => bubble.textContent);

test('a bubble shows as plain text while a finger rests on its element, whatever happens to another one', async () => {
  const text = ref('<b>Speed</b>');
  const hidden = ref(false);
  const pressTime = 500;
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const page = mountForTest({
    render: () => [
      withDirectives(h('p', { id: 'a' }, 'a'), [[vTooltip, { content: text.value, pressTime }]]),
      hidden.value
        ? null
        : withDirectives(h('p', { id: 'b' }, 'b'), [[vTooltip, { content: 'b', pressTime }]]),
      withDirectives(h('p', { id: 'c' }, 'c'), [[vTooltip, { content: 'c', pressTime, show: false }]]),
    ],
  });
  const touch = (id: string, type: string) => page.find(`#${id}`)!.dispatchEvent(new TouchEvent(type));

  for (const id of ['a', 'b', 'c']) touch(id, 'touchstart');
  touch('b', 'touchend');
  hidden.value = true;
  // The clock stops at 499 of 500 ms, and only the tick after it takes `b` off the page, so `a` is
  // rendered again in mid-press.
  vi.advanceTimersByTime(pressTime - 1);
  await nextTick();
  expect(bubbles()).toEqual([]);
  // With fake timers, `waitFor` itself moves the clock on between tries. Text parsed as HTML would
  // read `Speed` here.
  await vi.waitFor(() => expect(bubbles()).toEqual(['<b>Speed</b>']));

  text.value = 'Power';
  await nextTick();
  expect(bubbles()).toEqual(['Power']);
  touch('a', 'touchend');
  expect(bubbles()).toEqual([]);
  page.unmount();
});
