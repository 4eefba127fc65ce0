import type { CanvasContext } from '../core/canvas-context';
import type { OutlinedDisplay } from '../displays/display-paths';
import { matrixIn } from '../displays/transforms';
import { nearestOnPolylines } from '../geometry/polylines';
import type { Point } from '../geometry/types';

/** In screen pixels. */
const REACH = 5;

export interface SubPathHit {
  index: number;
  path: string;
  closestPoint: Point;
}

/**
 * The index of the path's contour that is nearest to a point of the world. The search ends early at a contour that almost
 * touches the point.
 */
export function getSubPathIndexByPoint(
  { view }: CanvasContext,
  point: Point,
  display: OutlinedDisplay,
  { distThreshold = REACH }: { distThreshold?: number } = {},
): SubPathHit | undefined {
  const reach = distThreshold / view.zoom;
  const toWorld = matrixIn(display, view);
  let best: (SubPathHit & { distance: number }) | undefined;
  for (const [index, contour] of [...display.toPathData().iterateContoursAsPathData()].entries()) {
    const lines = [contour.clone().transform(toWorld).getPoints()];
    const hit = nearestOnPolylines(point, lines);
    if (!hit || hit.distance > (best?.distance ?? reach)) continue;
    best = { index, path: contour.toString(), closestPoint: hit.nearest, distance: hit.distance };
    if (hit.distance < reach / 4) break;
  }
  if (!best) return undefined;
  const { distance: _distance, ...found } = best;
  return found;
}
