import { clampSizeToLimits } from '../../geometry/sizes';
import type { Size } from '../../geometry/types';

/** A host may set a smaller limit than the device's. */
export const BitmapSizeLimit: { maxSize?: number } = {};

let textureSize: number | undefined;

/** The device's limit, asked for once. Undefined without WebGL. */
export function getMaxTextureSize(): number | undefined {
  if (textureSize || typeof document === 'undefined') return textureSize;
  const canvas = document.createElement('canvas');
  const gl = canvas.getContext('webgl2') ?? canvas.getContext('webgl');
  textureSize = gl?.getParameter(gl.MAX_TEXTURE_SIZE);
  // Released at once, as browsers allow only a few contexts.
  gl?.getExtension('WEBGL_lose_context')?.loseContext();
  return textureSize;
}

/** The longest side of a stored picture. */
export function getMaxImageSize(): number {
  const limits = [BitmapSizeLimit.maxSize, getMaxTextureSize()];
  return Math.min(...limits.map((limit) => (limit && limit > 0 ? limit : Number.POSITIVE_INFINITY)));
}

export function fitsMaxImageSize({ width, height }: Size): boolean {
  return Math.max(width, height) <= getMaxImageSize();
}

/** The picture's size in whole pixels, reduced to the limit. */
export function limitedSize(size: Size, maxSize = getMaxImageSize()): Size {
  if (Math.max(size.width, size.height) <= maxSize) return { width: size.width, height: size.height };
  const { width, height } = clampSizeToLimits(size, { maxWidth: maxSize, maxHeight: maxSize });
  return { width: Math.max(1, Math.floor(width)), height: Math.max(1, Math.floor(height)) };
}
