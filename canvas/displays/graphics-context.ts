import type { Renderer, WebGLRenderer } from 'pixi.js';

/** Phones take it away for a while. What is painted for the first time meanwhile stays blank for good. */
export const isContextLost = (renderer: Renderer): boolean =>
  !!(renderer as WebGLRenderer).gl?.isContextLost();

/**
 * Canvases may share a graphics context, and each takes its state for what it has left there itself. Without this, a job
 * read from a canvas behind the one that shows would be made of wrong pictures.
 */
export function takeContext(renderer: Renderer): void {
  renderer.resetState();
  // What it takes for granted from now on.
  (renderer as WebGLRenderer).gl?.clearColor(0, 0, 0, 0);
}
