import { matrixOf, matrixToArray, rotation, scaling, translation } from '../geometry/matrix';
import {
  degToRad,
  getObjBoundAngleFromGlobalAngle,
  pointAngle,
  pointDistance,
  radToDeg,
  rotatePoint,
} from '../geometry/points';
import type { Point, Rect, Size } from '../geometry/types';
import type { Gradient } from '../vocab/display-style';
import { GradientType } from '../vocab/display-types';
import { toCanvasLinearGradient } from './gradient-geometry';

/** The ends of a gradient, as fractions of the box that it covers. */
export interface GradientEnds {
  begin: Point;
  end: Point;
  /** Only for radial gradients: the end of the second radius. */
  ry?: Point;
}

/** A new linear gradient runs from side to side, a new radial one from the middle outwards. */
export function initialEnds(type: GradientType): GradientEnds {
  if (type === GradientType.LINEAR) return { begin: { x: 0, y: 0.5 }, end: { x: 1, y: 0.5 } };
  return { begin: { x: 0.5, y: 0.5 }, end: { x: 1, y: 0.5 }, ry: { x: 0.5, y: 1 } };
}

const toShares = ({ x, y }: Point, { width, height }: Size): Point => ({ x: x / width, y: y / height });
const fromShares = ({ x, y }: Point, { width, height }: Size): Point => ({ x: x * width, y: y * height });

export function endsOfGradient(gradient: Gradient, size: Size): GradientEnds {
  if (gradient.type !== GradientType.RADIAL) {
    const { x1, y1, x2, y2 } = toCanvasLinearGradient(gradient, size);
    return { begin: toShares({ x: x1, y: y1 }, size), end: toShares({ x: x2, y: y2 }, size) };
  }
  const { angle = 0, cx = 0.5, cy = 0.5, r = 0.5, ry = 0.5 } = gradient;
  const begin = { x: cx, y: cy };
  const centre = fromShares(begin, size);
  const place = (offset: Point) => {
    const { x, y } = rotatePoint(offset, degToRad(angle));
    return toShares({ x: centre.x + x, y: centre.y + y }, size);
  };
  return { begin, end: place({ x: r * size.width, y: 0 }), ry: place({ x: 0, y: ry * size.height }) };
}

/** The shortest length of a gradient, as a fraction of the box. Without any length it would have no direction. */
const LEAST_LENGTH = 0.001;

/**
 * The fields of a gradient's style that describe its place in a box of this size. All fields are always set: styles are
 * merged, and values of the other type must not remain.
 */
export function placeGradient({ begin, end, ry }: GradientEnds, size: Size): Partial<Gradient> {
  const { width, height } = size;
  const from = fromShares(begin, size);
  const to = fromShares(end, size);
  const direction = pointAngle(from, to);
  const length = pointDistance(from, to);
  if (ry) {
    const second = pointDistance(from, fromShares(ry, size));
    return {
      type: GradientType.RADIAL,
      length: 1,
      angle: radToDeg(direction),
      cx: begin.x,
      cy: begin.y,
      r: Math.max(length / width, LEAST_LENGTH),
      ry: Math.max(second / height, LEAST_LENGTH),
    };
  }
  const whole = Math.hypot(Math.cos(direction) * width, Math.sin(direction) * height);
  return {
    type: GradientType.LINEAR,
    angle: getObjBoundAngleFromGlobalAngle(radToDeg(direction), height / width),
    length: Math.max(length / whole, LEAST_LENGTH),
    cx: (begin.x + end.x) / 2,
    cy: (begin.y + end.y) / 2,
    r: 0.5,
    ry: 0.5,
  };
}

/** Moves one end. The second radius stays at a right angle to the first, even if the box isn't square. */
export function moveEnd(ends: GradientEnds, name: keyof GradientEnds, to: Point, size: Size): GradientEnds {
  const moved = { ...ends, [name]: to };
  if (!ends.ry) return moved;
  const distance = (from: Point, end: Point) => pointDistance(fromShares(from, size), fromShares(end, size));
  const radius = name === 'ry' ? distance(moved.begin, to) : distance(ends.begin, ends.ry);
  const from = fromShares(moved.begin, size);
  const { x, y } = rotatePoint({ x: 0, y: radius }, pointAngle(from, fromShares(moved.end, size)));
  return { ...moved, ry: toShares({ x: from.x + x, y: from.y + y }, size) };
}

/** The place nearest to the point on the way from `a` to `b`, from 0 to 1. */
export function projectRatioOnSegment(p: Point, a: Point, b: Point): number {
  const dx = b.x - a.x;
  const dy = b.y - a.y;
  const ratio = ((p.x - a.x) * dx + (p.y - a.y) * dy) / (dx * dx + dy * dy || 1);
  return Math.min(1, Math.max(0, ratio));
}

/** The clockwise angle from the first direction to the second, from 0 to a full turn. */
export function angleBetweenVectors(a: Point, b: Point): number {
  const angle = Math.atan2(a.x * b.y - a.y * b.x, a.x * b.x + a.y * b.y);
  return angle < 0 ? angle + 2 * Math.PI : angle;
}

export type GradientData =
  | { x1: number; y1: number; x2: number; y2: number }
  | { cx: number; cy: number; r: number; matrix: number[] };

/** The gradient in the form for a canvas or an SVG. The points are in the coordinates in which it is painted. */
export function gradientData(begin: Point, end: Point, ry?: Point): GradientData {
  if (!ry) return { x1: begin.x, y1: begin.y, x2: end.x, y2: end.y };
  const width = 2 * pointDistance(begin, end);
  const height = 2 * pointDistance(begin, ry);
  const turn = angleBetweenVectors({ x: 1, y: 0 }, { x: end.x - begin.x, y: end.y - begin.y });
  const matrix = matrixOf(
    scaling(width, height),
    translation(-width / 2, -height / 2),
    rotation(turn),
    translation(width / 2, height / 2),
  );
  return { cx: 0.5, cy: 0.5, r: 0.5, matrix: matrixToArray(matrix) };
}

export function pointInBox(share: Point, { x, y, width, height }: Rect): Point {
  return { x: x + share.x * width, y: y + share.y * height };
}

export const shareOfBox = (point: Point, { x, y, width, height }: Rect): Point =>
  toShares({ x: point.x - x, y: point.y - y }, { width, height });
