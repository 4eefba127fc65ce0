import type { PixelImage } from '@/canvas/displays/bitmap/effects/pixel-image';
import { setGray } from '@/canvas/displays/bitmap/effects/pixel-image';

const FULL = 255;

/** How the heights of a texture were changed. */
export interface DepthNormalisation {
  /** The grey level of the highest point before the change, from 0 to 255. */
  maximum: number;
  factor: number;
}

/**
 * Stretches the heights in `data` until the highest one is full, so that every step of the ink is used. The print gets lower
 * by the same factor.
 */
export function textureDepthUpperNormalize({ data }: PixelImage, isInverted = false): DepthNormalisation {
  const heightOf = (grey: number) => (isInverted ? FULL - grey : grey);
  let maximum = 0;
  let hasPixels = false;
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] === 0) continue;
    hasPixels = true;
    maximum = Math.max(maximum, heightOf(data[at]!));
  }
  if (maximum === FULL || !hasPixels) return { maximum, factor: 1 };
  const factor = maximum ? FULL / maximum : 1;
  const stretched = Uint8ClampedArray.from({ length: FULL + 1 }, (_, grey) =>
    heightOf(maximum ? Math.min(FULL, heightOf(grey) * factor) : FULL),
  );
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] !== 0) setGray(data, at, stretched[data[at]!]!);
  }
  return { maximum, factor };
}
