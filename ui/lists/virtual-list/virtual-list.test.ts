/*
 * Checks the arithmetic behind the list without mounting a component: offsets in the size cache,
 * visible ranges, resets, and the places of dragged items. Plain getters and literal values stand
 * in for props and layout, so each expected number can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { ref } from 'vue';
import { dropIndexAt, idleDrag, slideOf } from './drag/drag-state';
import { ItemSizeCache } from './item-size-cache';
import { sizeStrategy } from './size-strategy';

test('offsets follow every measured size', () => {
  const cache = new ItemSizeCache(50);
  cache.init(1000);
  // A plain array serves as the model; summing it up gives the offsets that the cache must
  // reproduce.
  const sizes = Array.from({ length: 1000 }, () => 50);
  // Item 1 is set twice, so its second change has to be counted from 80 and not from the estimate.
  for (const [index, size] of [
    [1, 80],
    [999, 10],
    [400, 20],
    [1, 30],
    [0, 50.5],
  ] as const) {
    cache.update(index, size);
    sizes[index] = size;
  }
  let offset = 0;
  for (const [index, size] of sizes.entries()) {
    expect(cache.get(index)).toEqual({ index, offset, size });
    expect(cache.findIndex(offset)).toBe(index);
    // Just past the start of an item the next one is found, except at the end, where the last
    // index remains.
    expect(cache.findIndex(offset + 0.1)).toBe(Math.min(index + 1, 999));
    offset += size;
  }
  expect(cache.getTotalSize()).toBe(offset);
  // An index out of range and an unchanged size both report that nothing changed.
  expect([cache.update(1000, 1), cache.update(400, 20)]).toEqual([false, false]);
});

// In the second row, 1000 / 40 = 25 less a buffer of 5 gives the start, and 1400 / 40 = 35 plus 5
// the end. Item 40 ends at 41 * 40 = 1640.
test.each([
  { fixed: 40, scrolled: 0, expected: { start: 0, end: 15, offsetStart: 0, offsetEnd: 640 } },
  { fixed: 40, scrolled: 1000, expected: { start: 20, end: 40, offsetStart: 800, offsetEnd: 1640 } },
  { fixed: 40, scrolled: 39_600, expected: { start: 985, end: 999, offsetStart: 39_400, offsetEnd: 40_000 } },
  { fixed: undefined, scrolled: 0, expected: { start: 0, end: 12, offsetStart: 0, offsetEnd: 650 } },
])('the range at $scrolled with height $fixed', ({ fixed, scrolled, expected }) => {
  const strategy = sizeStrategy({ count: () => 1000, itemHeight: () => fixed, estimate: () => 50 });
  expect(strategy.getVisibleRange(scrolled, 400, 5)).toEqual(expected);
});

test('another number of items forgets the measured sizes, and says so', () => {
  const count = ref(3);
  const resets: number[] = [];
  const strategy = sizeStrategy({
    count: () => count.value,
    itemHeight: () => undefined,
    estimate: () => 50,
    onReset: (former, fresh) => resets.push(former.getTotalSize(), fresh.getTotalSize()),
  });
  strategy.updateItemSize(1, 80);
  expect([strategy.getItemOffset(2), strategy.getTotalSize]).toEqual([130, 180]);
  count.value = 4;
  // No tick is awaited, as the reset is synchronous. The former total is 50 + 80 + 50, the fresh
  // one 4 * 50.
  expect([strategy.getTotalSize, resets]).toEqual([200, [180, 200]]);
});

// Item 3 has its centre at 175. A pointer at 176 has passed it and one at 174 hasn't; 180 is only
// 5 past it, which a threshold of 10 doesn't accept.
test.each([
  { y: 176, from: 2, threshold: 0, expected: 3 },
  { y: 174, from: 2, threshold: 0, expected: 2 },
  { y: 180, from: 2, threshold: 10, expected: 2 },
  { y: 1000, from: 2, threshold: 0, expected: 9 },
  { y: 20, from: 2, threshold: 0, expected: 0 },
])('a pointer at $y takes the place of item $expected', ({ y, from, threshold, expected }) => {
  const centreOf = (index: number) => index * 50 + 25;
  expect(dropIndexAt(y, from, { range: { start: 0, end: 9 }, threshold, centreOf })).toBe(expected);
});

test('the items between make way', () => {
  const drag = { ...idleDrag(), dragging: true, dragItemHeight: 30 };
  const slides = (dragIndex: number, dropIndex: number) =>
    [0, 1, 2, 3].map((index) => slideOf(index, { ...drag, dragIndex, dropIndex }));
  // Items 1 and 2 give way by the dragged height of 30, upwards when the item comes from before
  // them and downwards when it comes from behind.
  expect(slides(0, 2)).toEqual([0, -30, -30, 0]);
  expect(slides(3, 1)).toEqual([0, 30, 30, 0]);
});
