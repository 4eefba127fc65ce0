/*
 * Checks the shapes by their command letters, their areas and a few coordinates. Texts are parsed
 * back into paths, whose letters show the structure, while the area shows whether a hole is really
 * taken out.
 */
import { expect, test } from 'vitest';
import { pathArea } from './path-area';
import { parsePathString } from './path-data';
import { SHAPE_TEXTS } from './shape-texts';
import { regularPolygonPoints, starPoints } from './shapes';

const types = (text: string) =>
  parsePathString(text)
    .commands.map(({ type }) => type)
    .join('');

// The radius is 0.5, so a quarter has π · 0.25 / 4 = π / 16. Swapped angles are sorted and give
// the same; 400 degrees become one full circle, without lines to the centre. Equal angles are
// widened to a sliver, which still has commands but almost no area.
test.each([
  ['a quarter', 0, 90, 'MLCCCCZ', Math.PI / 16],
  ['the same, the other way round', 90, 0, 'MLCCCCZ', Math.PI / 16],
  ['more than a turn', 0, 400, 'MCCCCZ', Math.PI / 4],
  ['equal angles', 30, 30, 'MLCCZ', 0],
])('an arc over %s', (_, startAngle, endAngle, commands, area) => {
  const text = SHAPE_TEXTS.arc({ startAngle, endAngle });
  expect(types(text)).toBe(commands);
  expect(pathArea(text)).toBeCloseTo(area, 3);
});

// A hole of half the radius takes away a quarter of the area: the ring keeps π · (0.25 - 0.0625),
// and the hexagon 0.6495 · 0.75 = 0.4871.
test.each([
  ['a ring', SHAPE_TEXTS.circleRing({ innerRadius: 0.25 }), 'MCCCCZMCCCCZ', (Math.PI * 3) / 16],
  [
    'a part of one',
    SHAPE_TEXTS.arc({ innerRadius: 0.25, startAngle: 0, endAngle: 180 }),
    /^MC{8}LC{8}Z$/,
    0.2945,
  ],
  [
    'a hexagon with a hole',
    SHAPE_TEXTS.regularPolygon({ count: 6, innerRadius: 0.25 }),
    /^(ML{5}Z){2}$/,
    0.4871,
  ],
  ['a heart', SHAPE_TEXTS.heart({ pointiness: 0.5, tilt: 0.5, plumpness: 0.5 }), 'MCCCCZ', 0.6195],
])('%s has its hole run backwards and its area', (_, text, commands, area) => {
  expect(types(text)).toMatch(commands);
  expect(pathArea(text)).toBeCloseTo(area, 2);
});

test('texts keep the separators of their kind', () => {
  // The insets are (1 - 0.5) / 2 = 0.25 and (1 - 0.8) / 2, whose floating-point remainder shows
  // that numbers are written unrounded.
  expect(SHAPE_TEXTS.trapezoid({ height: 2, top: 0.5, bottom: 0.8 })).toBe(
    'M0.25 0 L0.75 0L0.9 2L0.09999999999999998 2 Z',
  );
  expect(SHAPE_TEXTS.heart({ pointiness: 0.5, tilt: 0.5, plumpness: 0.5 })).toMatch(
    /^M 0 0.454609 C [^A-Z]+ C .* Z$/,
  );
});

test('of endlessly many corners there are as many as one could see', () => {
  const count = 50_000;
  expect(regularPolygonPoints({ count, width: 9, height: 9 })[0]).toHaveLength(10_000);
  // The limit holds for tips, and each tip brings an inner corner, hence twice as many points.
  expect(starPoints({ count, innerScale: 0.5, width: 9, height: 9 })[0]).toHaveLength(20_000);
});

test('a star starts at its top tip and alternates', () => {
  const star = parsePathString(SHAPE_TEXTS.star({ count: 5, innerScale: 0.382 }));
  // Five tips, five inner corners and the closing.
  expect(star.commands).toHaveLength(11);
  expect(star.commands[0]!.values).toEqual([0.5, 0]);
  const [x, y] = star.commands[1]!.values as [number, number];
  // Half the box times `innerScale`: 0.5 · 0.382 = 0.191. The next check makes sure that the star
  // runs clockwise.
  expect(Math.hypot(x - 0.5, y - 0.5)).toBeCloseTo(0.191, 6);
  expect(x).toBeGreaterThan(0.5);
});

test.each([
  [30, 0],
  [0, 0],
])('a shape in a flat box is flat, and all of its corners are numbers (%d × %d)', (width, height) => {
  const corners = [
    regularPolygonPoints({ width, height, count: 6 }),
    starPoints({ width, height, count: 5, innerScale: 0.4 }),
  ].flat(2);
  for (const { x, y } of corners) {
    expect(x).toBeGreaterThanOrEqual(0);
    expect(x).toBeLessThanOrEqual(width);
    // `toBe` would also reject NaN, which a division by the height could bring in.
    expect(y).toBe(0);
  }
});
