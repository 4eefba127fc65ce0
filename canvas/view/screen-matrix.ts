import type { Container } from 'pixi.js';
import type { CanvasView } from '../core/canvas-context';
import { matrixIn } from '../displays/transforms';
import { multiplyMatrices, scaling } from '../geometry/matrix';
import type { Matrix } from '../geometry/types';

/** The matrix from a display's coordinates to pixels of the stage, where the handles are. */
export function screenMatrix(display: Container, view: CanvasView): Matrix {
  const toScreen = { ...scaling(view.zoom), tx: view.x, ty: view.y };
  return multiplyMatrices(toScreen, matrixIn(display, view));
}
