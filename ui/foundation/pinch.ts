import { listenOn } from './dom-events';

/** Longer than the time between the two fingers of a pinch. */
export const PINCH_MS = 300;

/**
 * Two fingers that touch the screen together zoom the page, and don't mean the elements under them. Calls back before the
 * element under the second finger gets its event. The result tells whether the last touch was such a second finger.
 */
export function watchPinches(onPinch: () => void): () => boolean {
  let touchedSince = Number.NEGATIVE_INFINITY;
  let isPinch = false;
  function follow({ pointerType, isPrimary, timeStamp }: PointerEvent) {
    if (isPrimary) touchedSince = timeStamp;
    // If a thumb has been resting for longer, the other finger taps.
    isPinch = pointerType === 'touch' && !isPrimary && timeStamp - touchedSince < PINCH_MS;
    if (isPinch) onPinch();
  }
  listenOn('pointerdown', follow, { target: document, capture: true, passive: true });
  return () => isPinch;
}
