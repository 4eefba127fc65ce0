export const modulo = (value: number, count: number) => (count > 0 ? ((value % count) + count) % count : 0);

/**
 * In an endless row a position counts on beyond the last item, and every item stands where it comes nearest
 * to what is in view. Gives the whole rounds by which the item is moved.
 */
export function roundsOf(index: number, { inView, count }: { inView: number; count: number }): number {
  return Math.round((inView - index) / count);
}

/** The position of `index` that is nearest to `from`. */
export function nearestPosition(index: number, { from, count }: { from: number; count: number }): number {
  return index + Math.round((from - index) / count) * count;
}

interface Release {
  /** How far the finger went, and along which stretch an item lies. */
  distance: number;
  size: number;
  ms: number;
}

const FLICK_SPEED = 0.25;
const MIN_FLICK = 10;

/** -1, 0 or 1: a released item goes on when it was flicked or moved by half of itself. */
export function stepAfter({ distance, size, ms }: Release): number {
  const length = Math.abs(distance);
  const isFlick = length > MIN_FLICK && length / Math.max(ms, 1) > FLICK_SPEED;
  return isFlick || length > size / 2 ? -Math.sign(distance) : 0;
}
