/*
 * Reads the mean brightness first, then maps the colours through a table of 256 entries, so the
 * formula runs once for each level and not for each pixel.
 */
import type { PixelEffect } from './pixel-image';

/** Changes the contrast around the picture's mean brightness, then around the middle. */
export const applyContrast: PixelEffect<number> = ({ data }, value) => {
  let sum = 0;
  for (let at = 0; at < data.length; at += 4) {
    sum += Math.floor(0.3 * data[at]! + 0.59 * data[at + 1]! + 0.11 * data[at + 2]!);
  }
  const mean = sum / (data.length / 4);
  // At 0 this is 0 and the next factor 1, so nothing changes; at -255 all colours become 128.
  const fromMean = value >= 0 ? 1 / (1 - value / 255) - 1 : value / 255;
  const fromMiddle = (259 * (value + 255)) / (255 * (259 - value));
  const table = Uint8ClampedArray.from(
    { length: 256 },
    (_, color) => fromMiddle * (color + (color - mean) * fromMean - 128) + 128,
  );
  for (let at = 0; at < data.length; at += 4) {
    if (data[at + 3] === 0) continue;
    for (let channel = at; channel < at + 3; channel++) data[channel] = table[data[channel]!]!;
  }
};
