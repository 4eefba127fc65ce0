import { openInClosingEdge } from './line-geometry';
import { type Contour, isClosedPointList } from './outline';

export interface DashPattern {
  /** The lengths of dashes and gaps in turn. */
  dashArray?: number[];
  dashOffset?: number;
}

/** The pattern, if it is valid. Otherwise an empty list, which means a solid line. */
export function normalizeDashArray(value: unknown): number[] {
  const isPattern =
    Array.isArray(value) && value.every((length) => length >= 0) && value.some((length) => length > 0);
  return isPattern ? value : [];
}

/**
 * The dashes of a contour, or the whole contour without a pattern. A closed contour begins in the middle of its last edge.
 */
export function dashContour(contour: Contour, { dashArray, dashOffset }: DashPattern): Contour[] {
  const pattern = normalizeDashArray(dashArray);
  if (pattern.length === 0) return [contour];
  const line = isClosedPointList(contour) ? openInClosingEdge(contour) : contour;
  return cutDashes(line, pattern, dashOffset);
}

/** The dashes of an open line, beginning at its start. */
export function cutDashes(line: Contour, dashArray: number[], dashOffset = 0): Contour[] {
  // With an odd number of lengths, dashes and gaps are exchanged in every second round.
  const pattern = dashArray.length % 2 === 0 ? dashArray : [...dashArray, ...dashArray];
  const total = pattern.reduce((sum, length) => sum + length, 0);
  let entry = 0;
  let used = ((dashOffset % total) + total) % total;
  while (used >= pattern[entry]!) {
    used -= pattern[entry]!;
    entry = (entry + 1) % pattern.length;
  }

  const dashes: Contour[] = [];
  let dash: Contour = line.slice(0, 2);
  const finish = () => {
    if (entry % 2 === 0 && dash.length >= 4) dashes.push(dash);
  };
  for (let at = 2; at < line.length; at += 2) {
    const toX = line[at]!;
    const toY = line[at + 1]!;
    let x = line[at - 2]!;
    let y = line[at - 1]!;
    let remaining = Math.hypot(toX - x, toY - y);
    const [dx, dy] = remaining > 0 ? [(toX - x) / remaining, (toY - y) / remaining] : [0, 0];
    while (remaining >= pattern[entry]! - used) {
      const step = pattern[entry]! - used;
      x += dx * step;
      y += dy * step;
      dash.push(x, y);
      finish();
      dash = [x, y];
      remaining -= step;
      entry = (entry + 1) % pattern.length;
      used = 0;
    }
    if (remaining > 0) {
      dash.push(toX, toY);
      used += remaining;
    }
  }
  finish();
  return dashes;
}
