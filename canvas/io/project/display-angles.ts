/*
 * Separates a display's rotation from its box, by turning its corners in the world back about
 * their common centre.
 */
import type { CanvasContext } from '../../core/canvas-context';
import type { Display } from '../../displays/display';
import { matrixIn } from '../../displays/transforms';
import { applyMatrix } from '../../geometry/matrix';
import { degToRad, rotatePoint } from '../../geometry/points';
import { pointsRect, rectCorners } from '../../geometry/rects';
import type { Point, Rect } from '../../geometry/types';

export interface CenterRotateBounds {
  id: string;
  center: Point;
  /** Degrees. */
  angle: number;
  /** The display's box before its rotation. */
  rect: Rect;
  /**
   * Corners of the upright box. Turning them by the angle about the centre gives the other list.
   */
  ptsNonRotation: Point[];
  ptsWithRotation: Point[];
}

/** The box of a display in the world, before and after it is turned about its centre. */
export function centerRotateBounds({ scene, view }: CanvasContext, display: Display): CenterRotateBounds {
  const matrix = matrixIn(display, view);
  const { x, y, width, height } = display.getLocalBounds();
  const center = applyMatrix(matrix, { x: x + width / 2, y: y + height / 2 });
  // A record without an angle counts as not turned.
  const { angle = 0 } = scene.record(display);
  const turn = (points: Point[], degrees: number) =>
    points.map((point) => rotatePoint(point, degToRad(degrees), center));
  // A box of 100 by 50 at 90 degrees covers 50 by 100 in the world. Turned back by -90, its
  // corners span 100 by 50 again.
  const rect = pointsRect(turn(rectCorners({ x, y, width, height }, matrix), -angle));
  const ptsNonRotation = rectCorners(rect);
  return {
    id: display.id,
    center,
    angle,
    rect,
    ptsNonRotation,
    ptsWithRotation: turn(ptsNonRotation, angle),
  };
}
