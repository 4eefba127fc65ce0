import type { CanvasContext, CanvasView } from '../core/canvas-context';
import { byOrder } from '../core/display-order';
import type { Display } from '../displays/display';
import { applyMatrix, invertMatrix } from '../geometry/matrix';
import { pointToSegmentDistance } from '../geometry/segments';
import type { Point, Rect } from '../geometry/types';
import { DisplayType } from '../vocab/display-types';
import { distanceToDisplay, FAR, getConditionElement, isCaught } from './distances';
import { displayToViewportMatrix } from './world-bounds';

/** Screen pixels around the pointer. */
export const REACH = 5;
const SAME_AREA = 0.01;

/** What some displays offer beyond the scene graph's own tests. */
interface Hittable {
  hitTest?(point: Point, options: { scale: Point; touchTor: number }): boolean;
  containsPoint?(point: Point): boolean;
  getRealPoints?(container: CanvasView): Point[][];
}

/** The displays under a point of the world, from the bottom up. */
export function hitTestDisplaysAtPoint(
  { view }: CanvasContext,
  point: Point,
  candidates: readonly Display[],
): Display[] {
  const reach = REACH / view.zoom;
  return candidates
    .filter((display) => isNear(display, view, point, reach) && isHit(display, view, point, reach))
    .sort(byOrder);
}

/**
 * Whether the point lies in the display's box, grown by the reach. Runs for all displays at every tap, so it creates no
 * objects.
 */
function isNear(display: Display, view: CanvasView, { x, y }: Point, reach: number): boolean {
  const { a, b, c, d, tx, ty } = displayToViewportMatrix(display, view);
  const determinant = a * d - b * c;
  const dx = x - tx;
  const dy = y - ty;
  const localX = (d * dx - c * dy) / determinant;
  const localY = (a * dy - b * dx) / determinant;
  const growX = reach / Math.sqrt(a * a + b * b);
  const growY = reach / Math.sqrt(c * c + d * d);
  const { minX, minY, maxX, maxY } = display.getLocalBounds();
  return localX >= minX - growX && localX <= maxX + growX && localY >= minY - growY && localY <= maxY + growY;
}

function isHit(display: Display & Hittable, view: CanvasView, world: Point, reach: number): boolean {
  if (display.type === DisplayType.LINE) return distanceToLines(display, view, world) < reach;
  const local = applyMatrix(invertMatrix(displayToViewportMatrix(display, view)), world);
  if (display.hitTest) return display.hitTest(local, { scale: view.scale, touchTor: REACH + 1 });
  if (display.hitArea) return display.hitArea.contains(local.x, local.y);
  return display.containsPoint?.(local) ?? false;
}

function distanceToLines(display: Hittable, view: CanvasView, world: Point): number {
  let nearest = Number.POSITIVE_INFINITY;
  for (const points of display.getRealPoints?.(view) ?? []) {
    for (let at = 1; at < points.length; at++) {
      nearest = Math.min(nearest, pointToSegmentDistance(world, points[at - 1]!, points[at]!));
    }
  }
  return nearest;
}

/**
 * The display that a tap is meant for: the smallest one under the point, but none below a filled one. `displays` go from the
 * bottom up.
 */
export function getMinAreaElement(
  displays: readonly Display[],
  stopAtFill = true,
  tolerance = SAME_AREA,
): Display | undefined {
  let best = displays.at(-1);
  if (!best || (stopAtFill && best.hasVisibleFill())) return best;
  for (let at = displays.length - 2; at >= 0; at--) {
    const display = displays[at]!;
    if (areaOf(display) < areaOf(best) - tolerance) best = display;
    if (stopAtFill && display.hasVisibleFill()) break;
  }
  return best;
}

const areaOf = ({ width, height }: Display) => width * height;

const distanceFrom =
  ({ view }: CanvasContext, point: Point) =>
  (display: Display) =>
    distanceToDisplay(point, display, view, REACH / view.zoom);

/** The displays whose fill or outline is within reach of the point, in the order in which they are given. */
export function displaysNear(
  context: CanvasContext,
  point: Point,
  candidates: readonly Display[],
): Display[] {
  const distanceTo = distanceFrom(context, point);
  return candidates.filter((display) => distanceTo(display) < FAR);
}

/** The display whose fill or outline is nearest to the point; nothing out of reach. */
export function nearestDisplay(
  context: CanvasContext,
  point: Point,
  candidates: readonly Display[],
): Display | undefined {
  return getConditionElement([...candidates].sort(byOrder), distanceFrom(context, point));
}

/** The displays that the rectangle of the world catches. */
export function getDisplaysInSelectionRect(
  { view }: CanvasContext,
  { x, y, width, height }: Rect,
  candidates: readonly Display[],
): Display[] {
  const area = { minX: x, minY: y, maxX: x + width, maxY: y + height };
  return candidates.filter((display) => isCaught(display, area, view));
}
