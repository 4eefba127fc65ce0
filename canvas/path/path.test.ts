/*
 * Checks the way from path text to triangles: curves are cut into contours, which are then dashed,
 * filled or stroked. Most of these tests compare the summed area of the triangles with one worked
 * out by hand, which shows gaps and overlaps alike without fixing how the shape is divided. Tests
 * that call strokeTriangles first wait for loadPathGeometryKit. The last tests cover the text and
 * commands of pen paths, where exact results are compared instead.
 */
import { expect, test } from 'vitest';
import { IDENTITY } from '../geometry/matrix';
import { parsePathString } from '../geometry/path-data';
import { polygonArea } from '../geometry/segments';
import { loadPathGeometryKit } from '../kit/path-kit';
import type { Triangles } from '../kit/tessellator';
import { MM_PER_PT } from '../vocab/constants';
import { defaultDisplayStyle } from '../vocab/defaults';
import { dashContour } from './dashes';
import { fanTriangles } from './fan';
import { fillTriangles } from './fill-triangles';
import { buildContourLine, buildRoundArc, type LineStyle, type TriangleLists } from './line-geometry';
import { type Contour, contoursContain, outlineOf } from './outline';
import { isClosingPoint, penCommands } from './pen-path';
import { pointsToPathString } from './points-text';
import { strokeTriangles } from './stroke-triangles';

/**
 * Adds the triangles' areas regardless of their direction, so a place that is covered twice also
 * counts twice. A sum that fits therefore rules out overlaps, unless a gap of the same size makes
 * up for them.
 */
function areaOf({ vertices, elements }: Triangles): number {
  let area = 0;
  for (let at = 0; at < elements.length; at += 3) {
    area += polygonArea(
      [...elements.slice(at, at + 3)].flatMap((i) => [vertices[2 * i]!, vertices[2 * i + 1]!]),
    );
  }
  return area;
}

/**
 * Five points, as a closed contour repeats its first point at the end.
 */
const square = (from: number, to: number): Contour => [from, from, to, from, to, to, from, to, from, from];
const corner: Contour = [0, 0, 10, 0, 10, 10];

test('curves are cut to the tolerance, their box is exact', () => {
  const circle = parsePathString('M0 5A5 5 0 1 1 10 5A5 5 0 1 1 0 5Z');
  const [coarse, fine] = [0.5, 0.005].map((tolerance) => outlineOf(circle, tolerance));
  // The number of lines grows with the square root of the precision. A tolerance 100 times finer
  // gives about 10 times as many, and 5 leaves room for rounding up.
  expect(fine!.contours[0]!.length).toBeGreaterThan(5 * coarse!.contours[0]!.length);
  for (const { bounds, contours } of [coarse!, fine!]) {
    expect(bounds.width).toBeCloseTo(10, 5);
    expect(contours[0]!.slice(0, 2)).toEqual([0, 5]);
  }
  // The list holds x and y in turn, so distances from the centre (5, 5) are taken at even places
  // and odd ones give 0.
  const strays = fine!.contours[0]!.map((x, at, all) =>
    at % 2 === 0 ? Math.abs(Math.hypot(x - 5, all[at + 1]! - 5) - 5) : 0,
  );
  expect(Math.max(...strays)).toBeLessThan(0.005);
});

// The corner is 20 long, so a width of 2 covers 40 with a full miter. A bevel loses half of the 1
// by 1 square at the corner, and a round join replaces that square by a quarter circle of π / 4.
// Square ends add 2 each, round ones half a circle each. The line that turns back covers 10 * 2
// and 6 * 2, its overlap counted twice.
test.each<[string, Partial<LineStyle>, Contour, number]>([
  ['a closed square without ends', {}, square(0, 10), 80],
  ['a miter', {}, corner, 40],
  ['a corner cut off beyond the miter limit', { miterLimit: 1 }, corner, 39.5],
  ['a bevel', { join: 'bevel' }, corner, 39.5],
  ['a round join', { join: 'round' }, corner, 39 + Math.PI / 4],
  ['square ends', { cap: 'square' }, corner, 44],
  ['round ends', { cap: 'round' }, corner, 40 + Math.PI],
  ['a line that turns back', { join: 'bevel' }, [0, 0, 10, 0, 4, 0], 32],
  ['a point', {}, [3, 3, 3, 3], 0],
])('a stroke of width 2 with %s covers its area', (_name, style, contour, area) => {
  const lists: TriangleLists = { vertices: [], indices: [] };
  const line = { width: 2, cap: 'butt', join: 'miter', miterLimit: 4, alignment: 0.5, ...style } as const;
  buildContourLine(contour, line, lists);
  const triangles = { vertices: new Float32Array(lists.vertices), elements: new Uint32Array(lists.indices) };
  // One digit is enough, as arcs are made of straight pieces and stay slightly below the area of a
  // true circle.
  expect(areaOf(triangles)).toBeCloseTo(area, 1);
});

