import { type MaybeRefOrGetter, nextTick, onUnmounted, toValue, watch } from 'vue';
import type { AnchorOptions } from './place-box';

/** Few pages show floating boxes, so this code is only loaded with the first component that may open one. */
export const loadPlacing = () => import('./place-box');

/** Keeps the box beside its reference until the returned function is called. */
export function anchorTo(reference: Element, box: HTMLElement, options: AnchorOptions): () => void {
  let isOver = false;
  let stop: (() => void) | undefined;
  void loadPlacing().then(({ placeBox }) => {
    if (!isOver) stop = placeBox(reference, box, options);
  });
  return () => {
    isOver = true;
    stop?.();
  };
}

type MaybeElement = MaybeRefOrGetter<HTMLElement | null | undefined>;

/** The element inside a wrapper, if it is the only content. The wrapper itself may be as wide as the page. */
export function referenceIn(wrapper?: HTMLElement): HTMLElement | undefined {
  const [only, other] = wrapper?.children ?? [];
  const isAlone = only && !other && only.textContent?.trim() === wrapper!.textContent?.trim();
  return isAlone ? (only as HTMLElement) : wrapper;
}

/** Keeps a component's box beside its reference while `shown` is true. Restarts when `shown` or the placement changes. */
export function useAnchor(
  [reference, box]: [MaybeElement, MaybeElement],
  place: Readonly<AnchorOptions>,
  shown: () => unknown,
): void {
  void loadPlacing();
  let detach: (() => void) | undefined;
  watch(
    [shown, () => place.placement, () => place.offset],
    async () => {
      await nextTick();
      detach?.();
      const elements = [toValue(reference), toValue(box)] as const;
      const canAnchor = shown() && elements[0] && elements[1];
      detach = canAnchor ? anchorTo(elements[0]!, elements[1]!, place) : undefined;
    },
    { immediate: true },
  );
  onUnmounted(() => detach?.());
}
