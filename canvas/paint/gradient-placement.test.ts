/*
 * Checks how the ends of a gradient, its stored style and its painted form are converted into each
 * other, mostly in a box whose unequal sides would reveal mixed-up axes.
 */
import { expect, test } from 'vitest';
import { endsOfGradient, gradientData, initialEnds, moveEnd, placeGradient } from './gradient-placement';

const SIZE = { width: 100, height: 40 };
const p = (x: number, y: number) => ({ x, y });

test.each([
  ['slanted', { begin: p(0.1, 0.8), end: p(0.7, 0.3) }],
  ['upright, downwards', { begin: p(0.5, 0), end: p(0.5, 1) }],
  ['backwards', { begin: p(0.9, 0.5), end: p(0.2, 0.6) }],
  ['from the middle out', initialEnds('radial')],
])('a gradient that runs %s is read as it was written', (_, ends) => {
  const read = endsOfGradient({ ...placeGradient(ends, SIZE), stops: [] }, SIZE);
  for (const [name, { x, y }] of Object.entries(read)) {
    const end = ends[name as 'begin'];
    expect([name, x.toFixed(9), y.toFixed(9)]).toEqual([name, end.x.toFixed(9), end.y.toFixed(9)]);
  }
});

test('the second radius keeps its length and stays upright while the first one turns', () => {
  const turned = moveEnd(initialEnds('radial'), 'end', p(0.5, 2), SIZE);
  // The radius is 20 units, half the height. Turned to point left, it covers 20 / 100 of the
  // width.
  expect(turned.ry!.x).toBeCloseTo(0.5 - 20 / 100);
  expect(turned.ry!.y).toBeCloseTo(0.5);
});

test('the ellipse of a radial gradient is a matrix', () => {
  // Radii of 10 and 5 give a width of 20 and a height of 10.
  expect(gradientData(p(0, 0), p(10, 0), p(0, 5))).toEqual({
    cx: 0.5,
    cy: 0.5,
    r: 0.5,
    matrix: [20, 0, 0, 10, 0, 0],
  });
});
