import { onScopeDispose, watch } from 'vue';

type Answer = (event: KeyboardEvent) => void;

/** The open layers, the uppermost last. */
const open: Answer[] = [];

function onKeydown(event: KeyboardEvent) {
  if (event.key === 'Escape' && !event.defaultPrevented) open.at(-1)?.(event);
}

/** Handles the Escape key for a layer, but only while it is the uppermost one. So one press never closes two layers. */
export function useEscapeKey(isOpen: () => boolean, answer: Answer): void {
  const leave = () => {
    const index = open.indexOf(answer);
    if (index >= 0) open.splice(index, 1);
  };
  watch(
    isOpen,
    (shown) => {
      leave();
      if (shown) open.push(answer);
    },
    { immediate: true, flush: 'sync' },
  );
  onScopeDispose(leave);
  // Adding the same listener again has no effect.
  window.addEventListener('keydown', onKeydown);
}
