import { Container, type Renderer } from 'pixi.js';
import { boundsToRect } from '../geometry/rects';
import type { Rect } from '../geometry/types';
import { canvasFit } from './bitmap/canvas-fit';
import { getMaxTextureSize } from './bitmap/texture-size';
import type { Display } from './display';
import { calcObjsBounds } from './display-bounds';
import { paintContent } from './paint-content';

export interface ExtractOptions {
  /** How many pixels a unit of the display's parent gets. */
  scale?: number;
  /** In pixels, on every side. */
  padding?: number;
  /** The part to paint, in pixels. By default this is the display's box. */
  contentFrame?: Rect;
  withStroke?: boolean;
  /** The longest side in pixels. A larger picture is painted smaller. */
  maxSize?: number;
}

export interface ExtractedDisplay {
  canvas: HTMLCanvasElement;
  /** Less than 1 if the picture had to be painted smaller. */
  imageDataScale: number;
}

/** In pixels. Rounding errors make a mirrored or turned display larger by up to this, which must not add an empty row. */
const NOISE = 1e-4;

/** Paints one display as it lies in its parent, even if it is hidden. Its fonts and pictures must already be loaded. */
export function extractDisplayToCanvas(
  renderer: Renderer,
  display: Display,
  { scale = 1, padding = 0, contentFrame, withStroke, maxSize = getMaxTextureSize() }: ExtractOptions = {},
): ExtractedDisplay {
  const { parent, visible } = display;
  const index = parent?.getChildIndex(display) ?? 0;
  const inner = new Container({ scale });
  const stage = new Container({ children: [inner] });
  try {
    inner.addChild(display);
    display.visible = true;
    const box = contentFrame ?? boundsToRect(calcObjsBounds([display], { withStroke }));
    const width = Math.max(1, (Number.isFinite(box.width) ? box.width : 0) + 2 * padding);
    const height = Math.max(1, (Number.isFinite(box.height) ? box.height : 0) + 2 * padding);
    const textureFit = Math.min(1, (maxSize ?? Number.POSITIVE_INFINITY) / Math.max(width, height));
    const fit = textureFit * canvasFit({ width: textureFit * width, height: textureFit * height });
    stage.scale.set(fit);
    const canvas = paintContent(renderer, stage, {
      x: fit * (box.x - padding),
      y: fit * (box.y - padding),
      width: Math.max(1, Math.ceil(fit * width - NOISE)),
      height: Math.max(1, Math.ceil(fit * height - NOISE)),
    });
    return { canvas, imageDataScale: fit };
  } finally {
    // Put back at its place among its neighbours, even after an error.
    display.visible = visible;
    if (parent) parent.addChildAt(display, index);
    else display.removeFromParent();
    stage.destroy({ children: true });
  }
}
