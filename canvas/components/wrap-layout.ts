import type { Point, Size } from '../geometry/types';

/** Items in rows from left to right, as many in each as the width holds; the first too wide one leaves an empty row. */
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

/** One of each in turn, then the rest of the longer list. */
export function interleaveLists<T>(first: readonly T[], second: readonly T[]): T[] {
  const length = Math.max(first.length, second.length);
  return Array.from({ length }, (_, at) => [...first.slice(at, at + 1), ...second.slice(at, at + 1)]).flat();
}
