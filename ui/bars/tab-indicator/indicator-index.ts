export const MOVES = ['slide-left', 'slide-right', 'slide-up', 'slide-down'] as const;
export type Move = (typeof MOVES)[number];

/** The index for a target beyond the ends: with `loop` it continues at the other end, otherwise it stops. */
export function normaliseIndex(target: number, { total, loop }: { total: number; loop?: boolean }): number {
  const count = Math.max(1, total);
  return loop ? ((target % count) + count) % count : Math.max(0, Math.min(target, count - 1));
}

/** Such as "3/10". An index beyond the total is shown as the last one. */
export function numberText(index: number, total: number): string {
  const count = Math.max(1, total);
  return `${Math.min(index + 1, count)}/${count}`;
}

/** The text moves in the same direction as the items. */
export function moveTowards(isVertical: boolean, isForward: boolean): Move {
  if (isVertical) return isForward ? 'slide-up' : 'slide-down';
  return isForward ? 'slide-left' : 'slide-right';
}

const MIN_SIZE = 265;
const MAX_SIZE = 456;
/** The width of the arrows and of the space around the text. */
const SIDES = 64;

/** The length of the indicator for texts of `length`, within the limits. */
export function clampedSize(length: number, min = MIN_SIZE, max = MAX_SIZE): number {
  return Math.min(Math.max(Math.ceil(length + SIDES), min), max);
}
