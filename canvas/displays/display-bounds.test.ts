/*
 * Checks how displays are measured and how matrices of the stage are applied to them. Several
 * tests share a scene of two equal rectangles, both turned by 30 degrees, in a parent scaled by 2.
 * Expected sizes are therefore twice those of the records, and a result that ignored the parent
 * would fail.
 */
import { Container } from 'pixi.js';
import { expect, test } from 'vitest';
import { matrixOf, rotationAboutPoint } from '../geometry/matrix';
import type { Rect } from '../geometry/types';
import {
  calcObjsBounds,
  calculateGroupOrientedBounds,
  calculateOrientedBounds,
  calculateSelectedBox,
  calculateTransformedCorners,
  getDisplaysBounds,
  getWorldRect,
  groupRotationMatrix,
} from './display-bounds';
import { PenDisplay } from './pen-display';
import { RectDisplay } from './rect-display';
import { applyWorldMatrix, applyWorldMatrixToAll, worldMatrix } from './transforms';

const DEGREES = Math.PI / 180;
/**
 * Sines and cosines leave rounding errors, so rectangles are compared with a tolerance.
 */
const closeTo = (rect: Rect) => ({
  x: expect.closeTo(rect.x),
  y: expect.closeTo(rect.y),
  width: expect.closeTo(rect.width),
  height: expect.closeTo(rect.height),
});

/**
 * The second rectangle lies 40 further along the turned x axis. As each is 20 long, the row covers
 * 0 to 20 and 40 to 60 on that axis: 60 by 10 in the parent, 120 by 20 on the stage.
 */
function scene() {
  const one = new RectDisplay({ x: 10, width: 20, height: 10, angle: 30 });
  const two = new RectDisplay({ x: 10, width: 20, height: 10, angle: 30 });
  two.position.set(10 + 40 * Math.cos(30 * DEGREES), 40 * Math.sin(30 * DEGREES));
  const world: Container = new Container({ scale: 2, children: [one, two] });
  return { world, one, two };
}

test('a turned display has a box that is turned as well', () => {
  const { one } = scene();
  const box = calculateOrientedBounds(one);
  expect(box.rotation).toBeCloseTo(30 * DEGREES);
  expect(box.innerBounds).toMatchObject({ width: expect.closeTo(40), height: expect.closeTo(20) });
  // Comparing by index also fixes the order of the hull's corners.
  calculateTransformedCorners(one).forEach((corner, index) => {
    expect(box.hull[index]).toEqual({ x: expect.closeTo(corner.x), y: expect.closeTo(corner.y) });
  });
});

test('several displays have one tight box in the frame that is asked for', () => {
  const { one, two } = scene();
  const box = calculateGroupOrientedBounds([one, two], 30 * DEGREES);
  expect(box.innerBounds).toMatchObject({ width: expect.closeTo(120), height: expect.closeTo(20) });
  // The corner is given on the stage, not in the turned frame: x 10 of the first rectangle,
  // doubled by the parent.
  expect(box.topLeft).toEqual({ x: expect.closeTo(20), y: expect.closeTo(0) });
  const upright = calculateGroupOrientedBounds([one, two], 0).innerBounds;
  // An upright box around a turned one is width * cos + height * sin wide, here about 103.9 + 10 =
  // 113.9.
  expect(upright.width).toBeCloseTo(120 * Math.cos(30 * DEGREES) + 20 * Math.sin(30 * DEGREES));
});

test("a selection of one keeps its own rotation; helpers and destroyed displays don't count", () => {
  const { one, two } = scene();
  // If the helper counted, two displays would be selected, and the box would take the rotation 0
  // that is passed in.
  const helper = Object.assign(new RectDisplay({ width: 500, height: 500 }), { isMaskTmpObject: true });
  two.destroy();
  expect(calculateSelectedBox([one, helper, two], 0).rotation).toBeCloseTo(30 * DEGREES);
  // With nothing left to measure, the bounds stay empty and have no finite width.
  expect(Number.isFinite(calculateSelectedBox([two], 0).innerBounds.width)).toBe(false);
});

test('a container counts by what it holds, a vector display by itself', () => {
  const { world, one } = scene();
  // If it counted, this empty container would stretch the box to x 2000 on the stage.
  world.addChild(new Container({ x: 1000 }));
  const withEmpty = getWorldRect(world);
  world.removeChildAt(2);
  expect(withEmpty).toEqual(closeTo(getWorldRect([...world.children])));
  expect(getWorldRect(one).width).toBeGreaterThan(0);
  const pen = new PenDisplay({
    points: [
      { x: 0, y: 0 },
      { x: 10, y: 5 },
    ],
  });
  // The pen has no parent, so its own coordinates are those of the stage.
  expect(getWorldRect(pen)).toEqual(closeTo({ x: 0, y: 0, width: 10, height: 5 }));
});

test('bounds can be had in the coordinates of another display, and with strokes', () => {
  const rect = new RectDisplay({
    x: 5,
    y: 5,
    width: 20,
    height: 10,
    viewType: 'print',
    stroke: { width: 72 / 25.4 },
  });
  const world = new Container({ scale: 2, x: 7, children: [rect] });
  // The parent doubles and then shifts x by 7: 5 becomes 17 and 25 becomes 57. The y values are
  // only doubled.
  expect(calcObjsBounds([rect])).toEqual({ minX: 17, minY: 10, maxX: 57, maxY: 30 });
  expect(getDisplaysBounds([rect], world)).toEqual({ minX: 5, minY: 5, maxX: 25, maxY: 15 });
  // In the print view this stroke reaches half a unit beyond each edge: 5 - 0.5 and 15 + 0.5.
  const { minX, maxY } = calcObjsBounds([rect], { withStroke: true, relativeObj: world });
  expect([minX, maxY]).toEqual([expect.closeTo(4.5), expect.closeTo(15.5)]);
  const points = [
    { x: 0, y: 0 },
    { x: 10, y: 0 },
  ];
  const pen = new PenDisplay({ points, viewType: 'print', stroke: { width: 72 / 25.4 } });
  // The line itself has no height, so all of the 0.5 comes from the stroke.
  expect(calcObjsBounds([pen], { withStroke: true }).maxY).toBeCloseTo(0.5);
});

test('a matrix of the stage reaches a display through its scaled parent, and its pivot stays', () => {
  const { one } = scene();
  // With a pivot, the position is no longer the translation of the matrix, so the two must not be
  // mixed up when a matrix is applied.
  one.pivot.set(3, 4);
  const turn = rotationAboutPoint({ x: 40, y: 30 }, 90);
  // Has to be computed before the display is changed. The display's own matrix applies first, then
  // the turn.
  const expected = matrixOf(worldMatrix(one), turn);
  applyWorldMatrix(one, turn);
  expect(one.pivot).toMatchObject({ x: 3, y: 4 });
  for (const [key, value] of Object.entries(worldMatrix(one))) {
    // Only fields that both matrices have are compared.
    if (key in expected) expect(value).toBeCloseTo(expected[key as keyof typeof expected]);
  }
});

test('displays turn together about the centre of their box', () => {
  const { one, two } = scene();
  const before = getWorldRect([one, two]);
  // Half a turn about the centre makes the two trade places and leaves their common box as it was;
  // about another point, the box would move.
  applyWorldMatrixToAll([one, two], groupRotationMatrix([one, two], 180));
  expect(getWorldRect([one, two])).toEqual(closeTo(before));
});
