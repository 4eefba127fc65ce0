import { nextTick, onBeforeUnmount, type Ref, watch } from 'vue';

const FOCUSABLE =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [tabindex]:not([tabindex="-1"])';

/**
 * Moves the focus into a layer while it is open, for keyboard and screen reader, and back when it closes. Returns a key
 * handler that keeps the Tab key inside.
 */
export function useModalFocus(layer: Ref<HTMLElement | undefined>, isOpen: () => boolean) {
  let former: HTMLElement | null = null;

  function giveBack() {
    if (layer.value?.contains(document.activeElement)) former?.focus({ preventScroll: true });
  }

  watch(
    isOpen,
    async (open) => {
      if (open) {
        former = document.activeElement as HTMLElement | null;
        await nextTick();
        if (!layer.value?.contains(document.activeElement)) layer.value?.focus({ preventScroll: true });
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
