import { Container, type Renderer, RenderTexture, type WebGLRenderer } from 'pixi.js';
import type { Point, Size } from '../geometry/types';
import { createCanvas } from './bitmap/plain-canvas';
import { isContextLost, takeContext } from './graphics-context';
import { readPixelsInto } from './read-pixels';

/** How many pixels are painted at a time. A whole picture for a printer would need several times its own memory. */
const STRIP = 2 ** 18;

/** Without its context the graphics card paints nothing and reports no error. A job would get blank pictures. */
function assertContext(renderer: Renderer): void {
  if (isContextLost(renderer)) throw new Error('The graphics context was lost');
}

/** Paints the part of the content that begins at the point. All values are in pixels. */
export function paintContent(
  renderer: Renderer,
  content: Container,
  { x, y, width, height }: Point & Size,
): HTMLCanvasElement {
  const { canvas, context } = createCanvas({ width, height });
  const root = new Container({ children: [content] });
  const strip = new ImageData(width, Math.min(height, Math.ceil(STRIP / width)));
  const target = RenderTexture.create({ width, height: strip.height, antialias: true });
  try {
    assertContext(renderer);
    takeContext(renderer);
    for (let top = 0; top < height; top += strip.height) {
      content.position.set(-x, -y - top);
      renderer.render({ container: root, target, clearColor: [0, 0, 0, 0] });
      readPixelsInto(strip.data, renderer as WebGLRenderer, target);
      context.putImageData(strip, 0, top);
    }
    assertContext(renderer);
    return canvas;
  } finally {
    content.removeFromParent();
    root.destroy();
    target.destroy(true);
  }
}
