// Plain geometry, in millimetres. It uses no code of the app, as it serves to check the app's results.

export type Point = readonly [x: number, y: number];
/** The corners of a line. A closed line ends where it began. */
export type Line = readonly Point[];

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Maps (x, y) to (a·x + c·y + e, b·x + d·y + f). */
export type Move = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

export const place = ([a, b, c, d, e, f]: Move, [x, y]: Point): Point => [
  a * x + c * y + e,
  b * x + d * y + f,
];

/** The first move, followed by the next one. */
export function chain([a, b, c, d, e, f]: Move, next: Move): Move {
  const [ox, oy] = place(next, [0, 0]);
  const along = (x: number, y: number): Point => {
    const [px, py] = place(next, [x, y]);
    return [px - ox, py - oy];
  };
  return [...along(a, b), ...along(c, d), ...place(next, [e, f])] as unknown as Move;
}

export const shift = (x: number, y: number): Move => [1, 0, 0, 1, x, y];

/** A move that keeps the centre in its place. */
const about = ([x, y]: Point, [a, b, c, d]: readonly number[]): Move =>
  [a!, b!, c!, d!, x - a! * x - c! * y, y - b! * x - d! * y] as const;

export function turn(degrees: number, centre: Point): Move {
  const angle = (degrees * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return about(centre, [cos, sin, -sin, cos]);
}

export const mirror = (isX: boolean, isY: boolean, centre: Point): Move =>
  about(centre, [isX ? -1 : 1, 0, 0, isY ? -1 : 1]);

export const stretch = ([x, y]: Point, fixed: Point): Move => about(fixed, [x, 0, 0, y]);

export function inverse([a, b, c, d, e, f]: Move): Move {
  const area = a * d - b * c;
  return [d / area, -b / area, -c / area, a / area, (c * f - d * e) / area, (b * e - a * f) / area];
}

export function boxAround(points: readonly Point[]): Box {
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  const ends = (values: number[]) =>
    values.reduce(([low, high], at) => [Math.min(low!, at), Math.max(high!, at)], [Infinity, -Infinity]);
  const [left, right] = ends(xs) as [number, number];
  const [top, bottom] = ends(ys) as [number, number];
  return { left, top, right, bottom };
}

export const centreOf = ({ left, top, right, bottom }: Box): Point => [
  (left + right) / 2,
  (top + bottom) / 2,
];

export const cornersOf = ({ left, top, right, bottom }: Box): Line => [
  [left, top],
  [right, top],
  [right, bottom],
  [left, bottom],
  [left, top],
];

/** How often the closed lines go round the point. */
export function windingAt([x, y]: Point, lines: readonly Line[]): number {
  let winding = 0;
  for (const line of lines) {
    for (const [at, [toX, toY]] of line.entries()) {
      const [fromX, fromY] = line.at(at - 1)!;
      if (fromY <= y === toY <= y) continue;
      const crossing = fromX + ((y - fromY) / (toY - fromY)) * (toX - fromX);
      if (crossing > x) winding += toY > fromY ? 1 : -1;
    }
  }
  return winding;
}

export function distanceTo([x, y]: Point, [fromX, fromY]: Point, [toX, toY]: Point): number {
  const [alongX, alongY] = [toX - fromX, toY - fromY];
  const square = alongX ** 2 + alongY ** 2;
  const part = square && Math.min(1, Math.max(0, ((x - fromX) * alongX + (y - fromY) * alongY) / square));
  return Math.hypot(x - fromX - part * alongX, y - fromY - part * alongY);
}

export interface Stroke {
  from: Point;
  to: Point;
}

export const strokesOf = (line: Line): Stroke[] => line.slice(1).map((to, at) => ({ from: line[at]!, to }));

export const lengthOf = ({ from, to }: Stroke) => Math.hypot(to[0] - from[0], to[1] - from[1]);

/** Points on the stroke, no further apart than the step. */
export function pointsOn({ from, to }: Stroke, step: number): Point[] {
  const count = Math.max(1, Math.ceil(lengthOf({ from, to }) / step));
  return Array.from({ length: count }, (_, at): Point => {
    const part = (at + 0.5) / count;
    return [from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part];
  });
}

const CELL = 2;

/** Finds strokes by their place, as a job has tens of thousands. */
export class StrokeMap<S extends Stroke> {
  private readonly cells = new Map<string, S[]>();

  constructor(strokes: Iterable<S>) {
    for (const stroke of strokes) {
      const names = new Set(pointsOn(stroke, CELL / 2).map(([x, y]) => nameOf(x, y)));
      for (const [x, y] of [stroke.from, stroke.to]) names.add(nameOf(x, y));
      for (const name of names) {
        const cell = this.cells.get(name);
        if (cell) cell.push(stroke);
        else this.cells.set(name, [stroke]);
      }
    }
  }

  /** The strokes within the distance, which may be up to a millimetre. */
  near([x, y]: Point, distance: number): S[] {
    const found = new Set<S>();
    // In between, too: rounding may lead past the cell of the point itself.
    for (const cellX of new Set([x - CELL / 2, x, x + CELL / 2].map(cellOf))) {
      for (const cellY of new Set([y - CELL / 2, y, y + CELL / 2].map(cellOf))) {
        for (const stroke of this.cells.get(`${cellX} ${cellY}`) ?? []) {
          if (distanceTo([x, y], stroke.from, stroke.to) <= distance) found.add(stroke);
        }
      }
    }
    return [...found];
  }
}

const cellOf = (value: number) => Math.floor(value / CELL);
const nameOf = (x: number, y: number) => `${cellOf(x)} ${cellOf(y)}`;
