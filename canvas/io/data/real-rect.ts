/*
 * Measures a display by the most exact bounds it offers, then converts two opposite corners from
 * the screen to the world, so the result doesn't depend on the caller knowing the view.
 */
import type { CanvasView } from '../../core/canvas-context';
import type { Display } from '../../displays/display';
import { calculateOrientedBounds } from '../../displays/display-bounds';
import { pointsBounds } from '../../geometry/rects';
import type { Bounds, Rect } from '../../geometry/types';
import { settledRect } from '../shots/shot-rects';

/** Members that only some displays have. */
interface Measured {
  getRealBounds?(): Bounds;
  getStrokeRealBounds?(): Bounds;
}

/** The tight box of a display's visible parts, in the world. */
export function realRect(display: Display & Measured, view: CanvasView): Rect {
  // Stroke bounds come first, but only while the stroke is visible. Displays without either method
  // fall back to the hull of their oriented bounds.
  const measured =
    (display.isStrokeStyleVisible() && display.getStrokeRealBounds?.()) || display.getRealBounds?.();
  const { minX, minY, maxX, maxY } = measured ?? pointsBounds(calculateOrientedBounds(display).hull);
  const { x, y } = view.toWorld({ x: minX, y: minY });
  const { x: right, y: bottom } = view.toWorld({ x: maxX, y: maxY });
  return settledRect({ minX: x, minY: y, maxX: right, maxY: bottom });
}
