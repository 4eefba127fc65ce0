/*
 * Checks the path geometry behind the workers by calling it directly, without a worker. Placement
 * and grouping are compared as exact text, which also fixes the order of the results. United and
 * offset outlines are compared by area, so the tests don't depend on where a path starts or how
 * its curves are written.
 */
import { beforeAll, expect, test } from 'vitest';
import type { FillRule } from '@/canvas/geometry/fill-rule';
import { pathArea } from '@/canvas/geometry/path-area';
import { loadPathGeometryKit } from '@/canvas/kit/path-kit';
import { combinedPath } from './combine-paths';
import { generateOutline, uniteSvgs } from './kernels/outlines';
import { genVectorZeroOffsetPath } from './vector-path';

// The areas and outlines are computed with this kit, so it has to be loaded before the first test.
beforeAll(loadPathGeometryKit);

const square = (x: number, y: number, side: number) =>
  `M${x} ${y} L ${x + side} ${y} L ${x + side} ${y + side} L ${x} ${y + side} L ${x} ${y} `;
const svgOf = (d: string) => `<svg id="svg"><path d="${d}" stroke="black" fill="none"/></svg>`;
/**
 * Expects `fill-rule` directly after `d`, as in the generated outlines; the rule decides whether
 * an inner ring counts as a hole.
 */
const areaOf = (svg: string) => {
  const [, d, fillRule] = svg.match(/ d="([^"]*)" fill-rule="(\w+)"/)!;
  return pathArea(d!, fillRule as FillRule);
};

test('a path is placed as the canvas shows it; other displays give their points', () => {
  const place = {
    pivot: { x: 1, y: 1 },
    scale: { x: 2, y: 3 },
    angle: 90,
    skew: { x: 0, y: 0 },
    x: 10,
    y: 20,
  };
  const text = genVectorZeroOffsetPath([
    { type: 'PATH', dPath: 'M1 1L2 1L1 2', ...place },
    {
      type: 'RECT',
      realPointList: [
        [
          { x: 0, y: 0.5 },
          { x: 4, y: 0 },
        ],
      ],
    },
    { type: 'LINE' },
  ]);
  expect(text).toBe('M10 20L10 22 7 20M0, 0.5L4, 0ZM0,0');
});

test('outlines are joined with the holes that lie directly in them', () => {
  const line = svgOf('M90 0 L 99 0 ');
  // The square at 1 lies directly in the one at 0 and becomes its hole. The one at 4 lies in that
  // hole, so it is a shape again. The open line comes back unchanged.
  const outlines = [square(4, 4, 2), square(0, 0, 10), square(20, 0, 3), square(1, 1, 8)].map(svgOf);
  expect(combinedPath([...outlines, line])).toEqual([
    ` ${square(4, 4, 2)}`,
    ` ${square(0, 0, 10)} ${square(1, 1, 8)}`,
    ` ${square(20, 0, 3)}`,
    line,
  ]);
  expect(combinedPath([])).toEqual([]);
});

test('hundreds of nested rings keep their order', () => {
  // Each ring with an even index takes the next one as its hole, so 300 rings give 150 groups. The
  // last has rings 298 and 299, with sides 1000 - 596 = 404 and 402.
  const rings = Array.from({ length: 300 }, (_, at) => svgOf(square(at, at, 1000 - 2 * at)));
  const groups = combinedPath(rings);
  expect(groups).toHaveLength(150);
  expect(groups[149]).toBe(` ${square(298, 298, 404)} ${square(299, 299, 402)}`);
});

test('an outline unites the shapes where they lie, without specks, and grows by the offset', () => {
  const drawing = `<svg><g transform="translate(10 0) scale(2)"><rect width="5" height="5"/></g><path d="${square(15, 5, 10)}"/><path d="${square(50, 50, 0.5)}"/></svg>`;
  // The group puts its square at x 10 to 20, so two areas of 100 overlap in 5 × 5: 200 - 25 = 175.
  // The square of side 0.5 is dropped.
  expect(areaOf(generateOutline(drawing, 0, 1))).toBeCloseTo(175);
  // Growing by 2 adds a strip of 20 × 2 = 40 on each side and four quarter circles of radius 2.
  expect(areaOf(generateOutline(svgOf(square(0, 0, 20)), 2, 1))).toBeCloseTo(400 + 4 * 40 + Math.PI * 4, 0);
  expect(areaOf(uniteSvgs([svgOf(square(0, 0, 10)), square(5, 0, 10)]))).toBeCloseTo(150);
  expect(areaOf(uniteSvgs([square(0, 0, 10) + square(5, 0, 10)]))).toBeCloseTo(150);
});

test('a hole that is drawn the same way round as its shape stays one', () => {
  const tag = `<svg><path fill-rule="evenodd" d="${square(0, 0, 40)}${square(10, 10, 10)}"/></svg>`;
  // With the hole filled in, the area would be 1700 instead of 1600.
  expect(areaOf(uniteSvgs([tag, svgOf(square(60, 0, 10))]))).toBeCloseTo(1600 - 100 + 100);
  // Shrinking by 2 takes the outer side from 40 to 36 and widens the hole from 10 to 14. The
  // hole's corners become round, which leaves (4 - π) × 4 more area.
  expect(areaOf(generateOutline(tag, -2, 1))).toBeCloseTo(36 ** 2 - 14 ** 2 + (4 - Math.PI) * 4, 0);
});
