/*
 * Compares tracing a photo in eight colours with a single call of the bare tracer. The photo is
 * computed, not loaded, and painted once for both sides. The baseline gets a ready mask, while the
 * subject also has to split the photo into one bitmap per colour.
 */
import { traceAlpha } from '@/canvas/geometry/trace';
import { findPath, imageDataToBitmap } from '@/main/hotfix/workers/bitmap-trace';
import type { Bench } from './measure';

const WIDTH = 2000;
const HEIGHT = 1500;
const COLOURS = 8;

/** Soft stripes that cross others, with the noise of a camera. */
function paintPhoto(): Uint8ClampedArray {
  const data = new Uint8ClampedArray(4 * WIDTH * HEIGHT);
  let seed = 1;
  for (let y = 0; y < HEIGHT; y++) {
    for (let x = 0; x < WIDTH; x++) {
      // A fixed seed gives the same noise in every run. The product stays below 2 ** 53, so it is
      // exact.
      seed = (seed * 16807) % 2147483647;
      const noise = (seed % 9) - 4;
      // Rounding leaves 0 or 1, so a channel is near 30 or near 220, give or take 4. Two levels in
      // three channels make the 8 colours.
      const level = (wave: number) => 30 + 190 * Math.round(0.5 + 0.5 * wave) + noise;
      const at = 4 * (y * WIDTH + x);
      data[at] = level(Math.sin(x / 150 + Math.sin(y / 250)));
      data[at + 1] = level(Math.sin(y / 100));
      data[at + 2] = level(Math.cos((x + y) / 350));
      data[at + 3] = 255;
    }
  }
  return data;
}

export const bench: Bench = {
  title: 'a photo of 3 megapixels traced in 8 colours against the bare tracing library with one',
  limit: 11,
  rounds: 6,
  prepare() {
    const data = paintPhoto();
    const mask = new Uint8ClampedArray(data.length);
    // The tracer reads the alpha channel: the mask is opaque where red is at its upper level.
    for (let at = 0; at < data.length; at += 4) mask[at + 3] = data[at]! > 128 ? 255 : 0;
    return {
      baseline: () => traceAlpha({ width: WIDTH, height: HEIGHT, data: mask }),
      subject() {
        const bitmaps = Object.values(imageDataToBitmap({ data }, 60, WIDTH, HEIGHT));
        // Fewer colours would mean less tracing, and a better ratio than the work deserves.
        if (bitmaps.length !== COLOURS) throw new Error(`${bitmaps.length} colours in place of ${COLOURS}`);
        for (const bitmap of bitmaps) findPath(bitmap, 0, 100, 1);
      },
    };
  },
};
