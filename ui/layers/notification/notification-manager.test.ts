/*
 * Checks the manager's timing and list rules on a fake clock, and the pile's geometry with plain
 * numbers, without rendering a component. Each manager test creates its own manager, so neither
 * cards nor listeners carry over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { NotificationManager } from './notification-manager';
import { getAnimStates } from './stack-layout';

// Must come before `add`, which calls `setTimeout`.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const contents = (manager: NotificationManager) => manager.getNotifications().map(({ content }) => content);

test('all stacked notifications leave with the timer of the first; the next one gets a fresh timer', () => {
  const manager = new NotificationManager();
  for (const content of ['a', 'b', 'c']) {
    manager.add({ content });
    vi.advanceTimersByTime(1000);
  }
  expect(contents(manager)).toEqual(['a', 'b', 'c']);
  // The timer began with 'a': 3 × 1000 + 2000 = 5000 ms. So 'c' leaves after only 3000 ms.
  vi.advanceTimersByTime(2000);
  expect(contents(manager)).toEqual([]);

  manager.add({ content: 'd' });
  // One millisecond short of the full 5000 that 'd' gets.
  vi.advanceTimersByTime(4999);
  expect(contents(manager)).toEqual(['d']);
});

test('the expanded list outlives the timer, and closing it leaves what arrived meanwhile', () => {
  const manager = new NotificationManager();
  manager.add({ content: 'a' });
  manager.enterMask();
  // The timer removes stacked cards only, and 'a' is masked by now. 'b' arrives as stacked, so
  // `closeMask` spares it.
  vi.advanceTimersByTime(5000);
  manager.add({ content: 'b' });
  expect(contents(manager)).toEqual(['a', 'b']);
  manager.closeMask();
  expect(contents(manager)).toEqual(['b']);
});

test('the dark ground of the expanded list goes with its last card', () => {
  const manager = new NotificationManager();
  const cards = [manager.add({}), manager.add({})];
  manager.enterMask();
  // After the first close a masked card is still left. After the second there is none.
  const seen = cards.map((card) => {
    card.close();
    return manager.isMaskVisible();
  });
  expect(seen).toEqual([true, false]);
});

test('an unknown id changes nothing, and unsubscribed listeners hear nothing', () => {
  const manager = new NotificationManager();
  const listener = vi.fn();
  const unsubscribe = manager.subscribe(listener);
  manager.remove('nobody');
  expect(listener).not.toHaveBeenCalled();
  const { close } = manager.add({});
  unsubscribe();
  close();
  // The one call comes from `add`.
  expect(listener).toHaveBeenCalledTimes(1);
});

test('the pile shows the last three cards, each older one narrower and 8 px lower', () => {
  const heights = new Map(['a', 'b', 'c', 'd'].map((id) => [id, 50]));
  const states = getAnimStates(['a', 'b', 'c', 'd'], heights, 84);
  expect([...states.keys()]).toEqual(['b', 'c', 'd']);
  expect(states.get('d')).toEqual({ top: 84, scaleX: 1, scaleY: 1, zIndex: 110000, opacity: 1 });

  // With height 50, 'c' gets scaleY 58 / 50 - 0.08 = 1.08 and top 84 + 50 - 54 + 8 = 88. Its lower
  // edge is 142, against 134 for 'd'.
  const lowerEdge = (id: string) => states.get(id)!.top + 50 * states.get(id)!.scaleY;
  expect(lowerEdge('c') - lowerEdge('d')).toBeCloseTo(8);
  expect(lowerEdge('b') - lowerEdge('c')).toBeCloseTo(8);
  expect(states.get('b')).toMatchObject({ scaleX: 0.95 ** 2, zIndex: 109998 });
});

test('a new card waits above the screen; one without a height yet has a place all the same', () => {
  const enterPhase = { entering: new Set(['b']), previousTops: new Map([['a', 84]]) };
  // Without heights the division is skipped, so scaleY stays 1.
  const states = getAnimStates(['a', 'b'], new Map(), 84, enterPhase);
  expect(states.get('b')).toMatchObject({ top: -200, opacity: 0 });
  expect(states.get('a')).toMatchObject({ top: 84, scaleY: 1 });
});
