import type { Point } from './types';

const TINY_DRAG = 5;

/** Such a short drag counts as a tap, which selects only the topmost display. Sorts the given list, topmost first. */
export function pickTopDisplayOnTinyDrag<T extends { displayOrder: number }>(
  start: Point,
  end: Point,
  displays: T[],
): T[] {
  const isTiny = Math.abs(end.x - start.x) < TINY_DRAG || Math.abs(end.y - start.y) < TINY_DRAG;
  return isTiny ? displays.sort((a, b) => b.displayOrder - a.displayOrder).slice(0, 1) : displays;
}
