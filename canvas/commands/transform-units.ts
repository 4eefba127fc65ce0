import type { CanvasView } from '../core/canvas-context';
import type { Display } from '../displays/display';
import {
  calculateGroupOrientedBounds,
  calculateSelectedBox,
  getDisplaysBounds,
  groupRotationMatrix,
} from '../displays/display-bounds';
import { applyWorldMatrixToAll } from '../displays/transforms';
import { matrixOf, rotation, rotationAboutPoint, scaling, translation } from '../geometry/matrix';
import { emptyBounds } from '../geometry/rects';
import { resizableSides } from '../geometry/sizes';
import type { Bounds, Point, Size } from '../geometry/types';
import { indexByGroup } from '../selection/units';

// Sizes and places are those of the unit's box, in the world. A unit is a group, or a display without a group.

export interface UnitOptions {
  /** Treats all displays as one unit. */
  displaysAsGroup?: boolean;
  /** Uses the upright box also for a single display, whose box is otherwise turned with it. */
  isUpright?: boolean;
}

/** Used in place of a length of 0, which would destroy the shape for good. */
const NO_LENGTH = 1e-12;

const unitsOf = (displays: Display[], { displaysAsGroup }: UnitOptions) =>
  displaysAsGroup ? [displays] : [...indexByGroup(displays).values()];

const boxOf = (unit: Display[], { isUpright }: UnitOptions) =>
  isUpright ? calculateGroupOrientedBounds(unit, 0) : calculateSelectedBox(unit, 0);

/** Scales each unit along its own axes; its top-left corner stays. */
export function resizeDisplays(
  view: CanvasView,
  displays: Display[],
  { lockAspectRatio, ...options }: Partial<Size> & UnitOptions & { lockAspectRatio?: boolean },
): void {
  if (options.width === undefined && options.height === undefined) return;
  for (const unit of unitsOf(displays, options)) {
    const box = boxOf(unit, options);
    const own = { width: box.innerBounds.width / view.zoom, height: box.innerBounds.height / view.zoom };
    if (!(own.width > 0 && own.height > 0)) continue;
    const { width, height } = resizableSides(options, own);
    const factor = (wanted: number | undefined, length: number) =>
      wanted !== undefined && Math.abs(wanted) > NO_LENGTH ? wanted / length : 1;
    let sx = factor(width, own.width);
    let sy = factor(height, own.height);
    if (lockAspectRatio ?? unit.some(({ lockRatio }) => lockRatio)) {
      if (width === undefined) sx = sy;
      if (height === undefined) sy = sx;
    }
    const { x, y } = box.topLeft;
    const steps = [translation(-x, -y), rotation(-box.rotation), scaling(sx, sy), rotation(box.rotation)];
    applyWorldMatrixToAll(unit, matrixOf(...steps, translation(x, y)));
  }
}

/** How far the displays have to move, in screen pixels, to get the top-left corner of their box to the place. */
export function moveOffsetToPosition(
  view: CanvasView,
  displays: Display[],
  { x, y, ...options }: Partial<Point> & UnitOptions,
): Point {
  const corner = boxOf(displays, options).topLeft;
  const from = view.toWorld(corner);
  const to = view.toScreen({ x: x ?? from.x, y: y ?? from.y });
  return { x: to.x - corner.x, y: to.y - corner.y };
}

/** Moves each unit to the place. A coordinate that isn't given stays. */
export function moveDisplays(
  view: CanvasView,
  displays: Display[],
  { x, y, ...options }: Partial<Point> & UnitOptions,
): void {
  if (x === undefined && y === undefined) return;
  for (const unit of unitsOf(displays, options)) {
    const offset = moveOffsetToPosition(view, unit, { x, y, ...options });
    applyWorldMatrixToAll(unit, translation(offset.x, offset.y));
  }
}

/**
 * The corners that the displays' box will have at another size. A side that isn't given stays, or follows if the ratio is
 * kept.
 */
export function resizeTargetBounds(
  view: CanvasView,
  displays: Display[],
  { width, height, keepRatio = false }: Partial<Size> & { keepRatio?: boolean },
): Bounds {
  if (typeof width !== 'number' && typeof height !== 'number') return emptyBounds();
  const box = getDisplaysBounds(displays, view);
  const ratio = (box.maxY - box.minY) / (box.maxX - box.minX);
  const size = { width: width ?? box.maxX - box.minX, height: height ?? box.maxY - box.minY };
  if (keepRatio && width !== undefined) size.height = width * ratio;
  else if (keepRatio) size.width = size.height / ratio;
  const { x: maxX, y: maxY } = view.toScreen({ x: box.minX + size.width, y: box.minY + size.height });
  return { minX: box.minX, minY: box.minY, maxX, maxY };
}

/** With a pivot on the screen, turns each unit BY the angle. Without one, turns it TO the angle about its own centre. */
export function rotateDisplays(
  displays: Display[],
  { angle, pivot, ...options }: { angle: number; pivot?: Point | 'center' } & UnitOptions,
): void {
  for (const unit of unitsOf(displays, options)) {
    const about = pivot === 'center' ? calculateSelectedBox(unit, 0).center : pivot;
    applyWorldMatrixToAll(unit, about ? rotationAboutPoint(about, angle) : groupRotationMatrix(unit, angle));
  }
}
