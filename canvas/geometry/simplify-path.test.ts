/*
 * Simplifies one long path and compares the result with the original by its commands, height and
 * area.
 */
import { expect, test } from 'vitest';
import { pathArea } from './path-area';
import { measureSvgPathBBox, parsePathString } from './path-data';
import { simplifyPath } from './simplify-path';

test('a simpler path stays within the tolerance and keeps its real curves', () => {
  // Every second point is off the sine by 0.001, well below the tolerance of 0.01.
  const wave = Array.from(
    { length: 1000 },
    (_, at) => `L${at / 10} ${10 * Math.sin(at / 100) + (at % 2) / 1000}`,
  );
  // The first curve bulges and stays; the second strays by only 0.001 and becomes a line. The last
  // contour measures 0.1, less than `smallest`, and disappears.
  const path = parsePathString(
    `M0 0${wave.join('')}C200 0 200 100 100 100 C 60 100.001 50 99.999 0 100ZM5 5h.1v.1Z`,
  );
  const simple = [...simplifyPath(path, { tolerance: 0.01, smallest: 0.2 })];
  expect(simple.length).toBeLessThan(150);
  expect(simple.map(({ type }) => type).join('')).toMatch(/^ML+CLZ$/);
  const text = parsePathString(simple.map(({ type, values }) => type + values).join(''));
  expect(measureSvgPathBBox(text.toString()).height).toBeCloseTo(
    measureSvgPathBBox(path.toString()).height,
    1,
  );
  expect(pathArea(text.toString())).toBeCloseTo(pathArea(path.toString()), -1);
});
