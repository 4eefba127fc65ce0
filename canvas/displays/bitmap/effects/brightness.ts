import { mapColors, type PixelEffect } from './pixel-image';

/** `value` is from -50 to 50; 50 adds 200 to every colour. */
export const applyBrightness: PixelEffect<number> = (image, value) => {
  const change = Math.trunc((200 * value) / 50);
  mapColors(image, (color) => color + change);
};
