import type { CanvasView } from '../core/canvas-context';
import type { Display } from '../displays/display';
import type { OutlinedDisplay } from '../displays/display-paths';
import { applyMatrix, invertMatrix } from '../geometry/matrix';
import { nearestOnPolylines } from '../geometry/polylines';
import { pointToRectDistance } from '../geometry/rects';
import { segmentsCross } from '../geometry/segments';
import type { Bounds, Point } from '../geometry/types';
import { type Contour, CURVE_TOLERANCE, outlineOf } from '../path/outline';
import { DisplayType, PointEventsMode } from '../vocab/display-types';
import { displayToViewportMatrix, worldBoundsOf } from './world-bounds';

/** The distance of displays that are out of reach. */
export const FAR = Number.MAX_SAFE_INTEGER;

const isOutlined = (display: Display): display is OutlinedDisplay => 'toPathData' in display;

/** The outline as lines in the world, exact enough for the largest zoom. */
function worldOutline(display: OutlinedDisplay, view: CanvasView): Contour[] {
  return outlineOf(display.toPathData().transform(displayToViewportMatrix(display, view)), CURVE_TOLERANCE)
    .contours;
}

export function distanceToPolylines(point: Point, lines: Iterable<ArrayLike<number>>, reach = FAR): number {
  const distance = nearestOnPolylines(point, lines)?.distance ?? FAR;
  return distance > reach ? FAR : distance;
}

/**
 * The distance from a point of the world to the display, in millimetres. It is 0 inside of a fill and right next to the
 * outline, and `FAR` beyond the reach. For filled displays the reach is shorter, as their area is easy to hit.
 */
export function distanceToDisplay(point: Point, display: Display, view: CanvasView, reach: number): number {
  const local = applyMatrix(invertMatrix(displayToViewportMatrix(display, view)), point);
  const { minX, minY, maxX, maxY } = display.getLocalBounds();
  const { x: sx, y: sy } = display.scale;
  if (pointToRectDistance(local.x, local.y, minX, minY, maxX, maxY, sx, sy) > reach) return FAR;
  const isFilled = display.hasVisibleFill() || display.pointEvents === PointEventsMode.ALL;
  const isSolid = isFilled || display.type === DisplayType.BITMAP;
  if ((isSolid || display.type === DisplayType.COMPONENT) && display.containsPointExact(local)) return 0;
  if (!isOutlined(display)) return FAR;
  const near = reach / 4;
  const distance = distanceToPolylines(point, worldOutline(display, view), isSolid ? near : reach);
  return distance < near ? 0 : distance;
}

/** Whether the segment ends in the box or crosses it. */
function segmentMeets({ minX, minY, maxX, maxY }: Bounds, from: Point, to: Point): boolean {
  const holds = ({ x, y }: Point) => x >= minX && x <= maxX && y >= minY && y <= maxY;
  if (holds(from) || holds(to)) return true;
  if (Math.max(from.x, to.x) < minX || Math.min(from.x, to.x) > maxX) return false;
  if (Math.max(from.y, to.y) < minY || Math.min(from.y, to.y) > maxY) return false;
  // A segment that crosses a box also crosses one of its diagonals.
  const topLeft = { x: minX, y: minY };
  const topRight = { x: maxX, y: minY };
  return (
    segmentsCross(from, to, topLeft, { x: maxX, y: maxY }) ||
    segmentsCross(from, to, topRight, { x: minX, y: maxY })
  );
}

function contourMeets(area: Bounds, contour: Contour): boolean {
  for (let at = 2; at < contour.length; at += 2) {
    const from = { x: contour[at - 2]!, y: contour[at - 1]! };
    if (segmentMeets(area, from, { x: contour[at]!, y: contour[at + 1]! })) return true;
  }
  return false;
}

/**
 * Whether a selection rectangle in the world selects the display: it has to contain the display or touch its outline. For a
 * picture, the outline is its frame. A rectangle inside of a shape selects nothing.
 */
export function isCaught(display: Display, area: Bounds, view: CanvasView): boolean {
  const { minX, minY, maxX, maxY } = worldBoundsOf(display, view);
  if (maxX < area.minX || maxY < area.minY || minX > area.maxX || minY > area.maxY) return false;
  if (minX >= area.minX && minY >= area.minY && maxX <= area.maxX && maxY <= area.maxY) return true;
  if (isOutlined(display) && display.type !== DisplayType.BITMAP) {
    return worldOutline(display, view).some((contour) => contourMeets(area, contour));
  }
  const matrix = displayToViewportMatrix(display, view);
  const box = display.getLocalBounds();
  const rim = [
    { x: box.minX, y: box.minY },
    { x: box.maxX, y: box.minY },
    { x: box.maxX, y: box.maxY },
    { x: box.minX, y: box.maxY },
    { x: box.minX, y: box.minY },
  ].flatMap((corner) => {
    const { x, y } = applyMatrix(matrix, corner);
    return [x, y];
  });
  return contourMeets(area, rim);
}

/**
 * The display nearest to the pointer. `displays` is in order from the bottom up, and of equally near ones the topmost wins.
 * An outline within reach also wins over a filled display below it, even if the pointer is on that fill.
 */
export function getConditionElement(
  displays: readonly Display[],
  distanceTo: (display: Display) => number,
): Display | undefined {
  let best: Display | undefined;
  let nearest = FAR;
  for (const display of [...displays].reverse()) {
    const distance = distanceTo(display);
    if (best && !best.hasVisibleFill() && display.hasVisibleFill() && distance === 0) break;
    if (distance >= nearest) continue;
    nearest = distance;
    best = display;
    if (distance === 0) break;
  }
  return best;
}
