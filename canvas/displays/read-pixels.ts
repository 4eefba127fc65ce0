import { type GlRenderTarget, type RenderTexture, unpremultiplyAlpha, type WebGLRenderer } from 'pixi.js';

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
  gl.readPixels(0, 0, target.width, target.height, gl.RGBA, gl.UNSIGNED_BYTE, bytes);
  unpremultiplyAlpha(pixels);
}
