import type { Renderer, WebGLRenderer } from 'pixi.js';

/** Whose state each graphics context has. */
const painters = new WeakMap<WebGL2RenderingContext, Renderer>();

/**
 * To be called before anything is painted. Canvases may share a graphics context, and each takes its state for what it has
 * left there itself: a job read from a canvas behind the one that shows would be made of wrong pictures.
 */
export function takeContext(renderer: Renderer): void {
  const { gl } = renderer as WebGLRenderer;
  if (!gl || gl.isContextLost() || painters.get(gl) === renderer) return;
  painters.set(gl, renderer);
  renderer.resetState();
  // What it takes for granted from now on.
  gl.clearColor(0, 0, 0, 0);
}

/** Nobody can count on the state any more: the context was lost, or a renderer has ended. */
export function leaveContext(renderer: Renderer): void {
  painters.delete((renderer as WebGLRenderer).gl);
}
