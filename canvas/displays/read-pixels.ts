import { type GlRenderTarget, type RenderTexture, unpremultiplyAlpha, type WebGLRenderer } from 'pixi.js';

/** A transparent pixel with a colour, which painting never produces. */
const UNREAD = [255, 0, 255, 0];

/**
 * Reads painted pixels into a buffer that the caller reuses. The scene graph's own function makes a new buffer for each
 * call, so a large picture would take its memory twice until the garbage collector runs.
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
  // The browser reports a lost context only after the current script. Until then, reading leaves the buffer unchanged.
  if (UNREAD.every((value, at) => bytes[at] === value)) throw new Error('The graphics context was lost');
  unpremultiplyAlpha(pixels);
}
