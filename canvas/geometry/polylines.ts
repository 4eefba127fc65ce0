import { pointDistance } from './points';
import type { Point } from './types';

/** The point on the lines that is nearest to the given one. Lines are flat lists of coordinates. */
export function nearestOnPolylines(
  point: Point,
  lines: Iterable<ArrayLike<number>>,
): { distance: number; nearest: Point } | undefined {
  let best: { distance: number; nearest: Point } | undefined;
  for (const line of lines) {
    for (let at = 2; at < line.length; at += 2) {
      const x = line[at - 2]!;
      const y = line[at - 1]!;
      const dx = line[at]! - x;
      const dy = line[at + 1]! - y;
      const t = ((point.x - x) * dx + (point.y - y) * dy) / (dx * dx + dy * dy || 1);
      const along = Math.min(1, Math.max(0, t));
      const nearest = { x: x + along * dx, y: y + along * dy };
      const distance = pointDistance(point, nearest);
      if (!best || distance < best.distance) best = { distance, nearest };
    }
  }
  return best;
}
