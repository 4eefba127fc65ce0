import { nextTick, onUnmounted, type Ref, watch } from 'vue';
import type { AnchorOptions } from './place-box';

/** Few pages show a floating box: what places it is loaded with the first thing that may open one. */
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

type MaybeElement = Readonly<Ref<HTMLElement | undefined>>;

/** Anchors a component's box while it is shown, and anew when its place changes. */
export function useAnchor(
  [reference, box]: [MaybeElement, MaybeElement],
  place: Readonly<AnchorOptions>,
  isShown: () => boolean,
): void {
  void loadPlacing();
  let detach: (() => void) | undefined;
  watch(
    [isShown, () => place.placement, () => place.offset],
    async () => {
      await nextTick();
      detach?.();
      const canAnchor = isShown() && reference.value && box.value;
      detach = canAnchor ? anchorTo(reference.value!, box.value!, place) : undefined;
    },
    { immediate: true },
  );
  onUnmounted(() => detach?.());
}
