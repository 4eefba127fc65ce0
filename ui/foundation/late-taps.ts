import { watch } from 'vue';
import { pageState } from '@/common/page-state';

/** Longer than between the taps of a hurried finger, and than it takes to see that a button has changed. */
export const LATE_MS = 500;

export const tapClock = { now: () => performance.now() };

/**
 * For buttons that say something else from one moment to the next: the second one of a double tap, and one that
 * came too late, mean what stood there before.
 */
export function watchLateTaps() {
  let last = Number.NEGATIVE_INFINITY;
  const renew = () => {
    last = tapClock.now();
    // While a call or another app covers the page, nobody can read it.
    const page = globalThis.document;
    if (page?.hidden) page.addEventListener('visibilitychange', renew, { once: true });
  };
  return {
    /** The buttons say something else from now on. */
    renew,
    /** Whoever goes on tapping means the same with each tap. */
    isLate(): boolean {
      const isLate = tapClock.now() - last < LATE_MS;
      if (isLate) renew();
      return isLate;
    },
  };
}

/** A key, or the page itself, clicks without a finger, and no hand hides what a mouse points at. */
export function isByFinger(click: MouseEvent): boolean {
  return (click as PointerEvent).pointerType !== 'mouse' && click.detail > 0;
}

/** When the finger came down, of clicks that come long after it. The host makes these, and the kit's dialogs take them. */
export const pressTimes = pageState('press-times', () => new WeakMap<Event, number>());

/**
 * What a finger taps before anybody can have read what has just been shown was meant for what lay there before. The
 * answer ends such a tap and says so, except on the elements of the selector `waysOut`. `shown` changes with what is
 * shown.
 */
export function holdUnreadTaps(shown: () => unknown, waysOut = ':not(*)'): (event: MouseEvent) => boolean {
  let shownAt = Number.POSITIVE_INFINITY;
  watch(
    shown,
    () => {
      shownAt = Number.POSITIVE_INFINITY;
      // A slow phone shows it long after it was made.
      requestAnimationFrame(() =>
        requestAnimationFrame(() => {
          shownAt = tapClock.now();
        }),
      );
    },
    { immediate: true },
  );
  return (event) => {
    const isRead = (pressTimes.get(event) ?? tapClock.now()) - shownAt >= LATE_MS;
    if (isRead || !isByFinger(event) || (event.target as Element).closest(waysOut)) return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  };
}
