import type { Point } from '@/canvas/geometry/types';

/** The nine numbers of a 3 × 3 matrix, row by row. */
export type Perspective = readonly number[];

/** The perspective that maps the first four points to the second four. Undefined if three of them lie on one line. */
export function perspectiveBetween(from: readonly Point[], to: readonly Point[]): Perspective | undefined {
  const rows = from.slice(0, 4).flatMap(({ x, y }, at) => {
    const { x: u, y: v } = to[at]!;
    return [
      [x, y, 1, 0, 0, 0, -x * u, -y * u, u],
      [0, 0, 0, x, y, 1, -x * v, -y * v, v],
    ];
  });
  const solution = solve(rows);
  return solution && [...solution, 1];
}

/** Gauss-Jordan elimination. The last number of each row is its right-hand side. */
function solve(rows: number[][]): number[] | undefined {
  const size = rows.length;
  for (let column = 0; column < size; column++) {
    let pivot = column;
    for (let row = column + 1; row < size; row++) {
      if (Math.abs(rows[row]![column]!) > Math.abs(rows[pivot]![column]!)) pivot = row;
    }
    const chosen = rows[pivot]!;
    if (Math.abs(chosen[column]!) < 1e-9) return undefined;
    rows[pivot] = rows[column]!;
    rows[column] = chosen;
    for (const row of rows) {
      if (row === chosen) continue;
      const factor = row[column]! / chosen[column]!;
      for (let at = column; at <= size; at++) row[at]! -= factor * chosen[at]!;
    }
  }
  return rows.map((row, at) => row[size]! / row[at]!);
}

function applyPerspective(p: Perspective, { x, y }: Point): Point {
  const depth = p[6]! * x + p[7]! * y + p[8]!;
  return { x: (p[0]! * x + p[1]! * y + p[2]!) / depth, y: (p[3]! * x + p[4]! * y + p[5]!) / depth };
}

/**
 * Warps an RGBA picture: the perspective tells where in the source each pixel comes from. Pixels from outside the source are
 * transparent.
 */
export function warpPicture(
  { width, height, data }: { width: number; height: number; data: ArrayLike<number> },
  toSource: Perspective,
): Uint8ClampedArray<ArrayBuffer> {
  const warped = new Uint8ClampedArray(width * height * 4);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const { x, y } = applyPerspective(toSource, { x: column, y: row });
      if (!(x >= 0 && y >= 0 && x <= width - 1 && y <= height - 1)) continue;
      const [left, top] = [Math.floor(x), Math.floor(y)];
      const [right, bottom] = [Math.min(left + 1, width - 1), Math.min(top + 1, height - 1)];
      const [partX, partY] = [x - left, y - top];
      const at = (row * width + column) * 4;
      for (let channel = 0; channel < 4; channel++) {
        const value = (px: number, py: number) => data[(py * width + px) * 4 + channel]!;
        const above = value(left, top) * (1 - partX) + value(right, top) * partX;
        const below = value(left, bottom) * (1 - partX) + value(right, bottom) * partX;
        warped[at + channel] = above * (1 - partY) + below * partY;
      }
    }
  }
  return warped;
}
