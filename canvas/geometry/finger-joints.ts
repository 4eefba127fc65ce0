import { applyMatrix, IDENTITY, matrixOf, translation } from './matrix';
import { assertHoldable } from './part-limit';
import { pointsBounds } from './rects';
import type { Matrix, Point } from './types';

/** The number of fingers and gaps together, which is always odd. */
export function fingerCount(length: number, tabWidth: number): number {
  const fitting = Math.floor(length / tabWidth) - 2;
  assertHoldable(fitting);
  return Math.max(1, fitting % 2 === 0 ? fitting - 1 : fitting);
}

/** The fingers and gaps of a side. They begin behind a margin. */
function segmentsOf(length: number, tabWidth: number) {
  const count = fingerCount(length, tabWidth);
  // A finger as wide as the whole side would leave no corner, and the walls couldn't be put together.
  const width = tabWidth < length ? tabWidth : length / 3;
  return { count, width, margin: (length - count * width) / 2 };
}

export interface Joint {
  length: number;
  tabWidth: number;
  thickness: number;
  /** Half the kerf, which is what the cut takes from each side. */
  padding: number;
  placement?: Matrix;
}

/**
 * One side of a panel. Its fingers stick out from the base line. With `isOut`, the side itself lies further out and has
 * notches down to the base line, for the fingers of the other panel.
 */
export function fingerEdge({
  length,
  tabWidth,
  thickness,
  padding,
  placement = IDENTITY,
  isOut = false,
  removeStartAndEnd = false,
}: Joint & { isOut?: boolean; removeStartAndEnd?: boolean }): Point[] {
  const { count, width, margin } = segmentsOf(length, tabWidth);
  const baseLevel = isOut ? -thickness : 0;
  const otherLevel = isOut ? 0 : -thickness;
  const points = [{ x: 0, y: baseLevel }];
  for (let index = 0; index <= count; index++) {
    const isStart = index % 2 === 0;
    const x = margin + index * width + (isStart ? -padding : padding);
    points.push({ x, y: isStart ? baseLevel : otherLevel }, { x, y: isStart ? otherLevel : baseLevel });
  }
  points.push({ x: length, y: baseLevel });
  if (isOut && !removeStartAndEnd) {
    points.unshift({ x: 0, y: 0 });
    points.push({ x: length, y: 0 });
  }
  return points.map((point) => applyMatrix(placement, point));
}

/** Slots for the fingers of another panel's edge. */
export function slotRow({ length, tabWidth, thickness, padding, placement = IDENTITY }: Joint): Point[][] {
  const { count, width, margin } = segmentsOf(length, tabWidth);
  const slots: Point[][] = [];
  for (let index = 0; index <= count; index += 2) {
    const left = margin + index * width + padding;
    const right = margin + (index + 1) * width - padding;
    slots.push(
      [
        { x: left, y: 0 },
        { x: left, y: -thickness },
        { x: right, y: -thickness },
        { x: right, y: 0 },
      ].map((point) => applyMatrix(placement, point)),
    );
  }
  return slots;
}

const SAME_POINT = 1e-8;

/** Joins the lists to one outline, without repeated points. */
export function joinPointLists(...lists: Point[][]): Point[] {
  const points = lists.flat();
  return points.filter(({ x, y }, index) => {
    const next = points[(index + 1) % points.length]!;
    return Math.abs(x - next.x) > SAME_POINT || Math.abs(y - next.y) > SAME_POINT;
  });
}

export function shiftToOrigin(points: Point[]): Point[] {
  const { minX, minY } = pointsBounds(points);
  return points.map(({ x, y }) => ({ x: x - minX, y: y - minY }));
}

/** A rotation by quarter turns, without the rounding errors of sine and cosine. */
export function quarterTurns(turns: -1 | 1 | 2): Matrix {
  const cosine = turns === 2 ? -1 : 0;
  const sine = turns === 2 ? 0 : turns;
  return { a: cosine, b: sine, c: -sine, d: cosine, tx: 0, ty: 0 };
}

export type Side = 'top' | 'right' | 'bottom' | 'left';

/** The matrix that puts an edge on a side of a panel. The four edges run clockwise around it. */
export function sidePlacement(side: Side, width: number, height: number): Matrix {
  if (side === 'right') return matrixOf(quarterTurns(1), translation(width, 0));
  if (side === 'bottom') return matrixOf(quarterTurns(2), translation(width, height));
  if (side === 'left') return matrixOf(quarterTurns(-1), translation(0, height));
  return IDENTITY;
}
