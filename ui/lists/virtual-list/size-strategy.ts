/*
 * Answers where items stand and which of them to render, in one of two ways. With a fixed height,
 * plain multiplication and division are enough; otherwise an ItemSizeCache holds measured sizes
 * and uses the estimate for the rest. The cache is a plain object that Vue can't track, so each
 * effective update raises a counter that the readers depend on. A new count or estimate replaces
 * the whole cache.
 */
import { computed, shallowRef, watch } from 'vue';
import { ItemSizeCache } from './item-size-cache';

/** The first and the last item to render, and the start and the end of the rendered block. */
export interface VisibleRange {
  start: number;
  end: number;
  offsetStart: number;
  offsetEnd: number;
}

export const EMPTY_RANGE: VisibleRange = { start: 0, end: 0, offsetStart: 0, offsetEnd: 0 };

export interface SizeSource {
  count: () => number;
  /** A number is the size of every item. Otherwise the items are measured. */
  itemHeight: () => unknown;
  estimate: () => number;
  /** Called when all measured sizes are reset. */
  onReset?: (former: ItemSizeCache, fresh: ItemSizeCache) => void;
}

/** The positions of the items. They are reactive, so effects follow every new size. */
export function sizeStrategy({ count, itemHeight, estimate, onReset }: SizeSource) {
  const fixedSize = computed(() => {
    const height = itemHeight();
    return typeof height === 'number' && height > 0 ? height : undefined;
  });
  const cache = shallowRef(new ItemSizeCache(estimate()));
  const changes = shallowRef(0);
  const current = () => {
    // Reading the counter makes the calling effect depend on changes inside the cache, which keeps
    // its identity when a size is set.
    void changes.value;
    return cache.value;
  };

  function initPositions(): void {
    const fresh = new ItemSizeCache(estimate());
    fresh.init(count());
    const former = cache.value;
    cache.value = fresh;
    // On the first, immediate run the former cache is still empty, so nobody is told of a reset.
    if (former.getCount() > 0 && fixedSize.value === undefined) onReset?.(former, fresh);
  }
  // Being synchronous, this leaves no moment in which the count is new but the cache still has the
  // old length.
  watch([count, estimate], initPositions, { immediate: true, flush: 'sync' });

  function noteChange(hasChanged: boolean): boolean {
    if (hasChanged) changes.value += 1;
    return hasChanged;
  }

  const getItemOffset = (index: number) =>
    fixedSize.value === undefined ? (current().get(index)?.offset ?? 0) : index * fixedSize.value;
  const getItemSize = (index: number) => fixedSize.value ?? current().get(index)?.size ?? estimate();
  // The two ways differ inside an item. With sizes of 50 and an offset of 60, the fixed way gives
  // item 1, which covers it, and the cache gives item 2, the next to begin.
  const findIndex = (offset: number) =>
    fixedSize.value === undefined ? current().findIndex(offset) : Math.floor(offset / fixedSize.value);

  /** The last item in view, counted from the first one. */
  function lastInView(first: number, scrollOffset: number, clientSize: number): number {
    // May lie beyond the last item; getVisibleRange limits it.
    if (fixedSize.value !== undefined) return Math.ceil((scrollOffset + clientSize) / fixedSize.value);
    let sum = 0;
    for (let index = first; index < count(); index++) {
      sum += getItemSize(index);
      // With items of 50 and a view of 400, the sum is reached at the eighth item, so first + 7 is
      // returned. An item that fills the view alone doesn't count; the estimate below then
      // decides.
      if (sum >= clientSize && index > first) return index;
      if (sum >= clientSize) break;
    }
    return first + Math.ceil(clientSize / estimate());
  }

  function getVisibleRange(scrollOffset: number, clientSize: number, buffer: number): VisibleRange {
    // Without items, lastIndex would be -1 and the limits below would give a negative start.
    if (count() === 0) return EMPTY_RANGE;
    const lastIndex = count() - 1;
    const first = findIndex(scrollOffset);
    const start = Math.min(lastIndex, Math.max(0, first - buffer));
    const end = Math.min(lastIndex, lastInView(first, scrollOffset, clientSize) + buffer);
    return {
      start,
      end,
      offsetStart: getItemOffset(start),
      offsetEnd: getItemOffset(end) + getItemSize(end),
    };
  }

  return {
    get isFixed() {
      return fixedSize.value !== undefined;
    },
    get getTotalSize() {
      return fixedSize.value === undefined ? current().getTotalSize() : count() * fixedSize.value;
    },
    initPositions,
    updateItemSize: (index: number, size: number) =>
      fixedSize.value === undefined && noteChange(cache.value.update(index, size)),
    // However many sizes differ, the counter rises once, so effects are triggered once per batch.
    batchUpdateItemSizes: (sizes: readonly { index: number; size: number }[]) =>
      fixedSize.value === undefined && noteChange(cache.value.batchUpdate(sizes)),
    getItemOffset,
    getItemSize,
    getAllPositions: () =>
      Array.from({ length: count() }, (_, index) => ({
        index,
        offset: getItemOffset(index),
        size: getItemSize(index),
      })),
    getVisibleRange,
    findIndex,
    recalculate() {
      cache.value.recalculate();
      noteChange(true);
    },
    clear() {
      cache.value.clear();
      noteChange(true);
    },
  };
}
