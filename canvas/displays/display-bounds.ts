import type { Container } from 'pixi.js';
import { applyMatrix, invertMatrix, matrixOf, translation, rotation as turn } from '../geometry/matrix';
import { OrientedBounds } from '../geometry/oriented-bounds';
import { degToRad } from '../geometry/points';
import {
  addPointToBounds,
  addRectToBounds,
  boundsToRect,
  emptyBounds,
  pointsBounds,
  rectCorners,
} from '../geometry/rects';
import type { Bounds, Matrix, Point, Rect } from '../geometry/types';
import { Display } from './display';
import { worldMatrix } from './transforms';

// Results are in stage coordinates unless stated otherwise.

/** A display that isn't measured by its own box, such as a masked picture. */
interface MeasuredOtherwise {
  getTransformerBounds?(): { localBounds: Rect; transform: Matrix };
  /** Set for helpers of mask editing, which don't belong to a selection. */
  isMaskTmpObject?: boolean;
}

type Measurable = Container & MeasuredOtherwise;

function measuredBox(display: Measurable): { box: Rect; matrix: Matrix } {
  const measured = display.getTransformerBounds?.();
  if (measured) return { box: measured.localBounds, matrix: measured.transform };
  return { box: display.getLocalBounds(), matrix: worldMatrix(display) };
}

/** The corners of the display's box, clockwise from the top left. They are written into `out` from the offset on. */
export function calculateTransformedCorners(display: Measurable, out: Point[] = [], offset = 0): Point[] {
  if (display.destroyed) return out;
  const { box, matrix } = measuredBox(display);
  rectCorners(box, matrix).forEach((corner, index) => {
    out[offset + index] = corner;
  });
  return out;
}

/** The display's box, turned as the display is. */
export function calculateOrientedBounds(display: Measurable, out = new OrientedBounds()): OrientedBounds {
  if (display.destroyed) return out;
  const { matrix } = measuredBox(display);
  return orientedBox([display], Math.atan2(matrix.b, matrix.a), out);
}

/** The tight box of the displays at this rotation. Containers are measured by their content. */
export function calculateGroupOrientedBounds(
  displays: Measurable[],
  rotation: number,
  out = new OrientedBounds(),
): OrientedBounds {
  const measured = displays.filter(({ destroyed }) => !destroyed).flatMap(contentOf);
  return orientedBox(measured, rotation, out);
}

/** The box of a selection: a single display keeps its own rotation. */
export function calculateSelectedBox(
  displays: Measurable[],
  rotation: number,
  out = new OrientedBounds(),
): OrientedBounds {
  const selected = displays.filter(({ destroyed, isMaskTmpObject }) => !destroyed && !isMaskTmpObject);
  return selected.length === 1
    ? calculateOrientedBounds(selected[0]!, out)
    : orientedBox(selected, rotation, out);
}

/** The visible children, one level deep. The parts that only draw a vector display or a picture don't count. */
function contentOf(display: Measurable): Measurable[] {
  const all = display instanceof Display ? display.displays : display.children;
  const children = all.filter(({ visible }) => visible);
  if (children.length === 0) return [display];
  return children.filter((child) => {
    const { width, height } = child.getLocalBounds();
    return width !== 0 || height !== 0;
  });
}

function orientedBox(displays: Measurable[], rotation: number, out: OrientedBounds): OrientedBounds {
  const cosine = Math.cos(-rotation);
  const sine = Math.sin(-rotation);
  const frame = emptyBounds();
  // Computed without creating points, as this runs at every move of the pointer.
  for (const display of displays) {
    const { box, matrix } = measuredBox(display);
    const { a, b, c, d, tx, ty } = matrix;
    for (let corner = 0; corner < 4; corner++) {
      const x = corner % 2 === 0 ? box.x : box.x + box.width;
      const y = corner < 2 ? box.y : box.y + box.height;
      const worldX = a * x + c * y + tx;
      const worldY = b * x + d * y + ty;
      addPointToBounds(frame, worldX * cosine - worldY * sine, worldX * sine + worldY * cosine);
    }
  }
  return out.setFromTurnedFrame(frame, rotation);
}

/** Turns the displays together about the centre of their common box, to an angle in degrees. */
export function groupRotationMatrix(displays: Measurable[], degrees: number): Matrix {
  const { center, rotation } = calculateGroupOrientedBounds(displays, 0);
  return matrixOf(
    translation(-center.x, -center.y),
    turn(degToRad(degrees) - rotation),
    translation(center.x, center.y),
  );
}

/** The upright box of the displays, on the stage or in the coordinates of another display. */
export function calcObjsBounds(
  displays: Measurable[],
  { withStroke = false, relativeObj }: { withStroke?: boolean; relativeObj?: Container } = {},
): Bounds {
  const bounds = emptyBounds();
  const toRelative = relativeObj && invertMatrix(worldMatrix(relativeObj));
  for (const display of displays) {
    if (display.destroyed) continue;
    const rect =
      withStroke && display instanceof Display ? display.getStrokeBounds() : getDisplayRect(display);
    if (rect.width !== 0 || rect.height !== 0) addRectToBounds(bounds, rect, toRelative);
  }
  return bounds;
}

function getDisplayRect(display: Measurable): Rect {
  const { box, matrix } = measuredBox(display);
  return boundsToRect(pointsBounds(rectCorners(box, matrix)));
}

/** The displays' common upright box. In a turned container, this is the box around that box. */
export function getDisplaysBounds(displays: Measurable[], container?: Container): Bounds {
  const { hull } = calculateGroupOrientedBounds(displays, 0);
  if (!container) return pointsBounds(hull);
  const toContainer = invertMatrix(worldMatrix(container));
  return pointsBounds(hull.map((corner) => applyMatrix(toContainer, corner)));
}

export function getWorldRect(item: Measurable | Measurable[]): Rect {
  return boundsToRect(getDisplaysBounds(Array.isArray(item) ? item : [item]));
}

/** Converts only the two corners of the bounds to the display's coordinates. */
export function boundsToLocal<B extends Bounds>(display: Container, bounds: B): B {
  const toLocal = invertMatrix(worldMatrix(display));
  const { x: minX, y: minY } = applyMatrix(toLocal, { x: bounds.minX, y: bounds.minY });
  const { x: maxX, y: maxY } = applyMatrix(toLocal, { x: bounds.maxX, y: bounds.maxY });
  return Object.assign(bounds, { minX, minY, maxX, maxY });
}
