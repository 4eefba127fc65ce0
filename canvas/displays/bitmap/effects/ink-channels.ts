import type { PixelImage } from './pixel-image';

/** Takes three bytes for each pixel and returns four: the amounts of cyan, magenta, yellow and black. */
export type InkEngine = (rgb: Uint8Array, pixels: number) => Uint8Array;

/** Limits the engine's memory, which never shrinks again. */
const PIXELS_AT_ONCE = 1 << 18;

let toInks: InkEngine | undefined;

export function setInkEngine(engine: InkEngine): void {
  toInks = engine;
}

/** How much of each ink every pixel gets, from 0 to 1. */
export function inkChannels({ data }: PixelImage): Float32Array[] {
  if (!toInks) throw new Error('The ink profile is not loaded');
  const count = data.length / 4;
  const inks = Array.from({ length: 4 }, () => new Float32Array(count));
  for (let start = 0; start < count; start += PIXELS_AT_ONCE) {
    const pixels = Math.min(PIXELS_AT_ONCE, count - start);
    const rgb = new Uint8Array(3 * pixels);
    for (let pixel = 0; pixel < pixels; pixel++) {
      const at = 4 * (start + pixel);
      for (let channel = 0; channel < 3; channel++) rgb[3 * pixel + channel] = data[at + channel]!;
    }
    const printed = toInks(rgb, pixels);
    for (let at = 0; at < printed.length; at++) inks[at % 4]![start + (at >> 2)] = printed[at]! / 255;
  }
  return inks;
}
