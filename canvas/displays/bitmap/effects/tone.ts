import { mapHsl } from './hsl';
import type { PixelEffect } from './pixel-image';

/** Turns all hues, by -50 to 50 degrees. */
export const applyTone: PixelEffect<number> = (image, value) => {
  const turn = Math.min(50, Math.max(-50, value)) / 360;
  mapHsl(image, (color) => {
    color[0] = (color[0] - turn + 1) % 1;
  });
};
