/*
 * Checks how path text becomes editable anchors and back, and the handle and curve calculations
 * this relies on. Most cases are tables of input and exact expected output; results of the numeric
 * search for a curve point are compared with a tolerance.
 */
import { expect, test } from 'vitest';
import { BezierNodeFitter } from './bezier-node-fitter';
import { calcNodeControlPoints, calcNodeControlPointsAsymmetric } from './node-handles';
import { anchorMirrorType, type ContourNode } from './path-contours';
import { parsePathString } from './path-data';
import type { Point } from './types';

const p = (x: number, y: number): Point => ({ x, y });

// Each row has the path read and the path written back. A lone move vanishes because a contour
// needs two anchors, and a cubic curve with its handles on the straight line becomes a line. Where
// a quadratic curve is raised, each handle lies two thirds of the way to the old control point:
// from 3 towards 6 gives 5.
test.each([
  ['M0,0L10,0L10,10Z', 'M0,0L10,0L10,10L0,0Z'],
  ['M0,0C0,10 10,10 10,0', 'M0,0C0,10 10,10 10,0'],
  ['M0,0Q5,10 10,0L20,0', 'M0,0Q5,10 10,0L20,0'],
  ['M0,0L5,5Q5,10 10,0L20,0', 'M0,0L5,5Q5,10 10,0L20,0'],
  ['M0,0C2,0 8,0 10,0', 'M0,0L10,0'],
  // Quadratic curves beside cubic ones, and those that close a contour, go on as the same curves.
  ['M0,0C0,3 3,3 3,0Q6,6 9,0', 'M0,0C0,3 3,3 3,0C5,4 7,4 9,0'],
  ['M0,0Q6,6 9,0Q6,-6 0,0Z', 'M0,0C4,4 7,4 9,0C7,-4 4,-4 0,0Z'],
  ['M0,0M5,5', ''],
  ['M0,0L10,0L10,10L0,0', 'M0,0L10,0L10,10L0,0Z'],
  ['M0,0L10,0L10,10ZL5,9', 'M0,0L10,0L10,10L0,0ZM0,0L5,9'],
  [
    'M0,0C0,5 5,10 10,10C15,10 20,5 20,0C20,-9 0,-9 0,0Z',
    'M0,0C0,5 5,10 10,10C15,10 20,5 20,0C20,-9 0,-9 0,0Z',
  ],
])('the anchors of %s draw %s', (text, expected) => {
  const contours = parsePathString(text).toPathEditData();
  expect(contours.toString()).toBe(expected);
  // The detour through path data must give the same text as writing the anchors directly.
  expect(contours.toPathData().toString()).toBe(expected);
});

test('a curve gives its anchors their handles, a closed contour ends with a copy of its first anchor', () => {
  // The outer handles of an open contour sit on their anchors, as no curve arrives at the start or
  // leaves the end.
  const [open] = parsePathString('M0,0C0,10 10,10 10,0').toPathEditData().getPoints();
  expect(open!.map(({ controlPoints }) => controlPoints)).toEqual([
    [p(0, 0), p(0, 10)],
    [p(10, 10), p(10, 0)],
  ]);

  const [closed] = parsePathString('M0,0C5,-5 9,5 10,0C9,-5 -5,5 0,0Z').toPathEditData().getPoints();
  expect(closed).toHaveLength(3);
  // The first anchor takes its incoming handle (-5, 5) from the closing curve. It is opposite to
  // (5, -5) and equally long, hence the mirror type.
  expect(closed![0]).toMatchObject({
    controlPoints: [p(-5, 5), p(5, -5)],
    cpType: 'MIRROR_ANGLE_AND_LENGTH',
  });
  expect(closed![2]).toEqual(closed![0]);
  // The copy must not share its position object, or moving one anchor would silently move the
  // other.
  expect(closed![2]!.position).not.toBe(closed![0]!.position);
});

// A handle on the anchor itself has no direction of its own, so the result depends on the other
// one: (5, 0) counts as aligned, (0, 5) doesn't.
test.each<[string | undefined, ContourNode['controlPoints']]>([
  [undefined, undefined],
  ['MIRROR_ANGLE', [p(0, 0), p(5, 0)]],
  ['NO_MIRRORING', [p(0, 0), p(0, 5)]],
  ['MIRROR_ANGLE', [p(-1, -1), p(2, 2)]],
  ['MIRROR_ANGLE_AND_LENGTH', [p(-2, -2), p(2, 2)]],
])('%s for the handles %j', (type, controlPoints) => {
  expect(anchorMirrorType({ position: p(0, 0), controlPoints })).toBe(type);
});

test('handles stay mirrored when their angles are rounded to less than half a turn', () => {
  const controlPoints: ContourNode['controlPoints'] = [p(-3.1, -2.2), p(3.3, 3.6)];
  expect(anchorMirrorType({ position: p(0.1, 0.7), controlPoints })).toBe('MIRROR_ANGLE_AND_LENGTH');
});

// The columns are both neighbours, the first handle, its doubled form and the second handle, for
// an anchor at (5, 5). In the first row a quarter of the distance 10 gives 2.5 to each side.
// Neighbours with equal x or y, or none, give the fixed length 20.
test.each([
  [p(0, 0), p(10, 10), p(2.5, 2.5), p(0, 0), p(7.5, 7.5)],
  [p(5, 0), p(5, 9), p(5, -15), p(5, -35), p(5, 25)],
  [p(0, 5), p(9, 5), p(-15, 5), p(-35, 5), p(25, 5)],
  [undefined, undefined, p(5, -15), p(5, -35), p(5, 25)],
])('an anchor between %j and %j gets handles', (previous, next, cp1, longCp1, cp2) => {
  expect(calcNodeControlPoints(previous, p(5, 5), next)).toEqual({ cp1, cp2 });
  expect(calcNodeControlPointsAsymmetric(previous, p(5, 5), next)).toEqual({ cp1: longCp1, cp2 });
});

test('a curve is split at the point nearest to the given one', () => {
  const curve = [p(0, 0), p(0, 10), p(10, 10), p(10, 0)];
  expect(BezierNodeFitter.computeT([p(0, 0), p(2, 0), p(8, 0), p(10, 0)], p(5, 0))).toBeCloseTo(0.5, 3);
  // The curve peaks at (5, 7.5) halfway along, which is nearest to a point far above it.
  expect(BezierNodeFitter.computeT(curve, p(5, 99))).toBeCloseTo(0.5, 6);
  expect(BezierNodeFitter.computeT(curve, p(99, -99))).toBeCloseTo(1, 6);
  const levels = BezierNodeFitter.calControlPOfNodeAdd(curve, p(5, 7.5));
  // The levels are the successive interpolations between control points; the last holds the single
  // point on the curve.
  expect(levels.map(({ length }) => length)).toEqual([3, 2, 1]);
  expect(levels[2]![0]).toEqual({ x: expect.closeTo(5, 3), y: expect.closeTo(7.5, 3) });
});

test('straight curves are distinguished from bent ones', () => {
  // Coinciding points count as a line, while a deviation of 0.001 over a length of 10 already
  // counts as bent.
  expect(BezierNodeFitter.isBezierDegenerateToLine([p(1, 1), p(1, 1), p(1, 1)])).toBe(true);
  expect(BezierNodeFitter.isBezierDegenerateToLine([p(0, 0), p(5, 0.001), p(10, 0)])).toBe(false);
  expect(() => BezierNodeFitter.isBezierDegenerateToLine(Array(5).fill(p(0, 0)))).toThrow(
    '贝塞尔曲线点的数量',
  );
});
