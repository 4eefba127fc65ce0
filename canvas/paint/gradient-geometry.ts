import { matrixOf, matrixToArray, rotation, scaling, translation } from '../geometry/matrix';
import { degToRad, getGlobalAngleFromObjBoundAngle } from '../geometry/points';
import type { Size } from '../geometry/types';
import { MM_PER_PT } from '../vocab/constants';
import type { Gradient, GradientStop, StrokePaint } from '../vocab/display-style';

const LARGE = 1024;
const SMALL = 128;
/** The longest side of the texture. Long thin boxes would need more than a texture can have. */
const MOST_PIXELS = 2048;
/** In pixels, between two colour stops of a radial gradient. */
const STOP_SPACING = 5;

/** How many pixels a unit gets in the picture of a gradient that covers the box. */
export function gradientTextureScale({ width, height }: Size, extra = 0): number {
  const w = width + extra;
  const h = height + extra;
  if (w > LARGE || h > LARGE) return 0.1 * Math.min(LARGE / w, LARGE / h);
  if (w >= SMALL && h >= SMALL) return 1;
  return Math.min(2 * Math.max(SMALL / w, SMALL / h), MOST_PIXELS / Math.max(w, h));
}

/** The colour as #rrggbbaa. */
export function colorWithAlpha(color: number, alpha: number): string {
  const opacity = Math.round(255 * Math.min(1, Math.max(0, alpha)));
  return `#${color.toString(16).padStart(6, '0')}${opacity.toString(16).padStart(2, '0')}`;
}

/** How far a stroke can reach beyond its path, in millimetres. */
export function strokeReach({ width, miterLimit, alignment }: StrokePaint): number {
  return (width || 1) * (miterLimit || 4) * MM_PER_PT * alignment;
}

export interface CanvasLinearGradient {
  type: 'linear';
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

/** The ends of the gradient's axis, relative to the top-left corner of the box. */
export function toCanvasLinearGradient(
  { angle = 0, length = 1, cx = 0.5, cy = 0.5 }: Gradient,
  { width, height }: Size,
): CanvasLinearGradient {
  const direction = degToRad(getGlobalAngleFromObjBoundAngle(angle, height / width));
  const cosine = Math.cos(direction);
  const sine = Math.sin(direction);
  const half = (length * Math.hypot(cosine * width, sine * height)) / 2;
  const x = cx * width;
  const y = cy * height;
  return {
    type: 'linear',
    x1: x - half * cosine,
    y1: y - half * sine,
    x2: x + half * cosine,
    y2: y + half * sine,
  };
}

export interface CanvasRadialGradient {
  type: 'radial';
  cx: number;
  cy: number;
  r: number;
  /** Leads from the circle to the picture. */
  matrix: [number, number, number, number, number, number];
}

export function toCanvasRadialGradient(
  { angle = 0, cx = 0.5, cy = 0.5, r = 0.5, ry = 0.5 }: Gradient,
  scale: number,
  { width, height }: Size,
  extra = 0,
): CanvasRadialGradient {
  const halfWidth = (width / 2) * scale;
  const halfHeight = (height / 2) * scale;
  const margin = (extra / 2) * scale;
  const matrix = matrixOf(
    scaling(2 * halfWidth, 2 * halfHeight),
    translation(-halfWidth, -halfHeight),
    scaling(r / 0.5, ry / 0.5),
    rotation(degToRad(angle)),
    translation(halfWidth + margin, halfHeight + margin),
    translation((cx - 0.5) * width * scale, (cy - 0.5) * height * scale),
  );
  return { type: 'radial', cx: 0.5, cy: 0.5, r: 0.5, matrix: matrixToArray(matrix) };
}

/** Adds the stops in order, with a few pixels between them. Otherwise a radial gradient shows steps. */
export function addSpacedColorStops(
  gradient: Pick<CanvasGradient, 'addColorStop'>,
  stops: GradientStop[],
  { width, height }: Size,
): void {
  const spacing = STOP_SPACING / Math.max(width, height);
  stops.forEach(({ offset, color, alpha }, index) => {
    const next = stops[index + 1];
    const isNear = next && next.offset - offset < spacing;
    gradient.addColorStop(isNear ? Math.max(next.offset - spacing, 0) : offset, colorWithAlpha(color, alpha));
  });
}