test('a quarter turn of radius 1 is a fan of eight', () => {
  // 15 * (π / 2) / π is 7.5, which gives 7 + 1 = 8 segments, and the result is twice that.
  expect(buildRoundArc(0, 0, 1, 0, 0, 1, [], true)).toBe(16);
});

// The offset says how far into the pattern the line begins. With 4, the first dash has 6 left.
// With 12, the line starts 2 into the gap, so a dash follows at 3. An offset of -5 wraps round to
// 10, the start of the gap. Patterns that are empty, all zero or partly negative give a solid
// line.
test.each([
  [
    [10, 5],
    0,
    [
      [0, 10],
      [15, 25],
    ],
  ],
  [
    [10, 5],
    4,
    [
      [0, 6],
      [11, 21],
      [26, 30],
    ],
  ],
  [
    [10, 5],
    12,
    [
      [3, 13],
      [18, 28],
    ],
  ],
  [
    [10, 5],
    -5,
    [
      [5, 15],
      [20, 30],
    ],
  ],
  // Dashes and gaps change places from round to round.
  [
    [10],
    0,
    [
      [0, 10],
      [20, 30],
    ],
  ],
  [[], 0, [[0, 30]]],
  [[0, 0], 0, [[0, 30]]],
  [[5, -1], 0, [[0, 30]]],
])('a line of 30 with dashes %j from %d on', (dashArray, dashOffset, expected) => {
  const dashes = dashContour([0, 0, 30, 0], { dashArray, dashOffset });
  // The line is level, so the x of both ends describes a dash. In the first case the last gap ends
  // exactly at 30, and the single point left there must not become a dash.
  expect(dashes.map((dash) => [dash[0], dash.at(-2)])).toEqual(expected);
});

test('the dashes of a closed contour begin in the middle of its closing edge and run round its corners', () => {
  // The closing edge runs from (0, 10) to (0, 0). From its middle the dash takes 5 to the corner
  // and 5 beyond it, and the gap of 100 outlasts the rest.
  expect(dashContour(square(0, 10), { dashArray: [10, 100] })).toEqual([[0, 5, 0, 0, 5, 0]]);
});

test('fills follow their rule, with a fan where one is enough', () => {
  const nested = [square(0, 10), square(2, 8)];
  // The squares run in the same direction, so the inner one is a hole of 36 by the even-odd rule
  // but filled by the other.
  expect(areaOf(fillTriangles(nested, 'evenodd'))).toBeCloseTo(64);
  expect(areaOf(fillTriangles(nested, 'nonzero'))).toBeCloseTo(100);
  expect([5, 1].map((x) => contoursContain(nested, 'evenodd', { x, y: 5 }))).toEqual([false, true]);
  expect(contoursContain(nested, 'nonzero', { x: 5, y: 5 })).toBe(true);

  const crescent = [0, 0, 10, 0, 10, 10, 9, 10, 9, 1, 0, 1];
  const eight = [0, 0, 10, 10, 10, 0, 0, 10];
  const twice = [...square(0, 10), ...square(0, 10)];
  // The crescent and the eight turn both ways around their middle. The third contour keeps its
  // direction but goes round twice.
  for (const contour of [crescent, eight, twice]) expect(fanTriangles(contour)).toBeUndefined();
  expect(areaOf(fanTriangles(square(0, 10))!)).toBeCloseTo(100);
  expect(areaOf(fillTriangles([eight], 'nonzero'))).toBeCloseTo(50);
  // The contour with NaN is dropped as a whole, and the 2 by 2 square is still filled.
  expect(areaOf(fillTriangles([[0, 0, Number.NaN, 5, 5, 5], square(0, 2)], 'nonzero'))).toBeCloseTo(4);
});

test('islands are filled with their holes, however many there are, and each as it would be alone', () => {
  const moved = (contour: Contour, x: number, y: number) =>
    contour.map((number, at) => number + (at % 2 === 0 ? x : y));
  const islands = Array.from({ length: 400 }, (_, at) => [11 * (at % 20), 11 * Math.floor(at / 20)] as const);
  const contours = islands.flatMap(([x, y]) => [moved(square(0, 10), x, y), moved(square(2, 8), x, y)]);
  // Two of them overlap where a third one lies over both.
  contours.push(moved(square(0, 4), 8.5, 3));
  // The extra square covers 1.5 by 4 of two neighbouring rings and the gap of 1 between them. By
  // the even-odd rule these overlaps vanish from both the rings and the square, hence the factor
  // 2. By the other rule just the gap of 1 * 4 is added.
  expect(areaOf(fillTriangles(contours, 'evenodd'))).toBeCloseTo(400 * 64 + 16 - 2 * (1.5 + 1.5) * 4, 2);
  expect(areaOf(fillTriangles(contours, 'nonzero'))).toBeCloseTo(400 * 100 + 4, 2);
});

