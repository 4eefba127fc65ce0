import type { Point, Size } from '../geometry/types';

/**
 * Puts items in rows from left to right, as many in each row as fit. If the first item is too wide, the first row stays
 * empty.
 */
export function wrapLayout(
  width: number,
  spacing: number,
  sizes: readonly Size[],
): { positions: Point[]; height: number } {
  const positions: Point[] = [];
  let row = { x: 0, y: 0, height: 0 };
  let height = 0;
  for (const size of sizes) {
    if (row.x + size.width > width) {
      height += row.height + spacing;
      row = { x: 0, y: row.y + row.height + spacing, height: 0 };
    }
    positions.push({ x: row.x, y: row.y });
    row.x += size.width + spacing;
    row.height = Math.max(row.height, size.height);
  }
  return { positions, height: height + row.height + spacing };
}

/** Takes from both lists in turn, then the rest of the longer one. */
export function interleaveLists<T>(first: readonly T[], second: readonly T[]): T[] {
  const length = Math.max(first.length, second.length);
  return Array.from({ length }, (_, at) => [...first.slice(at, at + 1), ...second.slice(at, at + 1)]).flat();
}
