import { nextTick, onBeforeUnmount, type Ref, watch } from 'vue';
import { listenOn } from './dom-events';

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [tabindex]:not([tabindex="-1"])';

/** For each open layer, what had the focus before. */
const formers = new Map<Ref, HTMLElement | undefined>();

/**
 * Moves the focus into a layer while it is open, for keyboard and screen reader, and back when it closes. Returns a key
 * handler that keeps the Tab key inside.
 */
export function useModalFocus(layer: Ref<HTMLElement | undefined>, isOpen: () => boolean) {
  const focusLayer = () => layer.value?.focus({ preventScroll: true });

  function giveBack() {
    const former = formers.get(layer);
    if (!formers.delete(layer)) return;
    changes.disconnect();
    // A layer that was opened from this one is still open, and can't return here.
    for (const [other, element] of formers) if (layer.value?.contains(element!)) formers.set(other, former);
    if (layer.value?.contains(document.activeElement)) former?.focus({ preventScroll: true });
  }

  let pressed: Element | null = null;
  const notePress = ({ target }: Event) => {
    pressed = (target as Element).closest(FOCUSABLE);
  };
  listenOn('click', notePress, { target: layer, capture: true });
  // The pressed button may give way to the next step. Without the focus, a screen reader would leave the layer.
  const changes = new MutationObserver(() => {
    if (pressed?.isConnected !== false) return;
    pressed = null;
    if (document.activeElement === document.body) focusLayer();
  });

  watch(
    isOpen,
    async (open) => {
      if (open) {
        formers.set(layer, document.activeElement as HTMLElement);
        await nextTick();
        if (layer.value && isOpen()) changes.observe(layer.value, { childList: true, subtree: true });
        if (!layer.value?.contains(document.activeElement)) focusLayer();
      } else {
        giveBack();
      }
    },
    { immediate: true, flush: 'post' },
  );
  onBeforeUnmount(giveBack);

  return function keepTabInside(event: KeyboardEvent): void {
    if (event.key !== 'Tab') return;
    const inside = [...layer.value!.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((el) => el.offsetParent);
    const edge = event.shiftKey ? inside[0] : inside.at(-1);
    if (edge && event.target !== edge && event.target !== layer.value) return;
    if (event.target === layer.value && !event.shiftKey && inside.length > 0) return;
    event.preventDefault();
    (event.shiftKey ? inside.at(-1) : inside[0])?.focus();
  };
}
