export const MOVES = ['slide-left', 'slide-right', 'slide-up', 'slide-down'] as const;
export type Move = (typeof MOVES)[number];

/** Where a target leads: around the ends with `loop`, else no further than them. */
export function normaliseIndex(target: number, { total, loop }: { total: number; loop?: boolean }): number {
  const count = Math.max(1, total);
  return loop ? ((target % count) + count) % count : Math.max(0, Math.min(target, count - 1));
}

/** "3/10"; a position beyond the total shows as the last one. */
export function numberText(index: number, total: number): string {
  const count = Math.max(1, total);
  return `${Math.min(index + 1, count)}/${count}`;
}

/** The text slides the way that the items go. */
export function moveTowards(isVertical: boolean, isForward: boolean): Move {
  if (isVertical) return isForward ? 'slide-up' : 'slide-down';
  return isForward ? 'slide-left' : 'slide-right';
}

const MIN_SIZE = 265;
const MAX_SIZE = 456;
/** The arrows, and the room around the text. */
const SIDES = 64;

/** The indicator's length for texts of `length`, within the bounds. */
export function clampedSize(length: number, min = MIN_SIZE, max = MAX_SIZE): number {
  return Math.min(Math.max(Math.ceil(length + SIDES), min), max);
}