test('a stroke beside the line of a frame covers no more than its own width', async () => {
  await loadPathGeometryKit();
  const wrong: number[] = [];
  for (let at = 1; at <= 300; at++) {
    // No round numbers.
    const size = (factor: number) => 20 + 40 * ((at * factor) % 1);
    // The fractions spread the sizes between 20 and 60, and are the same in every run.
    const [width, height] = [size(0.618034), size(0.414214)];
    const [x, y] = [width * 0.31, height * 0.27];
    const rect = (left: number, top: number, right: number, bottom: number) =>
      `M${left},${top}L${right},${top}L${right},${bottom}L${left},${bottom}Z`;
    const path = parsePathString(rect(0, 0, width, height) + rect(x, y, width - x, height - y));
    const stroked = { path, contours: outlineOf(path, 0.01).contours, fillRule: 'evenodd' } as const;
    const alignment = at % 2;
    const paint = { ...defaultDisplayStyle.stroke, width: 1 / MM_PER_PT, join: 'miter', alignment } as const;
    const area = areaOf(strokeTriangles(stroked, IDENTITY, paint));
    // The stroke is 1 mm wide, so its area equals the length of both rectangles' edges.
    const around = 2 * (width + height) + 2 * (width - 2 * x + height - 2 * y);
    // What is missing at the corners of one contour is added at those of the other.
    if (Math.abs(area - around) > 0.05) wrong.push(at);
  }
  expect(wrong).toEqual([]);
});

test('outlines that touch or cross themselves are filled correctly', () => {
  const contour = [1, 0, 12, 17, 13, 6, 7, 17, 15, 9, 6, 18];
  // A tiny one at the end of a long design keeps its shape.
  for (const [size, start] of [
    [1, 0],
    [1 / 40, 3000],
  ] as const) {
    const moved = contour.map((number) => number * size + start);
    // Dividing by the square of the size makes the areas of both runs comparable.
    expect(areaOf(fillTriangles([moved], 'nonzero')) / size ** 2).toBeCloseTo(60.5, 0);
  }
  // Lines that nearly lie upon each other, as in a turned flag.
  const bars = [
    [204.9999942581628, 145.00026469868124, 5.000000000008782, 145.00026469868126],
    [205, 145.00026685187018, 5.000005741845996, 145.0002668518702],
  ].map((top, at) => [...top, top[2]!, at ? 98 : 5, top[0]!, at ? 98 : 5]);
  // The bars span heights 5 to 145 and 98 to 145. Their common part cancels out, which leaves 93.
  expect(areaOf(fillTriangles(bars, 'evenodd'))).toBeCloseTo(200 * 93, 0);
  // Not even a scribble that is too small to be seen takes long.
  const scribble = Array.from({ length: 100 }, (_, at) => (at % 2 ? 18 : 6) + 0.0003 * Math.sin(at * at));
  expect(fillTriangles([[...contour, ...scribble]], 'nonzero').elements.length).toBeLessThan(100);
});

test('a large design is filled in parts that fit together', () => {
  const holes = Array.from({ length: 900 }, (_, at) => square(10 * at, 10 * at + 5));
  // The outer square's box holds all the holes, so they form one bunch. Its 9010 numbers exceed
  // the limit of 5000, and it has to be cut.
  const contours = [square(-10, 9010), ...holes];
  expect(areaOf(fillTriangles(contours, 'evenodd')) / (9020 ** 2 - 900 * 25)).toBeCloseTo(1, 6);
  expect(areaOf(fillTriangles(contours, 'nonzero')) / 9020 ** 2).toBeCloseTo(1, 6);
});

test('long lines side by side are not cut into thousands of pieces', () => {
  const bars = Array.from({ length: 1000 }, (_, at) => [0, at, 9000, at, 9000, at + 0.5, 0, at + 0.5]);
  const { elements } = fillTriangles([[-1, -1, 9001, -1, 9001, 1001, -1, 1001], ...bars], 'evenodd');
  // The 8008 numbers need a cut. An upright one would leave nearly all bars in both halves, a
  // level one shares them out.
  expect(elements.length / 3).toBeLessThan(10_000);
});

test('strokes on one side stay there, faint ones cover no point twice', async () => {
  await loadPathGeometryKit();
  const path = parsePathString('M0 0H10V10H0Z');
  const shape = { path, fillRule: 'nonzero', ...outlineOf(path, 0.02) } as const;
  const identity = { a: 1, b: 0, c: 0, d: 1, tx: 0, ty: 0 };
  const width = 72 / 25.4;
  const area = (style: object) =>
    areaOf(strokeTriangles(shape, identity, { ...defaultDisplayStyle.stroke, width, ...style }));
  // Inside, the ring is 10² - 8² = 36, outside 12² - 10² = 44 and in the middle 11² - 9² = 40.
  expect(area({ alignment: 0 })).toBeCloseTo(36, 1);
  expect(area({ alignment: 1 })).toBeCloseTo(44, 1);
  expect(area({ alignment: 0.5 })).toBeCloseTo(40, 1);
  expect(area({ alpha: 0.5 })).toBeCloseTo(40, 1);
});

