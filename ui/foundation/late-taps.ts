import { watch } from 'vue';
import { pageState } from '@/common/page-state';

/** Longer than the time between two quick taps, and than the user needs to notice that a button has changed. */
export const LATE_MS = 500;

export const tapClock = { now: () => performance.now() };

/**
 * For buttons whose meaning changes. The second tap of a double tap, or one that comes too late, is meant for what the
 * button said before.
 */
export function watchLateTaps() {
  let shownAt = Number.NEGATIVE_INFINITY;
  let last = shownAt;
  const renew = () => {
    shownAt = tapClock.now();
    last = shownAt;
    // While a call or another app covers the page, the user can't read it.
    const page = globalThis.document;
    if (page?.hidden) page.addEventListener('visibilitychange', renew, { once: true });
  };
  return {
    /** To be called when the buttons change. */
    renew,
    /** Whether the user can't have read the buttons yet. */
    isUnread: () => tapClock.now() - shownAt < LATE_MS,
    /** If the user goes on tapping quickly, all these taps have the same meaning. */
    isLate(): boolean {
      const now = tapClock.now();
      const isLate = now - last < LATE_MS;
      if (isLate) last = now;
      return isLate;
    },
  };
}

/** Keyboards and scripts also cause clicks. With a mouse, the user sees what he clicks on. */
export function isByFinger(click: MouseEvent): boolean {
  return (click as PointerEvent).pointerType !== 'mouse' && click.detail > 0;
}

/**
 * For clicks that come long after the finger has touched the screen: the time of that touch. The host sends these clicks,
 * and the kit's dialogs read the time.
 */
export const pressTimes = pageState('press-times', () => new WeakMap<Event, number>());

/**
 * Ignores taps before the user can have read what has just been shown, as they were meant for what was there before. The
 * result stops such a tap, or the press of a key that it is given, and answers true, except on elements that match
 * `waysOut`. `shown` has to change with the content.
 */
export function holdUnreadTaps(shown: () => unknown, waysOut = ':not(*)') {
  let shownAt = Number.POSITIVE_INFINITY;
  watch(
    shown,
    () => {
      shownAt = Number.POSITIVE_INFINITY;
      // Counts from when it is visible, which may take long on a slow phone.
      requestAnimationFrame(() =>
        requestAnimationFrame(() => {
          shownAt = tapClock.now();
        }),
      );
    },
    { immediate: true },
  );
  return (event: MouseEvent | KeyboardEvent): boolean => {
    const isRead = (pressTimes.get(event) ?? tapClock.now()) - shownAt >= LATE_MS;
    // The second click of a double click with a mouse is as blind as a tap.
    const isByHand = event instanceof KeyboardEvent || isByFinger(event) || event.detail > 1;
    if (isRead || !isByHand || (event.target as Element).closest(waysOut)) return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  };
}
