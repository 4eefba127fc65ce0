/*
 * Remembers the scroll offset of a list in sessionStorage. Each change of the offset starts a
 * timer, and the position is written once scrolling has rested for its delay. Nothing is read
 * until the caller asks to restore, and while the guard that starts with a restore is pending,
 * offset changes schedule no save.
 */
import { useTimeoutFn } from '@vueuse/core';
import { shallowRef, watch } from 'vue';

interface SavedPosition {
  offset: number;
  index: number;
  timestamp: number;
}

const SAVE_DELAY_MS = 300;
const RESTORE_GUARD_MS = 1000;

/** If the storage is full or blocked, only the saved position is lost. */
function tryStorage<T>(use: (storage: Storage) => T): T | undefined {
  try {
    // JSON.parse also runs inside this callback when reading, so a malformed entry ends as
    // undefined too.
    return use(sessionStorage);
  } catch (error) {
    console.warn('[virtual-list] the scroll position could not be kept', error);
    return undefined;
  }
}

/** Saves the scroll position of the list for the session of the page. */
export function scrollPositionKeeper(options: {
  isKept: () => boolean;
  scrollKey: string;
  scrollOffset: () => number;
  findIndex: (offset: number) => number;
  scrollToOffset: (offset: number, smooth: boolean) => void;
}) {
  const storageKey = `ovd-vlist-${options.scrollKey}`;
  const savedPosition = shallowRef<SavedPosition>();
  const restoring = useTimeoutFn(() => {}, RESTORE_GUARD_MS, { immediate: false });
  const saving = useTimeoutFn(save, SAVE_DELAY_MS, { immediate: false });

  function save(): void {
    const offset = options.scrollOffset();
    savedPosition.value = { offset, index: options.findIndex(offset), timestamp: Date.now() };
    tryStorage((storage) => storage.setItem(storageKey, JSON.stringify(savedPosition.value)));
  }

  function read(): SavedPosition | undefined {
    const saved = tryStorage((storage) => JSON.parse(storage.getItem(storageKey) ?? 'null'));
    // A missing entry is parsed as null and fails this check, as does an entry without a finite
    // offset.
    return Number.isFinite(saved?.offset) ? saved : undefined;
  }

  watch(options.scrollOffset, () => {
    // Starting a pending timer begins its delay again, so continuous scrolling writes nothing.
    if (options.isKept() && !restoring.isPending.value) saving.start();
  });

  return {
    savedPosition,
    saveScrollPosition(): void {
      saving.stop();
      if (options.isKept()) save();
    },
    /** Answers whether there was a saved position. */
    restoreScrollPosition(position = savedPosition.value ?? read()): boolean {
      if (!options.isKept() || !position) return false;
      // The guard has to run before the scroll, or the restored offset would itself be scheduled
      // for saving.
      restoring.start();
      options.scrollToOffset(position.offset, false);
      return true;
    },
    clearScrollPosition(): void {
      saving.stop();
      savedPosition.value = undefined;
      tryStorage((storage) => storage.removeItem(storageKey));
    },
  };
}
