import { useResizeObserver } from '@vueuse/core';
import { computed, type Ref, ref } from 'vue';
import { listenOn } from '../../foundation/dom-events';

export interface VirtualRow {
  index: number;
  start: number;
  size: number;
}

/** The factor from layout pixels, for a root font of 16 pixels, to those of this page. */
export function rootScale(): number {
  return Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / 16 || 1;
}

/**
 * The visible rows of a container whose rows have known positions, in pixels for a root font of 16 pixels. `offsetOf` is the
 * start of a row, or for an index equal to the count the end of the last one.
 */
export function useVirtualRows(options: {
  container: Readonly<Ref<HTMLElement | undefined>>;
  count: () => number;
  offsetOf: (index: number) => number;
  overscan: number;
  /** The height of the space before the first row. */
  room?: () => number;
  initialOffset?: number;
}) {
  const { container, count, offsetOf, overscan } = options;
  const offset = ref(options.initialOffset ?? 0);
  const height = ref(0);
  const room = () => options.room?.() ?? 0;

  function read(): void {
    const element = container.value;
    height.value = (element?.clientHeight ?? 0) / rootScale();
    // A hidden container has lost its scroll position.
    if (height.value > 0) offset.value = element!.scrollTop / rootScale();
  }
  listenOn('scroll', read, { target: container, passive: true });

  function rowAt(place: number): number {
    let [low, high] = [0, count() - 1];
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (offsetOf(middle) <= place) low = middle;
      else high = middle - 1;
    }
    return low;
  }

  const range = computed(() => ({
    // After scrolling to a row, the position may be a fraction of a pixel before it.
    startIndex: rowAt(offset.value - room() + 1),
    endIndex: rowAt(offset.value - room() + height.value),
  }));

  const rows = computed<VirtualRow[]>(() => {
    const start = Math.max(0, range.value.startIndex - overscan);
    const end = Math.min(count() - 1, range.value.endIndex + overscan);
    return Array.from({ length: end - start + 1 }, (_, at) => ({
      index: start + at,
      start: offsetOf(start + at),
      size: offsetOf(start + at + 1) - offsetOf(start + at),
    }));
  });

  function scrollToOffset(target: number, behavior: ScrollBehavior = 'auto'): void {
    if (behavior === 'auto') offset.value = target;
    container.value?.scrollTo({ top: target * rootScale(), behavior });
  }

  /** Restores the position after the container was hidden, or when the size of the root font has changed. */
  let formerScale = 0;
  useResizeObserver(container, () => {
    const former = offset.value;
    const isMoved = height.value === 0 || formerScale !== rootScale();
    formerScale = rootScale();
    read();
    if (isMoved) scrollToOffset(former);
  });

  return {
    rows,
    range,
    totalSize: computed(() => offsetOf(count())),
    height,
    scrollToOffset,
  };
}

export const toRem = (pixels: number) => `${pixels / 16}rem`;
