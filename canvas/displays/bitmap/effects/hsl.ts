import type { PixelImage } from './pixel-image';

/** Hue, saturation and lightness, each 0 to 1. */
export type Hsl = [hue: number, saturation: number, lightness: number];

/** Writes into the given list, as creating one for each of millions of pixels would be slow. */
function toHsl(data: ArrayLike<number>, at: number, out: Hsl): void {
  const r = data[at]! / 255;
  const g = data[at + 1]! / 255;
  const b = data[at + 2]! / 255;
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const range = max - min;
  out[2] = (max + min) / 2;
  if (range === 0) {
    out[0] = 0;
    out[1] = 0;
    return;
  }
  out[1] = range / (1 - Math.abs(max + min - 1));
  if (max === r) out[0] = ((g - b) / range + 6) % 6;
  else if (max === g) out[0] = (b - r) / range + 2;
  else out[0] = (r - g) / range + 4;
  out[0] /= 6;
}

function fromHsl([hue, saturation, lightness]: Hsl, data: Uint8ClampedArray, at: number): void {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  for (let channel = 0; channel < 3; channel++) {
    const turn = ([0, 8, 4][channel]! + 12 * hue) % 12;
    data[at + channel] = 255 * (lightness - reach * Math.max(-1, Math.min(turn - 3, 9 - turn, 1)));
  }
}

/** Changes each pixel by its hue, saturation and lightness. */
export function mapHsl({ data }: PixelImage, change: (color: Hsl, pixel: number) => void): void {
  const color: Hsl = [0, 0, 0];
  for (let at = 0; at < data.length; at += 4) {
    toHsl(data, at, color);
    change(color, at / 4);
    fromHsl(color, data, at);
  }
}
