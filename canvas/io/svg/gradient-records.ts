import { applyMatrix, invertMatrix } from '../../geometry/matrix';
import { getObjBoundAngleFromGlobalAngle, radToDeg } from '../../geometry/points';
import type { Matrix, Point, Rect } from '../../geometry/types';
import type { Gradient, GradientStop } from '../../vocab/display-style';

// A gradient of the canvas covers the box of its display. The matrices lead from the gradient's own coordinates to those of
// the box, including all transforms in between.

export interface LinearAxis {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

/** Undefined if the gradient has no length. */
export function linearGradientRecord(
  { x1, y1, x2, y2 }: LinearAxis,
  matrix: Matrix,
  box: Rect,
  stops: GradientStop[],
): Gradient | undefined {
  const dx = x2 - x1;
  const dy = y2 - y1;
  const square = dx * dx + dy * dy;
  const { a, b, c, d } = invertMatrix(matrix);
  // In a skewed gradient the colours change at right angles to its stripes, not along its axis.
  const slope = { x: (a * dx + b * dy) / square, y: (c * dx + d * dy) / square };
  const steepness = Math.hypot(slope.x, slope.y);
  if (!Number.isFinite(steepness) || steepness === 0) return undefined;
  const cosine = slope.x / steepness;
  const sine = slope.y / steepness;
  const middle = applyMatrix(matrix, { x: (x1 + x2) / 2, y: (y1 + y2) / 2 });
  return {
    type: 'linear',
    ...shareOfBox(middle, box),
    length: 1 / steepness / Math.hypot(cosine * box.width, sine * box.height),
    angle: getObjBoundAngleFromGlobalAngle(radToDeg(Math.atan2(sine, cosine)), box.height / box.width),
    stops,
  };
}

export interface RadialCircle {
  cx: number;
  cy: number;
  r: number;
}

export function radialGradientRecord(
  { cx, cy, r }: RadialCircle,
  matrix: Matrix,
  box: Rect,
  stops: GradientStop[],
): Gradient | undefined {
  const { a, b, c, d } = matrix;
  if (!(r > 0) || a * d === b * c) return undefined;
  // The circle has become an ellipse. Computes its half axes and its angle.
  const across = a * a + c * c;
  const down = b * b + d * d;
  const mixed = a * b + c * d;
  const isUpright = Math.abs(mixed) < 1e-9 * (across + down);
  const spread = Math.hypot((across - down) / 2, mixed);
  const half = (across + down) / 2;
  const rx = isUpright ? across : half + spread;
  const ry = isUpright ? down : Math.max(0, half - spread);
  return {
    type: 'radial',
    ...shareOfBox(applyMatrix(matrix, { x: cx, y: cy }), box),
    r: (r * Math.sqrt(rx)) / box.width,
    ry: (r * Math.sqrt(ry)) / box.height,
    angle: isUpright ? 0 : radToDeg(Math.atan2(2 * mixed, across - down) / 2),
    stops,
  };
}

function shareOfBox({ x, y }: Point, box: Rect): { cx: number; cy: number } {
  return { cx: (x - box.x) / box.width, cy: (y - box.y) / box.height };
}
