import { listenOn } from './dom-events';

/** Longer than between the fingers of a pinch. */
export const PINCH_MS = 300;

/**
 * Two fingers that come down together mean the page, not what lies under one of them. Calls back ahead of what the second
 * one touches; the answer tells whether the last finger was such a second one.
 */
export function watchPinches(onPinch: () => void): () => boolean {
  let touchedSince = Number.NEGATIVE_INFINITY;
  let isPinch = false;
  function follow({ pointerType, isPrimary, timeStamp }: PointerEvent) {
    if (isPrimary) touchedSince = timeStamp;
    // Quick taps beside a thumb that rests are taps.
    isPinch = pointerType === 'touch' && !isPrimary && timeStamp - touchedSince < PINCH_MS;
    if (isPinch) onPinch();
  }
  listenOn('pointerdown', follow, { target: document, capture: true, passive: true });
  return () => isPinch;
}
