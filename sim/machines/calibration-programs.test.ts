/*
 * Checks calibration programs as plain text and as movements, without a machine. burntArea reads a
 * program through readMoves and gives the extent of what one light burns, which the tests compare
 * with the places and frames expected. Other tests look for runs of whole lines in the text, or
 * follow the height from move to move.
 */
import { expect, it } from 'vitest';
import {
  fillFocusProgram,
  lr390Focus,
  lr390FocusBorder,
  sabloMaxFocus,
  sabloMaxFocusBorder,
} from '@/exts/laser/calibration/programs/focus-programs';
import {
  lr360RedBlue,
  lr390Light,
  lr390RedBlue,
  sabloMaxRedBlue,
} from '@/exts/laser/calibration/programs/red-blue-programs';
import { readMoves } from '../phone/kit/program-reader';

/** What the program burns with one of its lights. */
function burntArea(program: string, light: 'blue' | 'second') {
  // Both ends of a burning move count. Moves at power 0 are travel and would widen the area, so
  // they are dropped.
  const ends = [...readMoves(program)]
    .filter((move) => move.power > 0 && move.light === light)
    .flatMap(({ from, to }) => [from, to]);
  // Rounding to 0.01 removes the noise of floating point, so that the tests can compare with
  // toEqual.
  const round = (value: number) => Number(value.toFixed(2));
  // If the light burns nothing, the list is empty and the side becomes [Infinity, -Infinity],
  // which fails the comparisons instead of passing unnoticed.
  const side = (axis: 'X' | 'Y') => {
    const values = ends.map((end) => end[axis]);
    return [round(Math.min(...values)), round(Math.max(...values))];
  };
  return { x: side('X'), y: side('Y') };
}

// Each place is the centre of a mark and the number after it the mark's width. For the Sablo Max,
// 4 around [110, 122] gives X 108 to 112 and Y 120 to 124.
it.each([
  ['Sablo Max', sabloMaxRedBlue(), { second: [110, 122], blue: [110, 98] }, 4],
  ['LR360', lr360RedBlue(), { second: [67, 70], blue: [67, 46] }, 4],
  ['LR390', lr390RedBlue(), { second: [111, 122], blue: [111, 98] }, 6],
] as const)('each light of the %s marks its own place', (_, program, places, size) => {
  for (const light of ['second', 'blue'] as const) {
    const [x, y] = places[light];
    const area = burntArea(program, light);
    expect(area.x).toEqual([x - size / 2, x + size / 2]);
    // Along X the edges are exact, but along Y the mark consists of rows, so its outer rows may
    // miss the edge by about one row of 0.1.
    expect(Math.abs(area.y[0]! - (y - size / 2))).toBeLessThan(0.11);
    expect(Math.abs(area.y[1]! - (y + size / 2))).toBeLessThan(0.11);
  }
});

// The lines of a case must follow each other directly. A row starts at the end where the last one
// stopped: the red mark burns from 109.9 to 110.1, steps up with S0 and burns back to 109.9. Gaps
// within a row are crossed with S0.
it.each([
  [
    'Sablo Max, red mark',
    sabloMaxRedBlue(),
    ['G0X109.900Y120.000', 'G1X110.100S250', 'G1Y120.100S0', 'G1X109.900S250'],
  ],
  ['Sablo Max, lower edge of the ring', sabloMaxRedBlue(), ['G1Y120.900S0', 'G1X110.500', 'G1X109.500S250']],
  [
    'Sablo Max, above it',
    sabloMaxRedBlue(),
    [
      ...['G1Y121.000S0', 'G1X109.400', 'G1X109.700S250', 'G1X109.900S0', 'G1X110.100S250', 'G1X110.300S0'],
      'G1X110.600S250',
    ],
  ],
  ['LR360, lower edge of the square', lr360RedBlue(), ['G1Y45.000S0', 'G1X66.000', 'G1X68.000S1000']],
  [
    'LR360, its sides',
    lr360RedBlue(),
    [
      ...['G1Y45.100S0', 'G1X67.900S1000', 'G1X67.100S0', 'G1X66.900S1000', 'G1X66.100S0', 'G1X66.000S1000'],
      'G1Y45.200S0',
    ],
  ],
  ['UV, top of the ring', lr390Light(), ['G1Y120.450S0', 'G1X111.350', 'G1X110.650S1000']],
  [
    'UV, beside the ring',
    lr390Light(),
    [
      ...['G1Y121.500S0', 'G1X109.700S1000', 'G1X110.950S0', 'G1X111.050S1000', 'G1X112.300S0'],
      'G1X112.450S1000',
    ],
  ],
  [
    'UV, arm of the cross',
    lr390Light(),
    ['G1Y121.950S0', 'G1X114.000', 'G1X108.000S1000', 'G1Y122.000S0', 'G1X114.000S1000'],
  ],
  ['UV focus', lr390Focus(), ['G0X90.647Y85.013', 'G1X106.347', 'G0Y85.046', 'G1X90.647']],
  ['Sablo Max focus', sabloMaxFocus(), ['G0X113.259Y109.116', 'G1X118.259S1000', 'G1Y109.166S0']],
  [
    'LR390 frame',
    lr390FocusBorder({ tag: 'LR390-1', isPassThrough: false, powerFactor: '0.35', power: 35 }),
    ['G0X87.500Y85.000', 'G1X112.500S35F1440000', 'G1Y115.000', 'G1X87.500', 'G1Y85.000'],
  ],
])('rows of a picture run to and fro: %s', (_, program, lines) => {
  // The line breaks on both sides make whole lines match, so G1X110.1 can't pass for G1X110.100.
  // The one before the program lets its first line match too.
  expect(`\n${program}`).toContain(`\n${lines.join('\n')}\n`);
});

it('the machine engraves each number at its height, and returns to where it began', () => {
  const heights = (program: string) => {
    const moves = [...readMoves(program)];
    const burnt = moves.filter(({ power }) => power > 0).map(({ to }) => Number(to.Z.toFixed(1)));
    // A Set keeps the order in which heights are first burnt, so the lists below also check the
    // order of engraving.
    return { burnt: [...new Set(burnt)], end: Number(moves.at(-1)!.to.Z.toFixed(1)) };
  };
  expect(heights(sabloMaxFocus())).toEqual({ burnt: [-5, -4, -3, -2, -1, 0, 1, 2, 3], end: 0 });
  // The origin is added to each height: 21 heights from 5 above 23.4 down to 5 below it, then back
  // to 23.4.
  const uv = heights(fillFocusProgram(lr390Focus(), { power: 100, zOrigin: 23.4 }));
  expect([uv.burnt.length, uv.burnt[0], uv.burnt.at(-1), uv.end]).toEqual([21, 28.4, 18.4, 23.4]);
});

it('the frame lies round the marks', () => {
  const border = burntArea(sabloMaxFocusBorder(), 'blue');
  const marks = burntArea(sabloMaxFocus(), 'second');
  expect(marks.x).toEqual(border.x);
  expect(marks.y[0]).toBe(border.y[0]);
  const short = lr390FocusBorder({ tag: 'LR390-4', isPassThrough: true, powerFactor: '0.51', power: 530 });
  expect(short.match(/^G1[XY]/gm)).toHaveLength(22);
  // The same 25 by 30 outline as that of the LR390 frame above, here centred on zero instead of on
  // 100.
  expect(burntArea(short, 'blue')).toEqual({ x: [-12.5, 12.5], y: [-15, 15] });
});
