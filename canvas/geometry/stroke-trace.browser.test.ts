/*
 * Checks painted and traced strokes against areas and sizes worked out by plain geometry. The path
 * kit is loaded before the tests, as the calls under test are synchronous and can't wait for it.
 * Results are compared with a tolerance, since a tracing starts from pixels and meets an exact
 * edge only nearly.
 */
import { beforeAll, expect, test } from 'vitest';
import { loadPathGeometryKit } from '../kit/path-kit';
import { pathArea } from './path-area';
import { parsePathString } from './path-data';
import { getOutlinePathSync } from './path-outline';
import { getShotBySvgFromOffsetSync, strokeTraceByPotrace } from './stroke-trace';

beforeAll(loadPathGeometryKit);

const SQUARE = 'M10,10h20v20h-20Z';

test('a painted stroke is traced in the units of its path', () => {
  const stroke = strokeTraceByPotrace({ dataSource: SQUARE, offset: 2, join: 'miter' })!;
  expect(stroke.getCurveBounds()).toEqual({
    x: expect.closeTo(8, 1),
    y: expect.closeTo(8, 1),
    width: expect.closeTo(24, 1),
    height: expect.closeTo(24, 1),
  });
  // The stroke reaches 2 to either side of the edges at 10 and 30. Its outside runs from 8 to 32
  // and its hole from 12 to 28, which leaves 576 - 256 = 320.
  expect(pathArea(stroke.toString())).toBeCloseTo(24 * 24 - 16 * 16, 0);
});

test.each([
  ['a square', SQUARE, 16 * 16, 24 * 24],
  ['bars that overlap', 'M0,0H40V10H0ZM15,5H25V40H15Z', 36 * 6 + 6 * 30, 44 * 14 + 14 * 30],
  ['an open line, which has no area', 'M0,0H40', 0, 40 * 4],
])('both routes give the same outlines: %s', (_, dataSource, inner, external) => {
  for (const usePotrace of [true, false]) {
    const { outlinePath } = getOutlinePathSync({
      dataSource,
      offset: 2,
      join: 'miter',
      cap: 'butt',
      dir: ['inner', 'external'],
      usePotrace,
    });
    expect(outlinePath.map((text) => pathArea(text))).toEqual([
      expect.closeTo(inner, 0),
      expect.closeTo(external, 0),
    ]);
  }
});

test('a tenth of a millimetre around something dense is no more and no less', () => {
  const dataSource = `M${Array.from({ length: 600 }, (_, at) => {
    const angle = (at / 300) * Math.PI;
    return `${10 * Math.cos(angle)},${10 * Math.sin(angle)}`;
  }).join('L')}Z`;
  // At 8 pixels per unit, a pixel would be 0.125 wide, more than the offset. This path is painted
  // at about 34.7.
  const { outlinePath } = getOutlinePathSync({ dataSource, offset: 0.1, usePotrace: true });
  const { width, height } = parsePathString(outlinePath[0]!).getCurveBounds();
  expect([width, height]).toEqual([expect.closeTo(20.2, 1), expect.closeTo(20.2, 1)]);
});

test('a large design is painted smaller, not cut', () => {
  // The painted width is 2000 + 2 * 12 = 2024. Rounding down to whole pixels may cost one of the
  // 4096.
  const shot = getShotBySvgFromOffsetSync({ dataSource: 'M0,0H2000V500', offset: 6 })!;
  expect(4096 - shot.canvas.width).toBeLessThanOrEqual(1);
  expect(shot.magnification).toBeCloseTo(4096 / 2024);
});
