/*
 * Checks the PNG reader against a picture encoded elsewhere, then the writer against the reader,
 * both with samples from one computed array of RGBA pixels.
 */
import { expect, test } from 'vitest';
import { decodePng, encodePng } from './png';

// A picture as a browser's canvas writes it: the rows are stored as differences, and the content in several parts.
const FROM_CANVAS =
  'iVBORw0KGgoAAAANSUhEUgAAABAAAAAMCAYAAABr5z2BAAAAZElEQVR4AezSSxlAUBRF4e16vw1OABFEEEEEEUQQQQQRRBBBBBE0YMUwuIP/' +
  'O7M1ON92kt4OPQaMmDBjwYoNOw6cuHDjgZORsEAyWhZyI8RIkCJDjkKyEhVqNGjlfMD/wP6wgw8AAP//fim1ugAAAAZJREFUAwBu4ipxj5RiEgAAAABJRU5ErkJggg==';

const pixels = Array.from({ length: 16 * 12 }, (_, at) => {
  const [x, y] = [at % 16, Math.floor(at / 16)];
  // No value passes 255: the last pixel, x 15 and y 11, is 240, 220, 165, 255.
  return [x * 16, y * 20, (x * y) % 256, 255];
}).flat();

test('pictures that a browser has written are read', async () => {
  const picture = await decodePng(Buffer.from(FROM_CANVAS, 'base64'));
  expect(picture).toEqual({ width: 16, height: 12, channels: 4, data: Uint8Array.from(pixels) });
});

test.each([1, 2, 3, 4])('a picture of %d channels comes back as it was written', async (channels) => {
  // Twelve pixels need 12 bytes per channel, so for 3 channels the first 36 bytes are simply taken
  // as RGB.
  const picture = { width: 4, height: 3, channels, data: Uint8Array.from(pixels.slice(0, 12 * channels)) };
  expect(await decodePng(await encodePng(picture))).toEqual(picture);
});
