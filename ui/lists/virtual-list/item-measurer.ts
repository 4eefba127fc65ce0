export type Direction = 'vertical' | 'horizontal';

/** Measures the rendered items. `onSize` gets their lengths along the axis of the list. */
export function itemMeasurer(direction: () => Direction, onSize: (index: number, size: number) => void) {
  const isHorizontal = () => direction() === 'horizontal';
  let items = new Set<HTMLElement>();
  /**
   * The sizes that the observer has last reported. They need no extra layout, and aren't changed by a scaling transition
   * around the list.
   */
  const reported = new WeakMap<Element, number>();

  const observer =
    typeof ResizeObserver === 'undefined'
      ? undefined
      : new ResizeObserver((entries) => {
          for (const { target, borderBoxSize } of entries) {
            const [box] = borderBoxSize ?? [];
            if (box) reported.set(target, isHorizontal() ? box.inlineSize : box.blockSize);
            measureItem(Number((target as HTMLElement).dataset.index ?? -1), target as HTMLElement);
          }
        });

  function measureItem(index: number, element: HTMLElement): void {
    const size =
      reported.get(element) ?? element.getBoundingClientRect()[isHorizontal() ? 'width' : 'height'];
    if (index >= 0 && size > 0) onSize(index, size);
  }

  return {
    measureItem,
    /** From now on, exactly these elements are measured. */
    setItems(elements: Iterable<HTMLElement>): void {
      const next = new Set(elements);
      for (const element of items) if (!next.has(element)) observer?.unobserve(element);
      for (const element of next) if (!items.has(element)) observer?.observe(element);
      items = next;
    },
    measureAllItems(): void {
      for (const element of items) measureItem(Number(element.dataset.index), element);
    },
    cleanup(): void {
      observer?.disconnect();
      items.clear();
    },
  };
}
