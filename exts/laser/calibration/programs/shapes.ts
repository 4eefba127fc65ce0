/** A dark stretch of a row, in mm. */
export type Run = readonly [from: number, to: number];

/** The parts of a row that the shape darkens, from left to right. `y` is the middle of the row. */
export type Shape = (y: number) => Run[];

export const box =
  (left: number, top: number, right: number, bottom: number): Shape =>
  (y) =>
    y > top && y < bottom ? [[left, right]] : [];

export interface Ring {
  x: number;
  y: number;
  inner: number;
  outer: number;
  /** The width of a pixel. Pixels whose middle lies on the ring are dark. */
  pixel: number;
}

export const ring =
  ({ x, y: middle, inner, outer, pixel }: Ring): Shape =>
  (y) => {
    const right: Run[] = [];
    for (let column = 0; column * pixel < outer; column++) {
      const distance = Math.hypot((column + 0.5) * pixel, middle - y);
      if (distance >= inner && distance <= outer) right.push([column * pixel, (column + 1) * pixel]);
    }
    const mirrored = right.map(([from, to]): Run => [x - to, x - from]);
    return join([...mirrored, ...right.map(([from, to]): Run => [x + from, x + to])]);
  };

export const allOf =
  (...shapes: Shape[]): Shape =>
  (y) =>
    join(shapes.flatMap((shape) => shape(y)));

/** The first shape, except where the second one is. */
export const without =
  (shape: Shape, hole: Shape): Shape =>
  (y) =>
    hole(y).reduce(
      (runs, [from, to]) =>
        runs.flatMap(([start, end]): Run[] =>
          [[start, Math.min(end, from)] as const, [Math.max(start, to), end] as const].filter(isRun),
        ),
      shape(y),
    );

/** Less than a machine can tell apart. */
const TOLERANCE = 1e-6;

const isRun = ([from, to]: Run) => to - from > TOLERANCE;

/** Joins runs that touch each other. */
function join(runs: Run[]): Run[] {
  const joined: Run[] = [];
  for (const run of runs.sort((a, b) => a[0] - b[0])) {
    const last = joined.at(-1);
    if (last && run[0] <= last[1] + TOLERANCE)
      joined[joined.length - 1] = [last[0], Math.max(last[1], run[1])];
    else joined.push(run);
  }
  return joined;
}

export interface Cross {
  x: number;
  y: number;
  /** The distance from the middle to the end of an arm. */
  arm: number;
  width: number;
}

export function cross({ x, y, arm, width }: Cross): Shape {
  const half = width / 2;
  return allOf(box(x - half, y - arm, x + half, y + arm), box(x - arm, y - half, x + arm, y + half));
}

/** The outline of a square, its line inside. */
export function squareOutline(x: number, y: number, side: number, line: number): Shape {
  const half = side / 2;
  const inner = half - line;
  return without(
    box(x - half, y - half, x + half, y + half),
    box(x - inner, y - inner, x + inner, y + inner),
  );
}
