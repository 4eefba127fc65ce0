import type { Renderer, WebGLRenderer } from 'pixi.js';

/** Phones take the graphics context away for a while. What is first painted during that time stays blank for good. */
export const isContextLost = (renderer: Renderer): boolean =>
  !!(renderer as WebGLRenderer).gl?.isContextLost();

/**
 * Canvases may share a graphics context, and each expects it as it has left it. Without this reset, a job that is read from
 * a canvas in the background would contain wrong pictures.
 */
export function takeContext(renderer: Renderer): void {
  renderer.resetState();
  // The renderer expects this colour from now on.
  (renderer as WebGLRenderer).gl?.clearColor(0, 0, 0, 0);
}
