import { onScopeDispose, watch } from 'vue';

let locks = 0;

function count(change: 1 | -1): void {
  locks += change;
  document.body.classList.toggle('ovd-overflow-hidden', locks > 0);
}

/** Prevents scrolling of the page while the condition is true. Several layers can do this at the same time. */
export function useScrollLock(condition: () => boolean): void {
  let locked = false;
  const set = (wanted: boolean) => {
    if (wanted === locked) return;
    locked = wanted;
    count(wanted ? 1 : -1);
  };
  watch(condition, set, { immediate: true });
  onScopeDispose(() => set(false));
}
