/*
 * Moves each pixel's colours away from or towards the middle of their own range.
 */
import type { PixelEffect } from './pixel-image';

/** `value` is from -50, which is grey, to 50. Hue and lightness stay. */
export const applySaturation: PixelEffect<number> = ({ data }, value) => {
  const factor = (value + 50) / 50;
  for (let at = 0; at < data.length; at += 4) {
    const max = Math.max(data[at]!, data[at + 1]!, data[at + 2]!);
    const min = Math.min(data[at]!, data[at + 1]!, data[at + 2]!);
    // Greys have no saturation to scale, and the divisions below would fail on zero.
    if (max === min) continue;
    const saturation = (max - min) / (255 - Math.abs(max + min - 255));
    // Limits saturation to 1. At factor 2, channels 200 and 100 become 250 and 50.
    const change = Math.min(1, saturation * factor) / saturation;
    const gray = (max + min) / 2;
    for (let channel = at; channel < at + 3; channel++) {
      data[channel] = gray + (data[channel]! - gray) * change;
    }
  }
};
