/*
 * Checks the grouping of pixels by colour and the tracing of ink into SVG outlines, on tiny
 * pictures written as rows of text. One helper turns letters into RGBA pixels, the other turns '#'
 * into ink cells, so the expected values can be counted off the rows.
 */
import { expect, test } from 'vitest';
import { findPath, imageDataToBitmap, type TraceBitmap } from './bitmap-trace';

/** One character for each pixel: a letter of `colours`, or a blank for a transparent one. */
function picture(rows: string[], colours: Record<string, [number, number, number]>) {
  const data = rows.flatMap((row) =>
    [...row].flatMap((letter) => (colours[letter] ? [...colours[letter], 255] : [0, 0, 0, 0])),
  );
  return [{ data: new Uint8ClampedArray(data) }, rows[0]!.length, rows.length] as const;
}

function bitmap(...rows: string[]): TraceBitmap {
  const data = Int8Array.from(rows.join(''), (cell) => (cell === '#' ? 1 : 0));
  return { w: rows[0]!.length, h: rows.length, size: data.length, data };
}

test('near colours share a bitmap under the more frequent one; white and transparency are no ink', () => {
  const colours = { a: [10, 0, 0], b: [12, 0, 0], c: [0, 0, 200], w: [255, 255, 255] } as const;
  const [image, w, h] = picture(['bba ', 'bcww'], structuredClone(colours) as never);
  // The colours a and b are 2 apart in red. A threshold of 5 puts the single a under b, which
  // occurs three times; a threshold of 1 keeps them apart.
  const found = imageDataToBitmap(image, 5, w, h);
  expect(Object.keys(found)).toEqual(['12,0,0', '0,0,200']);
  expect([...found['12,0,0']!.data]).toEqual([1, 1, 1, 0, 1, 0, 0, 0]);
  expect(Object.keys(imageDataToBitmap(image, 1, w, h))).toEqual(['12,0,0', '10,0,0', '0,0,200']);
});

test('a ring gives its outer outline, then its hole, which runs the other way', () => {
  const ring = bitmap(
    '........',
    '.######.',
    '.#....#.',
    '.#....#.',
    '.#....#.',
    '.#....#.',
    '.######.',
    '........',
  );
  const outlines = findPath(ring, 0, 2, 0);
  expect(outlines).toHaveLength(2);
  const turn = outlines.map((svg) => {
    expect(svg).toMatch(
      /^<svg id="svg" version="1\.1" width="8" height="8" .*<path d="M[^"]+" stroke="black" fill="none"\/><\/svg>$/,
    );
    const numbers = svg
      .match(/ d="([^"]+)"/)![1]!
      .match(/[\d.]+/g)!
      .map(Number);
    // The shoelace formula: x stands at even places, y at odd ones, and the last point joins the
    // first. The sign of the area shows which way the outline runs.
    return (
      numbers.reduce((sum, x, at) => {
        if (at % 2) return sum;
        const next = (at + 2) % numbers.length;
        return sum + x * numbers[next + 1]! - numbers[next]! * numbers[at + 1]!;
      }, 0) / 2
    );
  });
  expect(turn.map(Math.sign)).toEqual([-Math.sign(turn[1]!), Math.sign(turn[1]!)]);
  // The ring measures 6 by 6 cells and its hole 4 by 4.
  expect(turn.map((area) => Math.round(Math.abs(area)))).toEqual([36, 16]);
});

// The limit is 1 here, so an area of 1 cell is dropped and one of 4 is kept.
test.each([
  ['a single cell', ['...', '.#.', '...'], 0],
  ['two by two cells', ['....', '.##.', '.##.', '....'], 1],
  ['nothing', ['...', '...'], 0],
])('of %s, only what is larger than the speckles is traced', (_name, rows, count) => {
  expect(findPath(bitmap(...rows), 0, 2, 1)).toHaveLength(count);
});
