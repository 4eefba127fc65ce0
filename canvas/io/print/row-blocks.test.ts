/*
 * Checks how rows are grouped into blank and filled blocks, how long blanks are shortened, and how
 * the blocks carry over to a larger or upside-down picture.
 */
import { expect, test } from 'vitest';
import { mirrorBlocks, queryImageDataBlocks, scaleBlocks } from './row-blocks';

/** One pixel a row: "#" shows something. */
function picture(rows: string) {
  const data = new Uint8ClampedArray(4 * rows.length);
  // An alpha of 1 is already enough for a row to count as content.
  [...rows].forEach((row, at) => {
    if (row === '#') data[4 * at + 3] = 1;
  });
  return { data, width: 1, height: rows.length };
}

const rect = { x: 0, y: 10, width: 1, height: 12 };
const ends = (blocks: { start: number; end: number; isBlank: boolean }[]) =>
  blocks.map(({ start, end, isBlank }) => `${start}-${end}${isBlank ? ' blank' : ''}`);

test('single rows are blocks of their own, and those beside objects are never blank', () => {
  const rows = picture('##.#.......#');
  const { blocks, trimmedBlocks, trimmedHeight } = queryImageDataBlocks(rows, { rect, maxSpace: 2 });
  expect(ends(blocks)).toEqual(['0-2', '2-3 blank', '3-4', '4-11 blank', '11-12']);
  expect(ends(trimmedBlocks)).toEqual(['0-2', '2-3 blank', '3-4', '4-6 blank', '6-7']);
  expect(trimmedHeight).toBe(7);

  // Reaches from world y 0 to 17, so it is cut to the picture's rows 0 to 7. The end is inclusive,
  // hence the block 0-8.
  const object = { x: 0, y: 0, width: 1, height: 17 };
  const kept = queryImageDataBlocks(rows, { rect, maxSpace: 2, notBlankRects: [object] });
  expect(ends(kept.blocks)).toEqual(['0-8', '8-11 blank', '11-12']);
});

test('blocks of a larger picture cover every row, and lose none of the content', () => {
  const small = queryImageDataBlocks(picture('#....#'), { rect, maxSpace: 2 });
  // The ends 1 and 5 become 3.5 and 17.5. Content is rounded up to 4 and blank down to 17, while
  // the limit of 2 rows grows to 7.
  const large = scaleBlocks(small, { factor: 3.5, height: 22, maxSpace: 2 });
  expect(ends(large.blocks)).toEqual(['0-4', '4-17 blank', '17-22']);
  expect(ends(large.trimmedBlocks)).toEqual(['0-4', '4-11 blank', '11-16']);
  expect(ends(mirrorBlocks(large).trimmedBlocks)).toEqual(['0-5', '5-12 blank', '12-16']);
});
