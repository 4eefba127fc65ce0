/*
 * Compares each pixel's brightness with the threshold; a value equal to it becomes white.
 */
import { grayOf, type PixelEffect, setGray } from './pixel-image';

/** Black and white only. */
export const applyThreshold: PixelEffect<{ threshold?: number }> = ({ data }, { threshold = 128 }) => {
  for (let at = 0; at < data.length; at += 4) setGray(data, at, grayOf(data, at) >= threshold ? 255 : 0);
};
