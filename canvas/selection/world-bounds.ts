import type { CanvasView } from '../core/canvas-context';
import type { Display } from '../displays/display';
import { matrixIn } from '../displays/transforms';
import type { Bounds, Matrix } from '../geometry/types';

/** The matrix from the display to the world. Most displays lie directly in the layer, which has no transform. */
export function displayToViewportMatrix(display: Display, view: CanvasView): Matrix {
  if (display.parent !== view.displayLayer) return matrixIn(display, view);
  display.updateLocalTransform();
  return display.localTransform;
}

/** The upright box of a display in the world. Creates no other objects, as it runs for thousands of displays at once. */
export function worldBoundsOf(display: Display, view: CanvasView): Bounds {
  const { a, b, c, d, tx, ty } = displayToViewportMatrix(display, view);
  const { minX, minY, maxX, maxY } = display.getLocalBounds();
  const halfWidth = (maxX - minX) / 2;
  const halfHeight = (maxY - minY) / 2;
  const x = a * (minX + halfWidth) + c * (minY + halfHeight) + tx;
  const y = b * (minX + halfWidth) + d * (minY + halfHeight) + ty;
  const reachX = Math.abs(a) * halfWidth + Math.abs(c) * halfHeight;
  const reachY = Math.abs(b) * halfWidth + Math.abs(d) * halfHeight;
  return { minX: x - reachX, minY: y - reachY, maxX: x + reachX, maxY: y + reachY };
}
