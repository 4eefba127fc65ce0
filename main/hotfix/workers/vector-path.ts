/*
 * Turns displays into path data and joins the texts in the order of the displays. A display with
 * `dPath` has its path transformed by a matrix made from its placement; any other is drawn from
 * its point lists.
 */
import { degToRad } from '@/canvas/geometry/points';
import { transformPath } from '@/canvas/geometry/svg-path';
import type { Matrix, Point } from '@/canvas/geometry/types';

/** A vector display in the canvas's own format, in the coordinates of its viewport. */
export type VectorDisplay =
  | {
      type: 'PATH';
      dPath: string;
      pivot: Point;
      scale: Point;
      /** Degrees. */
      angle: number;
      /** Radians. */
      skew: Point;
      x: number;
      y: number;
    }
  | { type: string; realPointList?: Point[][] };

const DECIMALS = 5;

/** The outlines of all displays in one path data text. */
export function genVectorZeroOffsetPath(displays: VectorDisplay[]): string {
  return displays.map(toPathText).join('');
}

function toPathText(display: VectorDisplay): string {
  if ('dPath' in display) {
    return transformPath(display.dPath, placementOf(display), { fractionPrecision: DECIMALS }).toString();
  }
  const { realPointList = [] } = display;
  if (realPointList.length === 0) return 'M0,0';
  // Each list becomes a closed subpath of its own: "M" for the first point, "L" for the others,
  // then "Z".
  return realPointList
    .map((points) => `${points.map(({ x, y }, at) => `${at === 0 ? 'M' : 'L'}${x}, ${y}`).join('')}Z`)
    .join('');
}

/**
 * The translation is chosen so that the pivot lands on (x, y). With pivot (1, 1), scale (2, 3),
 * 90° and no skew, a = 0, b = 2, c = -3 and d = 0; for (10, 20) this gives tx = 13 and ty = 18.
 */
function placementOf({ angle, scale, skew, pivot, x, y }: Extract<VectorDisplay, { dPath: string }>): Matrix {
  const turn = degToRad(angle);
  const a = Math.cos(turn + skew.y) * scale.x;
  const b = Math.sin(turn + skew.y) * scale.x;
  const c = -Math.sin(turn - skew.x) * scale.y;
  const d = Math.cos(turn - skew.x) * scale.y;
  return { a, b, c, d, tx: x - (pivot.x * a + pivot.y * c), ty: y - (pivot.x * b + pivot.y * d) };
}
