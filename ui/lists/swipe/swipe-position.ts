export const modulo = (value: number, count: number) => (count > 0 ? ((value % count) + count) % count : 0);

/**
 * In an endless row, positions continue after the last item. Every item is placed where it is nearest to the visible part.
 * Answers by how many whole rounds the item has to be moved.
 */
export function roundsOf(index: number, { inView, count }: { inView: number; count: number }): number {
  return Math.round((inView - index) / count);
}

/** The position of `index` that is nearest to `from`. */
export function nearestPosition(index: number, { from, count }: { from: number; count: number }): number {
  return index + Math.round((from - index) / count) * count;
}

interface Release {
  /** The distance that the finger has moved, and the length of an item. */
  distance: number;
  size: number;
  ms: number;
}

const FLICK_SPEED = 0.25;
const MIN_FLICK = 10;

/** -1, 0 or 1: goes to the next item after a quick swipe, or if the item was moved by more than half of its length. */
export function stepAfter({ distance, size, ms }: Release): number {
  const length = Math.abs(distance);
  const isFlick = length > MIN_FLICK && length / Math.max(ms, 1) > FLICK_SPEED;
  return isFlick || length > size / 2 ? -Math.sign(distance) : 0;
}
