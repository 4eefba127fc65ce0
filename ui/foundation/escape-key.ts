import { onScopeDispose, watch } from 'vue';

type Answer = (event: KeyboardEvent) => void;

/** What lies open on the page, the uppermost last. */
const open: Answer[] = [];

function onKeydown(event: KeyboardEvent) {
  if (event.key === 'Escape' && !event.defaultPrevented) open.at(-1)?.(event);
}

/** Gives the Escape key to a layer while it is the uppermost one: one press never closes two. */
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
  // Added once, however often it is asked for.
  window.addEventListener('keydown', onKeydown);
}
