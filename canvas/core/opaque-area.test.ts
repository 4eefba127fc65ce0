/*
 * Checks that `opaqueArea` finds the smallest rectangle around the pixels that show, and undefined
 * if there are none. Small pictures drawn as text cover the shapes, and a counting proxy covers
 * the effort.
 */
import { expect, test } from 'vitest';
import { opaqueArea } from './opaque-area';

const pictureOf = (rows: readonly string[]) => {
  const width = rows[0]!.length;
  // Transparent pixels have the same colour as opaque ones, so only alpha can tell them apart.
  const data = new Uint8ClampedArray(
    [...rows.join('')].flatMap((pixel) => [9, 9, 9, pixel === '#' ? 255 : 0]),
  );
  return { data, width, height: rows.length };
};

test.each([
  ['nothing', ['...', '...'], undefined],
  ['one corner', ['...', '..#'], { x: 2, y: 1, width: 1, height: 1 }],
  ['blank rows within', ['.....', '..#..', '.....', '.#...', '.....'], { x: 1, y: 1, width: 2, height: 3 }],
  ['a row that reaches farther', ['.##..', '.#...', '..###'], { x: 1, y: 0, width: 4, height: 3 }],
])('the area of what shows: %s', (_, rows, area) => {
  expect(opaqueArea(pictureOf(rows))).toEqual(area);
});

test('of a photo without transparent borders only the edges are looked at', () => {
  const [width, height] = [400, 300];
  let reads = 0;
  const data = new Proxy(new Uint8ClampedArray(4 * width * height).fill(255), {
    get: (pixels, at) => {
      reads++;
      // Reads from the array itself, as getters such as `length` throw on a proxy.
      return Reflect.get(pixels, at);
    },
  });
  expect(opaqueArea({ data, width, height })).toEqual({ x: 0, y: 0, width, height });
  // Allows under 2,800 reads for 120,000 pixels.
  expect(reads).toBeLessThan(4 * (width + height));
});
