import type { Point } from './types';

/** Cells with ink (1) or background (0), row by row from the top. */
export interface InkBitmap {
  w: number;
  h: number;
  data: ArrayLike<number>;
}

export interface InkBoundary {
  /** The grid points along the boundary, one for each side of a cell. */
  points: Point[];
  isHole: boolean;
}

/**
 * The closed boundaries between ink and background that enclose more than `smallest` cells. An area comes before its holes.
 * Where cells touch only at a corner, the colour that is rarer there stays connected.
 */
export function inkBoundaries({ w, h, data }: InkBitmap, smallest: number): InkBoundary[] {
  const cells = new Uint8Array(w * h);
  for (let cell = 0; cell < cells.length; cell++) cells[cell] = data[cell] === 1 ? 1 : 0;
  const isInk = (x: number, y: number) => x >= 0 && x < w && y >= 0 && y < h && cells[y * w + x] === 1;
  const boundaries: InkBoundary[] = [];
  const xs: number[] = [];
  const ys: number[] = [];

  for (let cell = cells.indexOf(1); cell >= 0; cell = cells.indexOf(1, cell)) {
    const startX = cell % w;
    const startY = (cell - startX) / w;
    /** The upright sides of cells, sorted by row and then by x. */
    const sides: number[] = [];
    let [x, y, dx, dy, area, length] = [startX, startY, 0, 1, 0, 0];
    do {
      xs[length] = x;
      ys[length++] = y;
      if (dy !== 0) sides.push((dy > 0 ? y : y - 1) * (w + 1) + x);
      x += dx;
      y += dy;
      area -= x * dy;
      const isLeft = isInk(x + (dx + dy - 1) / 2, y + (dy - dx - 1) / 2);
      const isRight = isInk(x + (dx - dy - 1) / 2, y + (dy + dx - 1) / 2);
      if (isRight && (isLeft || !isMajority(isInk, x, y))) [dx, dy] = [-dy, dx];
      else if (!isLeft) [dx, dy] = [dy, -dx];
    } while (x !== startX || y !== startY);

    if (area > smallest) {
      const points = Array.from({ length }, (_, at) => ({ x: xs[at]!, y: ys[at]! }));
      boundaries.push({ points, isHole: data[cell] !== 1 });
    }
    invertInside(cells, w, sides);
  }
  return boundaries;
}

/** Inverts the cells between each pair of sides in a row. */
function invertInside(cells: Uint8Array, w: number, sides: number[]): void {
  const ordered = sides.length > 64 ? Float64Array.from(sides).sort() : sides.sort((a, b) => a - b);
  for (let at = 0; at < ordered.length; at += 2) {
    const row = Math.floor(ordered[at]! / (w + 1));
    // A row has one more side than cells.
    for (let cell = ordered[at]! - row; cell < ordered[at + 1]! - row; cell++) cells[cell]! ^= 1;
  }
}

/** Whether there is more ink than background around the point. The first square in which their numbers differ decides. */
function isMajority(isInk: (x: number, y: number) => boolean, x: number, y: number): boolean {
  for (let reach = 2; reach < 5; reach++) {
    let balance = 0;
    for (let along = 1 - reach; along < reach; along++) {
      balance += isInk(x + along, y + reach - 1) ? 1 : -1;
      balance += isInk(x + reach - 1, y + along - 1) ? 1 : -1;
      balance += isInk(x + along - 1, y - reach) ? 1 : -1;
      balance += isInk(x - reach, y + along) ? 1 : -1;
    }
    if (balance !== 0) return balance > 0;
  }
  return false;
}
