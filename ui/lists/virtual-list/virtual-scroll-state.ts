/*
 * Turns the scroll position of a container into the items to render, and moves that position on
 * request. A scroll event updates the offset once per frame, from which the visible range and its
 * items are computed. Sizes measured after rendering come back through updateItemSize, which
 * shifts the view if the item lies above it. A scroll to an index is first aimed by estimates and
 * corrected each time scrolling comes to rest. It has to be called within a Vue effect scope,
 * which cancels the pending frame when disposed.
 */
import { useTimeoutFn } from '@vueuse/core';
import { computed, nextTick, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue';
import { frameThrottle } from './frame-throttle';
import type { Direction } from './item-measurer';
import type { ItemSizeCache } from './item-size-cache';
import { EMPTY_RANGE, sizeStrategy, type VisibleRange } from './size-strategy';

export interface ScrollToIndexOptions {
  align?: 'start' | 'center' | 'end' | 'auto';
  smooth?: boolean;
  /** The distance from the item's start, in pixels. */
  offset?: number;
}

export interface VisibleItem<T> {
  item: T;
  index: number;
  key: PropertyKey;
}

const SCROLL_END_MS = 150;
const SMOOTH_SCROLL_MS = 1000;

/**
 * Items without an id are keyed by their index, so such a key belongs to the place and not to the
 * item.
 */
function getItemKey(item: unknown, index: number): PropertyKey {
  return ((item as { id?: PropertyKey } | null)?.id ?? index) as PropertyKey;
}

/** The scroll state of a list: which items are visible, and the functions to scroll to others. */
export function virtualScrollState<T>(options: {
  container: Readonly<Ref<HTMLElement | undefined>>;
  items: () => readonly T[];
  itemHeight: () => unknown;
  estimate: () => number;
  direction: () => Direction;
  buffer: () => number;
  isVirtual: () => boolean;
}) {
  const { container, items, buffer } = options;
  const count = () => items().length;
  const isHorizontal = () => options.direction() === 'horizontal';
  const scrollSide = () => (isHorizontal() ? 'scrollLeft' : 'scrollTop');

  const scrollOffset = ref(0);
  const clientSize = ref(0);
  /** The height of the content before the first item that scrolls with the list. */
  const headerSize = ref(0);
  const isScrolling = ref(false);
  const strategy = sizeStrategy({
    count,
    itemHeight: options.itemHeight,
    estimate: options.estimate,
    onReset: (former, fresh) => onReset(former, fresh),
  });

  const scrollEnd = useTimeoutFn(
    () => {
      isScrolling.value = false;
      // Items near the target have been rendered by now, so it can be computed again from better
      // sizes.
      approachAim();
    },
    SCROLL_END_MS,
    { immediate: false },
  );

  const visibleRange = computed<VisibleRange>(() => {
    if (count() === 0) return EMPTY_RANGE;
    if (!options.isVirtual()) {
      return { start: 0, end: count() - 1, offsetStart: 0, offsetEnd: strategy.getTotalSize };
    }
    // While the header is still in view the list counts as unscrolled: with a header of 100, a
    // scroll of 60 gives 0 and one of 250 gives 150.
    const listOffset = Math.max(0, scrollOffset.value - headerSize.value);
    return strategy.getVisibleRange(listOffset, clientSize.value, buffer());
  });

  const visibleItems = computed<VisibleItem<T>[]>(() => {
    const { start, end } = visibleRange.value;
    // The end of the range is inclusive, that of slice isn't.
    return items()
      .slice(start, end + 1)
      .map((item, at) => ({ item, index: start + at, key: getItemKey(item, start + at) }));
  });

  const handleScroll = frameThrottle(() => {
    // The container may have been removed between the event and the frame.
    if (!container.value) return;
    scrollOffset.value = container.value[scrollSide()];
    isScrolling.value = true;
    scrollEnd.start();
  });

  function updateClientSize(): void {
    const element = container.value;
    if (element) clientSize.value = isHorizontal() ? element.clientWidth : element.clientHeight;
  }

  // Content shorter than the view gives 0. It relies on current sizes, so it grows or shrinks as
  // items are measured.
  const maxOffset = () => Math.max(0, headerSize.value + strategy.getTotalSize - clientSize.value);

  /** The container's scroll behaviour before a smooth scroll was started. */
  let formerBehavior: string | undefined;
  const smoothWay = useTimeoutFn(endSmoothWay, SMOOTH_SCROLL_MS, { immediate: false });
  function endSmoothWay(): void {
    smoothWay.stop();
    // Undefined means that no smooth scroll has changed the style; any string, even an empty one,
    // is put back.
    if (formerBehavior !== undefined) container.value?.style.setProperty('scroll-behavior', formerBehavior);
    formerBehavior = undefined;
  }

  function scrollToOffset(offset: number, smooth = true): void {
    const element = container.value;
    if (!element) {
      // Before mounting, the call is repeated once after the next tick, and dropped if there is
      // still no container.
      void nextTick().then(() => container.value && scrollToOffset(offset, smooth));
      return;
    }
    const target = Math.max(0, Math.min(offset, maxOffset()));
    if (smooth && 'scrollBehavior' in element.style) {
      // A second smooth scroll may begin during the first. Keeping the value already stored
      // prevents 'smooth' itself from being restored later.
      formerBehavior ??= element.style.scrollBehavior;
      element.style.scrollBehavior = 'smooth';
      smoothWay.start();
      element[scrollSide()] = target;
      // Reads the position even if the browser sends no scroll event, for instance because it is
      // already at the target, so that scrollEnd runs and the aim is checked.
      requestAnimationFrame(() => requestAnimationFrame(() => handleScroll()));
    } else {
      // Must come before the assignment, or a smooth behaviour left on the element would animate
      // this jump.
      endSmoothWay();
      element[scrollSide()] = target;
      // Set at once, so the range for the new place is rendered without waiting for a scroll
      // event.
      scrollOffset.value = target;
      void nextTick(handleScroll);
    }
  }

  function offsetFor(
    index: number,
    { align = 'start', offset = 0 }: ScrollToIndexOptions,
  ): number | undefined {
    const start = headerSize.value + strategy.getItemOffset(index);
    const size = strategy.getItemSize(index);
    // The scroll position at which the item touches the end of the view. An item at 1000 of size
    // 60 in a view of 300 gives 760, so it is fully visible between 760 and 1000.
    const atEnd = start - clientSize.value + size;
    const isInView = start >= scrollOffset.value && atEnd <= scrollOffset.value;
    if (align === 'auto' && isInView) return undefined;
    // For the same item, 'center' gives 1000 - 150 + 30 = 880. With 'auto', a list scrolled to 500
    // goes to 760 and one scrolled to 1200 goes back to 1000, the shorter way in both cases.
    const aligned = {
      start,
      center: start - clientSize.value / 2 + size / 2,
      end: atEnd,
      auto: start >= scrollOffset.value ? atEnd : start,
    }[align];
    return Math.max(0, Math.min(aligned + offset, maxOffset()));
  }

  /**
   * The target of a scroll. Items are only measured when they are reached, so the first position may be wrong and is
   * corrected.
   */
  const aim = shallowRef<{ index: number; options: ScrollToIndexOptions }>();

  function approachAim(): void {
    if (!aim.value) return;
    const target = offsetFor(aim.value.index, aim.value.options);
    // A difference of one pixel counts as arrived, since browsers may round scroll positions.
    // Otherwise the jump below starts scrollEnd again, which leads back here until the target
    // holds.
    if (target === undefined || Math.abs(target - scrollOffset.value) <= 1) aim.value = undefined;
    else scrollToOffset(target, false);
  }

  function scrollToIndex(index: number, to: ScrollToIndexOptions = {}): void {
    // Written as a negation so that NaN is refused too.
    if (!container.value || !(index >= 0 && index < count())) return;
    const target = offsetFor(index, to);
    if (target === undefined) return;
    // The options are kept along with the index, because each correction computes the target anew
    // from them.
    aim.value = { index, options: to };
    scrollToOffset(target, to.smooth ?? true);
  }

  /** The position of the container before the items above have changed their size, and the sum of these changes. */
  let shift: { from: number; by: number } | undefined;

  /** When items above the visible part change their size, the visible items stay in place. */
  function shiftView(by: number): void {
    const element = container.value;
    // During a smooth scroll, writing the position would redirect the running animation.
    if (!element || by === 0 || smoothWay.isPending.value) return;
    // Changed at once, so that further items measured in the same tick are compared with the
    // shifted position.
    scrollOffset.value += by;
    if (shift) {
      shift.by += by;
      return;
    }
    // Later changes in this tick are added to the same shift. From 1000, items growing by 10 and
    // by 30 lead to a single write of 1040.
    shift = { from: element[scrollSide()], by };
    void nextTick().then(() => {
      // Written after the tick, when the content has its new length. Starting from the stored
      // position ignores any move the browser has made in the meantime.
      element[scrollSide()] = shift!.from + shift!.by;
      shift = undefined;
    });
  }

  function updateItemSize(index: number, size: number): void {
    // Size and end have to be read before the update, which changes both.
    const former = strategy.getItemSize(index);
    const end = headerSize.value + strategy.getItemOffset(index) + former;
    // An item ending at 450 is above a view that starts at 450; growing from 50 to 80, it shifts
    // the view by 30. One that is partly visible shifts nothing.
    const isAbove = end <= scrollOffset.value;
    if (strategy.updateItemSize(index, size) && isAbove) shiftView(size - former);
  }

  /** With a new number of items, all sizes are estimates again. */
  function onReset(former: ItemSizeCache, fresh: ItemSizeCache): void {
    const listOffset = scrollOffset.value - headerSize.value;
    if (listOffset <= 0) return;
    // The search finds the next item to begin, so one step back gives the item at the start of the
    // view. With sizes of 50 and an offset of 120, findIndex(121) is 3 and the result 2.
    const index = Math.max(0, former.findIndex(listOffset + 1) - 1);
    const [before, after] = [former.get(index), fresh.get(index)];
    // If the list has become too short for this item, there is nothing to hold on to and the
    // position is left alone.
    if (before && after) shiftView(after.offset - before.offset);
  }

  // The same index may now stand for another item, so a running correction ends.
  watch(count, () => {
    aim.value = undefined;
  });
  onScopeDispose(handleScroll.cancel);

  return {
    scrollOffset,
    clientSize,
    headerSize,
    isScrolling,
    visibleRange,
    visibleItems,
    offsetY: computed(() => visibleRange.value.offsetStart),
    strategy,
    handleScroll,
    updateClientSize,
    updateItemSize,
    scrollToIndex,
    scrollToOffset(offset: number, smooth = true): void {
      aim.value = undefined;
      scrollToOffset(offset, smooth);
    },
    scrollToTop(smooth = true): void {
      // The aim is set only for a list with items. Its negative offset cancels the header, so the
      // corrections lead to 0 and not to the start of the first item.
      scrollToOffset(0, smooth);
      if (count() > 0) aim.value = { index: 0, options: { offset: -headerSize.value } };
    },
    // For an empty list the index is -1, which scrollToIndex ignores.
    scrollToBottom: (smooth = true) => scrollToIndex(count() - 1, { align: 'end', smooth }),
    /** The user scrolls, so a running scroll to an item ends. */
    interrupt(): void {
      aim.value = undefined;
    },
    getScrollEvent: () => ({
      scrollOffset: scrollOffset.value,
      scrollSize: strategy.getTotalSize,
      clientSize: clientSize.value,
      isScrolling: isScrolling.value,
    }),
    forceUpdate: strategy.recalculate,
    forceUpdateItem(index: number): void {
      for (const element of container.value?.querySelectorAll<HTMLElement>(`[data-index="${index}"]`) ?? []) {
        const size = isHorizontal() ? element.clientWidth : element.clientHeight;
        // Hidden elements measure 0 and keep their former size. The update goes straight to the
        // strategy, so the view isn't shifted.
        if (size > 0) strategy.updateItemSize(index, size);
      }
    },
  };
}
