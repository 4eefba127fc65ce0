/*
 * Inverts colour values through the lookup table of mapColors, leaving alpha alone.
 */
import { mapColors, type PixelEffect } from './pixel-image';

export const invertColors: PixelEffect<unknown> = (image) => mapColors(image, (value) => 255 - value);
