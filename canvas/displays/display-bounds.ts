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

// Results are in the stage's coordinates unless said otherwise.

/** A display that is measured otherwise than by its own box: a masked picture by its mask. */
interface MeasuredOtherwise {
  getTransformerBounds?(): { localBounds: Rect; transform: Matrix };
  /** Set for helpers of mask editing, which are no part of a selection. */
  isMaskTmpObject?: boolean;
}

type Measurable = Container & MeasuredOtherwise;

function measuredBox(display: Measurable): { box: Rect; matrix: Matrix } {
  const measured = display.getTransformerBounds?.();
  if (measured) return { box: measured.localBounds, matrix: measured.transform };
  return { box: display.getLocalBounds(), matrix: worldMatrix(display) };
}

/** The corners of the display's box, from the top left clockwise, written into the list from the offset on. */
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

/** The tight box of the displays in a frame with this rotation; containers count by what they hold. */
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

/** One level only, and what shows. What a vector display or a picture is drawn with is no content of its own. */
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
  // Runs at every move of the pointer: no points are made for corners.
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

/** The upright box of the displays, in the coordinates of another one when that is given. */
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

/** The box of the displays' common upright box, in the container's coordinates when one is given. */
export function getDisplaysBounds(displays: Measurable[], container?: Container): Bounds {
  const { hull } = calculateGroupOrientedBounds(displays, 0);
  if (!container) return pointsBounds(hull);
  const toContainer = invertMatrix(worldMatrix(container));
  return pointsBounds(hull.map((corner) => applyMatrix(toContainer, corner)));
}

export function getWorldRect(item: Measurable | Measurable[]): Rect {
  return boundsToRect(getDisplaysBounds(Array.isArray(item) ? item : [item]));
}

/** Takes the two corners of the bounds, and only these, into the display's coordinates. */
export function boundsToLocal<B extends Bounds>(display: Container, bounds: B): B {
  const toLocal = invertMatrix(worldMatrix(display));
  const { x: minX, y: minY } = applyMatrix(toLocal, { x: bounds.minX, y: bounds.minY });
  const { x: maxX, y: maxY } = applyMatrix(toLocal, { x: bounds.maxX, y: bounds.maxY });
  return Object.assign(bounds, { minX, minY, maxX, maxY });
}