test('a wide stroke around a simple shape does not keep the page busy', async () => {
  await loadPathGeometryKit();
  const path = parsePathString(
    'M1.1 54.9L0 57C0 57 .1 60.9 5 62.5C9.9 62.9 58.9 62.5 58.9 62.5L82.1 7.1C82.1 7.1 82.1 3.1 77.6 1.1C73.2-1 67.5.6 67.5.6L42.9 31.3Z',
  );
  const shape = { path, fillRule: 'nonzero', ...outlineOf(path, 0.02) } as const;
  // The clock starts after the kit has loaded and the path is cut, so it measures the stroke
  // alone.
  const start = performance.now();
  strokeTriangles(shape, IDENTITY, { ...defaultDisplayStyle.stroke, width: 8 / MM_PER_PT, alignment: 1 });
  expect(performance.now() - start).toBeLessThan(1000);
});

test.each([
  // With a close or without one the corner is the same.
  ['M0 0H10V10H0L0 0', 1],
  // Too dense for the path kit.
  [`M0 0${'h0.01'.repeat(1000)}V10H0Z`, 0.1],
  [`M0 0V10H10V0${'h-0.01'.repeat(1000)}Z`, 0.1],
])('a stroke inside of %.20s… ends at the outline', async (text, width) => {
  await loadPathGeometryKit();
  const path = parsePathString(text);
  const shape = { path, fillRule: 'nonzero', ...outlineOf(path, 0.02) } as const;
  const stroke = { ...defaultDisplayStyle.stroke, width: (width * 72) / 25.4, alignment: 0 };
  const triangles = strokeTriangles(shape, { a: 1, b: 0, c: 0, d: 1, tx: 0, ty: 0 }, stroke);
  // The ring is 10² - (10 - 2 * width)², which is 36 for a width of 1 and 3.96 for 0.1.
  expect(areaOf(triangles)).toBeCloseTo(4 * width * (10 - width), 1);
  expect(Math.min(...triangles.vertices)).toBeCloseTo(0, 4);
});

test('a pen path takes the simplest segment that its handles allow', () => {
  const points = [
    { x: 0, y: 0 },
    { x: 10, y: 0 },
    { x: 10, y: 10 },
  ];
  const corners = [...penCommands({ points, controlPoints: {}, isClosePath: true })];
  expect(corners.map(({ type }) => type).join('')).toBe('MLLL');
  const handles = [
    { x: 5, y: -5 },
    { x: 15, y: 5 },
  ];
  // The key is the index of an anchor. Its first handle belongs to the segment that arrives, the
  // second to the one that leaves.
  const smooth = [...penCommands({ points, controlPoints: { 1: handles }, isClosePath: false })];
  expect(smooth.slice(1)).toEqual([
    { type: 'Q', values: [5, -5, 10, 0] },
    { type: 'Q', values: [15, 5, 10, 10] },
  ]);
  const both = [...penCommands({ points, controlPoints: { 1: handles, 2: handles }, isClosePath: false })];
  // This segment has a handle at both ends, so it needs a cubic curve.
  expect(both[2]).toEqual({ type: 'C', values: [15, 5, 5, -5, 10, 10] });
});

test('lists of points become a path text', () => {
  const points = [
    { x: 5, y: 2 },
    { x: 3, y: 4 },
  ];
  expect(pointsToPathString([points])).toBe('M5, 2L3, 4Z');
  // The first x is 5 / 3 + 1 = 2.67, rounded to 2.7, and the path stays open.
  expect(pointsToPathString([points], 3, false, 1, 0, 1)).toBe('M2.7, 0.7L2, 1.3');
  expect(pointsToPathString([])).toBe('M0,0');
});

test('a click near the first anchor closes a path that reaches beyond it', () => {
  const points = [
    { x: 0, y: 0 },
    { x: 50, y: 0 },
    { x: 50, y: 50 },
  ];
  expect(isClosingPoint({ x: 1, y: 2 }, points)).toBe(true);
  expect(isClosingPoint({ x: 3, y: 0 }, points)).toBe(false);
  // Both anchors lie close together, so a click there does not close the path.
  expect(isClosingPoint({ x: 1, y: 1 }, [points[0]!, { x: 2, y: 2 }])).toBe(false);
  expect(isClosingPoint({ x: 1, y: 1 }, [])).toBe(false);
});
