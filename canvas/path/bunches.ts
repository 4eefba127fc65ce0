import type { Contour } from './outline';

interface Box {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
}

function boxOf(contour: Contour): Box {
  const box = { minX: Infinity, minY: Infinity, maxX: -Infinity, maxY: -Infinity };
  for (let at = 0; at < contour.length; at += 2) {
    const x = contour[at]!;
    const y = contour[at + 1]!;
    if (x < box.minX) box.minX = x;
    if (x > box.maxX) box.maxX = x;
    if (y < box.minY) box.minY = y;
    if (y > box.maxY) box.maxY = y;
  }
  return box;
}

/**
 * Divides the contours into groups whose boxes don't touch. The time for a tessellation grows with the square of the number
 * of points, so several small ones are much faster.
 */
export function bunchContours(contours: Contour[]): Contour[][] {
  if (contours.length < 2) return [contours];
  const boxes = contours.map(boxOf);
  const leaders = contours.map((_, at) => at);
  const leaderOf = (at: number): number => {
    let leader = at;
    while (leaders[leader] !== leader) {
      leaders[leader] = leaders[leaders[leader]!]!;
      leader = leaders[leader]!;
    }
    return leader;
  };
  // Goes from left to right and compares each box only with those that extend as far.
  let open: number[] = [];
  for (const at of [...leaders].sort((one, other) => boxes[one]!.minX - boxes[other]!.minX)) {
    const { minX, minY, maxY } = boxes[at]!;
    const left: number[] = [];
    for (const other of open) {
      const box = boxes[other]!;
      if (box.maxX < minX) continue;
      left.push(other);
      if (box.minY <= maxY && box.maxY >= minY) leaders[leaderOf(other)] = leaderOf(at);
    }
    left.push(at);
    open = left;
  }
  const bunches = new Map<number, Contour[]>();
  contours.forEach((contour, at) => {
    const leader = leaderOf(at);
    const bunch = bunches.get(leader);
    if (bunch) bunch.push(contour);
    else bunches.set(leader, [contour]);
  });
  return [...bunches.values()];
}
