/*
 * Tests rectInsideArea on an area of 100 by 50, to which each case may add start or end edges and
 * open sides.
 */
import { expect, test } from 'vitest';
import { type AreaSide, rectInsideArea } from './area-collision';

const rect = (left: number, top: number, width: number, height: number) => ({ left, top, width, height });

// With startX 20, a rectangle from 20 to 110 passes the right edge at 100 by 10, unless endX moves
// that edge to 110.
test.each<[string, ReturnType<typeof rect>, object, AreaSide[], boolean]>([
  ['inside', rect(0, 0, 100, 50), {}, [], true],
  ['within the tolerance', rect(-0.005, 0, 10, 10), {}, [], true],
  ['beyond the tolerance', rect(-0.01, 0, 10, 10), {}, [], false],
  ['over an open side', rect(0, 0, 100, 400), {}, ['bottom'], true],
  ['over another side', rect(0, -1, 100, 400), {}, ['bottom'], false],
  ['the width is an edge, not a length', rect(20, 0, 90, 10), { startX: 20 }, [], false],
  ['a set end wins', rect(20, 0, 90, 10), { startX: 20, endX: 110 }, [], true],
  ['an open left side leaves the right edge', rect(-5, 0, 105, 10), { startX: 20 }, ['left'], true],
])('%s', (_case, job, edges, ignored, isInside) => {
  expect(rectInsideArea(job, { width: 100, height: 50, ...edges }, ignored)).toBe(isInside);
});
