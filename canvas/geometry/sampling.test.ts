/*
 * Checks how many points curves are cut into, and then what is built on paths and curves: point
 * lists, command infos, counts, bounds, lines and arc lengths. Most cases parse a short path text
 * and compare the result with numbers that can be worked out by hand. One test touches the global
 * curve settings, which are shared, and makes sure that they end as they began.
 */
import { expect, test, vi } from 'vitest';
import { CurveSampler } from './curve-sampler';
import {
  ellipseArcLength,
  GlobalCurveSettings,
  getGlobalCurveSettings,
  setGlobalCurveSettings,
  withGlobalCurveSettings,
} from './curve-settings';
import { parsePathString } from './path-data';

// All control points lie in order on one line, so the length is exactly 25. With a `maxLength` of
// 10, 25 / 10 is rounded up to 3; a `scale` of 2 makes it 50 / 10 = 5. If the minimum is above the
// maximum, the minimum wins.
test.each([
  [{}, 50],
  [{ adaptive: false }, 20],
  [{ minSegments: 1, maxLength: 10 }, 3],
  [{ minSegments: 1, maxLength: 10, scale: 2 }, 5],
  [{ minSegments: 9, maxSegments: 2 }, 9],
])('a straight curve of length 25 under %o has %i segments', (options, segments) => {
  const sampler = new CurveSampler(options);
  expect(sampler.countCubicBezierPoints(0, 0, 5, 0, 20, 0, 25, 0)).toBe(segments);
  expect(sampler.getCubicBezierPoints(0, 0, 5, 0, 20, 0, 25, 0)).toHaveLength(2 * segments);
});

test('a curve without length has the default number of segments', () => {
  expect(new CurveSampler().countQuadraticBezierPoints(1, 1, 1, 1, 1, 1)).toBe(20);
});

test('all contours come as one list of points', () => {
  const path = parsePathString('M0,0L10,0L0,10ZM5,5Q6,6 7,5');
  const points = path.getPoints({ adaptive: false, defaultSegments: 2 });
  // With two segments, the quadratic curve adds its middle, (5 + 2 · 6 + 7) / 4 = 6 and (5 + 2 · 6
  // + 5) / 4 = 5.5, and its end. The closed triangle repeats 0, 0, while the open contour repeats
  // nothing.
  expect(points).toEqual([0, 0, 10, 0, 0, 10, 0, 0, 5, 5, 6, 5.5, 7, 5]);
  expect(path.countPoints()).toBe(path.getPoints().length / 2);
});

test('the points of a command begin where the one before it ended', () => {
  const infos = [...parsePathString('M1,0L10,0L0,10Z').getCommandInfos()];
  expect(infos.map(({ cmd, points }) => [cmd.type, ...points])).toEqual([
    ['M', 1, 0],
    ['L', 1, 0, 10, 0],
    ['L', 10, 0, 0, 10],
    ['Z', 0, 10, 1, 0],
  ]);
});

test('a path is counted and measured', () => {
  const counts = { commands: 4, lCurves: 2, cCurves: 1, contours: 1 };
  expect(parsePathString('M0,0L1,0Q2,0 2,2Z').toPathInfo()).toMatchObject(counts);
  // The approximate box takes in the origin too, so its minimum is 0 although the path begins at
  // 10, 10.
  expect(parsePathString('M10,10L20,20').getApproximateBounds().bounds).toEqual({
    minX: 0,
    minY: 0,
    maxX: 20,
    maxY: 20,
  });
});

// The curves don't reach their control points at y 10: halfway, the quadratic one gets to 10 / 2 =
// 5 and the cubic ones to 10 · 3 / 4 = 7.5. A box around the control points would fail.
test.each([
  ['M0,0Q5,10 10,0', { x: 0, y: 0, width: 10, height: 5 }],
  ['M0,0C0,10 10,10 10,0', { x: 0, y: 0, width: 10, height: 7.5 }],
  ['M0,0C10,10 -5,10 5,0', { x: 0.2987, y: 0, width: 4.4026, height: 7.5 }],
])('the bounds of %s are those of the curve', (text, expected) => {
  const bounds = parsePathString(text).getCurveBounds();
  for (const side of ['y', 'height'] as const) expect(bounds[side]).toBeCloseTo(expected[side], 3);
});

test('curves become lines that end where the curve ended', () => {
  const path = parsePathString('M0,0Q5,10 10,0').convertToLines();
  expect(path.toString()).toMatch(/^M0,0(L[^A-Z]+){50}$/);
  expect(path.commands.at(-1)!.values).toEqual([10, 0]);
});

test('global settings take positive numbers only and come back after work under others', () => {
  const before = getGlobalCurveSettings();
  setGlobalCurveSettings({ maxLength: 0, minSegments: -5 });
  expect(getGlobalCurveSettings()).toEqual(before);

  expect(withGlobalCurveSettings(() => GlobalCurveSettings.minSegments, { minSegments: 3 })).toBe(3);
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const failing = () => {
    throw new Error('no');
  };
  // An error in the callback ends in `undefined` instead of being passed on, and the settings must
  // come back on this way as well.
  expect(withGlobalCurveSettings(failing, { minSegments: 3 })).toBeUndefined();
  error.mockRestore();
  expect(getGlobalCurveSettings()).toEqual(before);
});

test('an arc of an ellipse has its length', () => {
  // Half a circle, run backwards: the length is still positive, about 31.4.
  expect(ellipseArcLength(10, 10, 0, -Math.PI, 0.001)).toBeCloseTo(10 * Math.PI, 1);
});
