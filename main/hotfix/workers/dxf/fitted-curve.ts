import type { Point } from '@/canvas/geometry/types';

export interface FittedCurve {
  points: readonly Point[];
  isClosed?: boolean;
  /** The directions in which the curve leaves its first point and reaches its last one. */
  startTangent?: Point;
  endTangent?: Point;
}

/** Each round halves the remaining error. */
const ROUNDS = 40;
const NO_DIRECTION: Point = { x: 0, y: 0 };

const isSame = (a: Point, b: Point) => a.x === b.x && a.y === b.y;

function unit({ x, y }: Point = NO_DIRECTION): Point | undefined {
  const length = Math.hypot(x, y);
  return length > 0 ? { x: x / length, y: y / length } : undefined;
}

/**
 * The polyline of the smoothest curve through the points: a cubic curve between each two of them, with a continuous bend.
 */
export function curveThrough(
  { points: told, isClosed = false, startTangent, endTangent }: FittedCurve,
  samplesPerSpan: number,
): Point[] {
  const points = told.filter((point, at) => at === 0 || !isSame(point, told[at - 1]!));
  if (isClosed && points.length > 1 && !isSame(points[0]!, points.at(-1)!)) points.push(points[0]!);
  if (points.length < 2) return [];
  const spans = points.slice(1).map((end, at) => {
    const start = points[at]!;
    const length = Math.hypot(end.x - start.x, end.y - start.y);
    return { start, end, length, slope: { x: (end.x - start.x) / length, y: (end.y - start.y) / length } };
  });
  const slopes = slopesAt(spans, { isClosed, start: unit(startTangent), end: unit(endTangent) });
  return [
    points[0]!,
    ...spans.flatMap(({ start, end, length }, at) =>
      Array.from({ length: samplesPerSpan }, (_, sample) => {
        const t = (sample + 1) / samplesPerSpan;
        const [from, to] = [slopes[at]!, slopes[at + 1]!];
        const on = (axis: 'x' | 'y') =>
          (1 + 2 * t) * (1 - t) ** 2 * start[axis] +
          t ** 2 * (3 - 2 * t) * end[axis] +
          length * t * (1 - t) * ((1 - t) * from[axis] - t * to[axis]);
        return { x: on('x'), y: on('y') };
      }),
    ),
  ];
}

interface Span {
  length: number;
  slope: Point;
}

/** The direction of the curve in each point. As each depends on its neighbours, they are approximated in several rounds. */
function slopesAt(
  spans: readonly Span[],
  { isClosed, start, end }: { isClosed: boolean; start?: Point; end?: Point },
): Point[] {
  const last = spans.length;
  const slopes = [...spans.map(({ slope }) => slope), spans.at(-1)!.slope];
  const between = (before: Span, after: Span, [from, to]: [Point, Point]): Point => {
    const on = (axis: 'x' | 'y') =>
      (3 * (after.length * before.slope[axis] + before.length * after.slope[axis]) -
        after.length * from[axis] -
        before.length * to[axis]) /
      (2 * (before.length + after.length));
    return { x: on('x'), y: on('y') };
  };
  /** The direction at an end for which none is given. */
  const free = ({ slope }: Span, next: Point): Point => ({
    x: (3 * slope.x - next.x) / 2,
    y: (3 * slope.y - next.y) / 2,
  });
  for (let round = 0; round < ROUNDS; round++) {
    for (let at = 1; at < last; at++) {
      slopes[at] = between(spans[at - 1]!, spans[at]!, [slopes[at - 1]!, slopes[at + 1]!]);
    }
    if (isClosed) {
      slopes[0] = between(spans.at(-1)!, spans[0]!, [slopes[last - 1]!, slopes[1]!]);
      slopes[last] = slopes[0];
    } else {
      slopes[0] = start ?? free(spans[0]!, slopes[1]!);
      slopes[last] = end ?? free(spans.at(-1)!, slopes[last - 1]!);
    }
  }
  return slopes;
}
