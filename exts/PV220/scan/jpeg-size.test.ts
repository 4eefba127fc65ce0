/*
 * Feeds readJpegSize short handmade byte lists, both whole and damaged, and expects the size or
 * null.
 */
import { expect, test } from 'vitest';
import { readJpegSize } from './jpeg-size';

const START = [0xff, 0xd8];
const comment = [0xff, 0xfe, 0, 4, 1, 2];
const tables = [0xff, 0xc4, 0, 3, 9];
/**
 * The length 11 counts its own two bytes. After the 8 come the height, 0x0258 = 600, and then the
 * width, 0x0320 = 800.
 */
const frame = [0xff, 0xc2, 0, 11, 8, 0x02, 0x58, 0x03, 0x20, 3, 0, 0, 0];

test.each<[string, number[], object | null]>([
  [
    'after other segments, fill and restart marks',
    [...START, ...comment, 0xff, 0xff, 0xd0, ...tables, ...frame],
    { width: 800, height: 600 },
  ],
  ['of a picture that ends before it', [...START, ...comment], null],
  ['of a picture that ends in it', [...START, ...frame.slice(0, 8)], null],
  ['after a segment of an impossible length', [...START, 0xff, 0xfe, 0, 1, ...frame], null],
  ['of a PNG', [0x89, 0x50, 0x4e, 0x47, ...frame], null],
])('the size %s', (_, bytes, size) => {
  expect(readJpegSize(Uint8Array.from(bytes))).toEqual(size);
});
