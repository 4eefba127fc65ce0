/*
 * Pins the plane geometry helpers to numbers that can be worked out by hand: segments, polygons,
 * boxes, angles, matrices and sizes. Conversions are also run backwards, so an angle or a matrix
 * has to survive the round trip. Some helpers write into the object they are given while others
 * return a new value, and the assertions depend on which one it is. Computed fractions are mostly
 * compared with a tolerance.
 */
import { expect, test } from 'vitest';
import { decomposeMatrixToTransform, matrixToArray, rotation, rotationAboutPoint } from './matrix';
import { toPrecisionNumber } from './numbers';
import {
  foldAngle,
  getGlobalAngleFromObjBoundAngle,
  getObjBoundAngleFromGlobalAngle,
  pointsNear,
} from './points';
import { pointToRectDistance, rectsOverlap, rotatedRectCorner, transformRectBounds } from './rects';
import { pointInPolygon, pointToSegmentDistance, polygonArea, segmentsCross } from './segments';
import { alignModeTopLeft, clampSizeToLimits, fitScale, fitSizeByMode, limitSize, rulerStep } from './sizes';
import { pickTopDisplayOnTinyDrag } from './tiny-drag';

const p = (x: number, y: number) => ({ x, y });
const size = (width: number, height: number) => ({ width, height });

// A shared end counts as meeting, but two segments on one line don't, even when they are
// identical.
test.each([
  ['crossing', true, p(0, 0), p(10, 10), p(0, 10), p(10, 0)],
  ['sharing an end', true, p(0, 0), p(5, 5), p(5, 5), p(9, 0)],
  ['parallel', false, p(0, 0), p(10, 0), p(0, 1), p(10, 1)],
  ['on one line', false, p(0, 0), p(10, 0), p(0, 0), p(10, 0)],
  ['apart', false, p(0, 0), p(1, 1), p(5, 0), p(0, 5)],
])('%s segments meet: %s', (_, expected, ...ends) => {
  expect(segmentsCross(...ends)).toBe(expected);
});

test('points are measured against segments, polygons and boxes', () => {
  expect(pointToSegmentDistance(p(5, 5), p(0, 0), p(10, 0))).toBe(5);
  // The point lies beyond the end, so the distance runs to (10, 0) and not to the endless line,
  // where it would be 0.
  expect(pointToSegmentDistance(p(15, 0), p(0, 0), p(10, 0))).toBe(5);
  // A segment without length is treated as a point, which leaves the distance hypot(3, 4) = 5.
  expect(pointToSegmentDistance(p(3, 4), p(0, 0), p(0, 0))).toBe(5);

  const square = [p(0, 0), p(10, 0), p(10, 10), p(0, 10)];
  // The answer must not depend on the direction in which the corners are listed.
  for (const polygon of [square, square.toReversed()]) {
    expect(pointInPolygon(p(5, 5), polygon)).toBe(true);
    expect(pointInPolygon(p(15, 5), polygon)).toBe(false);
  }
  expect(polygonArea([0, 0, 10, 0, 0, 10])).toBe(50);
  expect(polygonArea([0, 0, 10, 0])).toBe(0);

  expect(pointToRectDistance(5, 5, 0, 0, 10, 10)).toBe(0);
  // The nearest spot is the corner (10, 10), 3 and 4 away on the axes.
  expect(pointToRectDistance(13, 14, 0, 0, 10, 10)).toBe(5);
  expect(pointsNear(p(0, 0), undefined)).toBe(false);
});

test('rectangles', () => {
  // Boxes that merely touch at x = 10 don't overlap.
  expect(rectsOverlap(0, 0, 10, 10, 10, 0, 5, 5)).toBe(false);
  expect(rectsOverlap(0, 0, 10, 10, 9, 0, 5, 5)).toBe(true);
  const rect = { x: 0, y: 0, width: 10, height: 4 };
  const corner = rotatedRectCorner(rect, Math.PI / 2, p(0, 0));
  expect([corner.x, corner.y]).toEqual([expect.closeTo(0), expect.closeTo(0)]);
  // Changes the rectangle in place and takes its angle in degrees, unlike the radians above. A
  // quarter turn maps (x, y) to (-y, x), so width and height swap and x starts at -4.
  transformRectBounds(rect, rotationAboutPoint(p(0, 0), 90));
  expect(rect).toEqual({
    x: expect.closeTo(-4),
    y: expect.closeTo(0),
    width: expect.closeTo(4),
    height: expect.closeTo(10),
  });
});

test('a tiny drag picks the display on top', () => {
  const displays = [{ displayOrder: 1 }, { displayOrder: 3 }, { displayOrder: 2 }];
  expect(pickTopDisplayOnTinyDrag(p(0, 0), p(30, 100), displays)).toBe(displays);
  // Moving only 3 on one axis is enough to narrow the choice, even with 100 on the other.
  expect(pickTopDisplayOnTinyDrag(p(0, 0), p(3, 100), displays)).toEqual([{ displayOrder: 3 }]);
});

