import { applyMatrix, matrixOf, rotation, scaling, translation } from './matrix';
import type { PathCommand } from './path-command';
import { lerpPoint, rotatePoint } from './points';
import type { Matrix, Point, Size } from './types';

const FULL_TURN = 2 * Math.PI;
/** The smallest angle. Without it, a sector with equal angles would be invisible and couldn't be changed. */
const SLIVER = 0.000001;

/** A sector, ring or circle about the origin; the hole's radius is `innerRatio` of the outer one. */
export function sectorPath(
  radius: number,
  innerRatio: number,
  startAngle: number,
  endAngle: number,
): PathCommand[] {
  let [from, to] = [startAngle, endAngle].sort((a, b) => a - b) as [number, number];
  if (from === to) to += SLIVER;
  const isFull = to - from >= FULL_TURN;
  if (isFull) [from, to] = [0, FULL_TURN];

  const outer = arcCommands(radius, from, to);
  const close: PathCommand = { type: 'Z', values: [] };
  const inner = innerRatio > 0 ? reverseScaledCurves(outer, scaling(innerRatio)) : [];
  if (isFull) return inner.length > 0 ? [...outer, close, ...inner, close] : [...outer, close];
  if (inner.length > 0) return [...outer, ...moveAsLine(inner), close];
  return [{ type: 'M', values: [0, 0] }, ...moveAsLine(outer), close];
}

function arcCommands(radius: number, from: number, to: number): PathCommand[] {
  const pieces = pieceCount(to - from);
  const angle = (to - from) / pieces;
  const handle = (4 / 3) * Math.tan(angle / 4) * radius;
  const end = rotatePoint({ x: radius, y: 0 }, angle);
  const piece: Point[] = [
    { x: radius, y: handle },
    { x: end.x + handle * Math.sin(angle), y: end.y - handle * Math.cos(angle) },
    end,
  ];
  const start = rotatePoint({ x: radius, y: 0 }, from);
  const commands: PathCommand[] = [{ type: 'M', values: [start.x, start.y] }];
  for (let index = 0; index < pieces; index++) {
    const points = piece.map((point) => rotatePoint(point, from + index * angle));
    commands.push({ type: 'C', values: points.flatMap(({ x, y }) => [x, y]) });
  }
  return commands;
}

function pieceCount(span: number): number {
  if (span >= FULL_TURN) return 4;
  if (span >= Math.PI) return 8;
  if (span >= Math.PI / 2) return 4;
  return span >= Math.PI / 4 ? 3 : 2;
}

function moveAsLine([move, ...others]: PathCommand[]): PathCommand[] {
  return [{ type: 'L', values: move!.values }, ...others];
}

/** Transforms and reverses a move and its cubic curves, which makes a hole in the contour that they draw. */
export function reverseScaledCurves(commands: PathCommand[], matrix: Matrix): PathCommand[] {
  const points: Point[] = [];
  for (const { values } of commands) {
    for (let at = 0; at < values.length; at += 2) {
      points.push(applyMatrix(matrix, { x: values[at]!, y: values[at + 1]! }));
    }
  }
  const [start, ...others] = points.reverse();
  const reversed: PathCommand[] = [{ type: 'M', values: [start!.x, start!.y] }];
  for (let at = 0; at < others.length; at += 3) {
    reversed.push({ type: 'C', values: others.slice(at, at + 3).flatMap(({ x, y }) => [x, y]) });
  }
  return reversed;
}

export interface PolygonOptions extends Size {
  count: number;
  /** If above 0, a second list has the same shape as a hole, scaled by this factor. */
  innerRadius?: number;
}

/** Corners are computed on a circle of height 1 and then stretched to their box, which may be flat. */
const CENTRE: Point = { x: 0.5, y: 0.5 };
const TIP: Point = { x: 0.5, y: 0 };

/** A polygon with more corners looks like a circle. A design from a stranger could ask for more than a phone can hold. */
const MOST_CORNERS = 10_000;

/** The corners in a box at the origin, clockwise from the top middle. */
export function regularPolygonPoints({ count, innerRadius = 0, ...size }: PolygonOptions): Point[][] {
  return withHole(turnedAboutCentre([TIP], Math.min(count, MOST_CORNERS), size), innerRadius, size);
}

/**
 * Like a regular polygon, but with an inner corner after each tip, whose distance from the centre is scaled by `innerScale`.
 */
export function starPoints({
  count: wanted,
  innerScale,
  innerRadius = 0,
  ...size
}: PolygonOptions & { innerScale: number }): Point[][] {
  const count = Math.min(wanted, MOST_CORNERS);
  const valley = lerpPoint(CENTRE, rotatePoint(TIP, Math.PI / count, CENTRE), innerScale);
  return withHole(turnedAboutCentre([TIP, valley], count, size), innerRadius, size);
}

function turnedAboutCentre(vertices: Point[], count: number, { width, height }: Size): Point[] {
  const points: Point[] = [];
  for (let index = 0; index < count; index++) {
    for (const vertex of vertices) {
      const { x, y } = rotatePoint(vertex, (index * FULL_TURN) / count, CENTRE);
      points.push({ x: x * width, y: y * height });
    }
  }
  return points;
}

function withHole(points: Point[], innerRadius: number, { width, height }: Size): Point[][] {
  if (!(innerRadius > 0)) return [points];
  const centre = { x: width / 2, y: height / 2 };
  return [points, points.map((point) => lerpPoint(centre, point, innerRadius)).reverse()];
}

/** `top` and `bottom` are the lengths of these edges as fractions of the width. */
export function trapezoidPoints({
  width,
  height,
  top,
  bottom,
}: Size & { top: number; bottom: number }): Point[] {
  const topInset = (width * (1 - top)) / 2;
  const bottomInset = (width * (1 - bottom)) / 2;
  return [
    { x: topInset, y: 0 },
    { x: width - topInset, y: 0 },
    { x: width - bottomInset, y: height },
    { x: bottomInset, y: height },
  ];
}

/** A heart with a width of about 1. With 0.5 for each number it has its plain form. */
export function heartPath(pointiness: number, tilt: number, plumpness: number): PathCommand[] {
  const tip = { x: 0, y: 0.454609 };
  const turn = matrixOf(
    translation(-tip.x, -tip.y),
    rotation((tilt - 0.5) * -0.7),
    translation(tip.x, tip.y),
  );
  const tipHandle = (side: 1 | -1) =>
    applyMatrix(turn, { x: tip.x + side * 0.181818, y: tip.y - 0.363636 * pointiness });
  const right = tipHandle(1);
  const left = tipHandle(-1);
  const notch = { x: 0, y: -0.299936 };
  const notchHandle = { x: 0.181818, y: notch.y - 0.272728 };
  const lobe = { x: 0.5 + (plumpness - 0.5) * 0.19, y: -0.181754 + (plumpness - 0.5) * 0.19 };
  const reach = 0.2727269 + (plumpness - 0.5) * 0.07;
  const below = lobe.y + reach;
  const above = lobe.y - reach;
  return [
    { type: 'M', values: [tip.x, tip.y] },
    { type: 'C', values: [right.x, right.y, lobe.x, below, lobe.x, lobe.y] },
    { type: 'C', values: [lobe.x, above, notchHandle.x, notchHandle.y, notch.x, notch.y] },
    { type: 'C', values: [-notchHandle.x, notchHandle.y, -lobe.x, above, -lobe.x, lobe.y] },
    { type: 'C', values: [-lobe.x, below, left.x, left.y, tip.x, tip.y] },
    { type: 'Z', values: [] },
  ];
}
