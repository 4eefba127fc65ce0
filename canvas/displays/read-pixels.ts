import { type GlRenderTarget, type RenderTexture, unpremultiplyAlpha, type WebGLRenderer } from 'pixi.js';

/** Transparent and coloured, as nothing is that was painted. */
const UNREAD = [255, 0, 255, 0];

/**
 * Reads what was painted into a buffer that the caller uses again. The scene graph's own way makes a new one at each
 * call: a large picture would take its memory twice until the garbage collector comes.
 */
export function readPixelsInto(
  pixels: Uint8ClampedArray,
  { gl, renderTarget }: WebGLRenderer,
  target: RenderTexture,
): void {
  const { adaptor } = renderTarget;
  const { resolveTargetFramebuffer } = renderTarget.getGpuRenderTarget(
    renderTarget.getRenderTarget(target),
  ) as GlRenderTarget;
  adaptor.bindFramebuffer(resolveTargetFramebuffer);
  const bytes = new Uint8Array(pixels.buffer);
  bytes.set(UNREAD);
  gl.readPixels(0, 0, target.width, target.height, gl.RGBA, gl.UNSIGNED_BYTE, bytes);
  // A context that has just been lost passes for alive until the page has a pause, and leaves the buffer as it is.
  if (UNREAD.every((value, at) => bytes[at] === value)) throw new Error('The graphics context was lost');
  unpremultiplyAlpha(pixels);
}