test('angles between the page and a box that is scaled on one axis', () => {
  expect([120, 200, -30].map(foldAngle)).toEqual([60, 20, 30]);
  for (const [angle, expected] of [
    [30, 16.1],
    [150, 163.9],
    [0, 0],
    [90, 90],
    [180, 180],
    [210, 196.1],
  ] as const) {
    // For 150 the folded angle is 30, which becomes atan(tan 30° * 0.5) = 16.1. The tangent of 150
    // is negative, so the turn of -13.9 is subtracted, giving 163.9.
    const inBox = getObjBoundAngleFromGlobalAngle(angle, 0.5);
    expect(inBox).toBeCloseTo(expected, 1);
    expect(getGlobalAngleFromObjBoundAngle(inBox, 0.5)).toBeCloseTo(angle, 9);
  }
});

test.each([undefined, 0, 1.2])('a decomposed matrix is composed again with rotation %s', (angle) => {
  const matrix = { a: 2, b: 1, c: -0.5, d: 3, tx: 7, ty: 8 };
  const transform = { position: p(0, 0), pivot: p(4, 5), scale: p(1, 1), skew: p(0, 0), rotation: 0 };
  const { scale, skew, position, pivot, rotation: r } = decomposeMatrixToTransform(transform, matrix, angle);
  // Rebuilds the matrix from its parts. Whichever rotation is prescribed, the skews have to absorb
  // the difference.
  const [a, b] = [scale.x * Math.cos(r + skew.y), scale.x * Math.sin(r + skew.y)];
  const [c, d] = [-scale.y * Math.sin(r - skew.x), scale.y * Math.cos(r - skew.x)];
  const tx = position.x - (pivot.x * a + pivot.y * c);
  const ty = position.y - (pivot.x * b + pivot.y * d);
  expect(matrixToArray({ a, b, c, d, tx, ty }, { fractionPrecision: 9 })).toEqual([2, 1, -0.5, 3, 7, 8]);
});

test('a pure rotation has no skew', () => {
  // Scale and skew start with wrong values, so the test fails unless the call overwrites them in
  // this object.
  const transform = { position: p(0, 0), pivot: p(0, 0), scale: p(0, 0), skew: p(1, 1), rotation: 0 };
  decomposeMatrixToTransform(transform, rotation(Math.PI / 6));
  expect(transform.rotation).toBeCloseTo(Math.PI / 6);
  expect([transform.skew.x, transform.skew.y, transform.scale.x]).toEqual([
    expect.closeTo(0),
    expect.closeTo(0),
    expect.closeTo(1),
  ]);
});

// The tiny value keeps three significant digits, while 12.34567 keeps three decimals.
test.each([
  [0.000123456, 3, 0.000123],
  [12.34567, 3, 12.346],
  [5, undefined, 5],
])('%d with precision %s is %d', (value, precision, expected) => {
  expect(toPrecisionNumber(value, precision)).toBe(expected);
});

test('sizes are fitted first and limited afterwards', () => {
  expect(fitSizeByMode(size(200, 100), size(50, 50))).toEqual(size(50, 25));
  expect(fitSizeByMode(size(200, 100), { ...size(50, 50), fitMode: 'cover' })).toEqual(size(100, 50));
  expect(fitSizeByMode(size(200, 100), { height: 50 })).toEqual(size(100, 50));
  // A width of 0 offers no ratio to scale by, so the size comes back unchanged.
  expect(fitSizeByMode(size(0, 100), { width: 50 })).toEqual(size(0, 100));
  const limits = { minWidth: 64, minHeight: 64, maxWidth: 160, maxHeight: 160 };
  expect(clampSizeToLimits(size(10, 10), limits)).toEqual(size(64, 64));
  // The upper limit wins: 160 / 1000 scales the width to 1.6, although that is below the minimum
  // of 64.
  expect(clampSizeToLimits(size(10, 1000), limits)).toEqual(size(1.6, 160));
  expect(clampSizeToLimits(size(50, 50), { minHeight: 200, maxHeight: 100 })).toEqual(size(100, 100));
  // The width of 400 first gives 400 by 200, then the height limit scales that by 0.25.
  expect(limitSize(size(200, 100), { width: 400, maxHeight: 50 })).toEqual(size(100, 50));
  expect(fitScale(size(200, 100), size(50, 50))).toBe(0.25);
});

test('boxes hang on their align point, rulers have few steps', () => {
  const box = { ...size(10, 20), point: p(100, 100) };
  expect(alignModeTopLeft({ ...box, alignMode: 'rightBottom' })).toEqual(p(90, 80));
  // An unknown mode leaves the point itself as the top left corner.
  expect(alignModeTopLeft({ ...box, alignMode: 'nowhere' })).toEqual(p(100, 100));
  expect(rulerStep({ ...size(1200, 800), scale: 1, pixelPerUnit: 1 })).toBe(100);
  expect(rulerStep({ ...size(1200, 800), scale: 40, pixelPerUnit: 1 })).toBe(5);
  // A scale of 0 must still yield a finite step, here the same as for scale 1.
  expect(rulerStep({ ...size(1200, 800), scale: 0, pixelPerUnit: 1 })).toBe(100);
});
