/*
 * Runs area selection, distance measuring, path hits, group toggling, stacking and taps against
 * one small scene. A fresh driver loads the same three shapes before each test and is destroyed
 * afterwards, so groups, orders and pointer settings changed by one test don't reach the next. The
 * expected numbers follow from the positions of these shapes, so moving one of them means working
 * the cases out again.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CanvasDriver } from '../testing/driver';
import { distanceToDisplay, FAR } from './distances';
import { findNearestPathHit } from './nearest-path';

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
  // The filled square spans 10 to 50 on both axes. The ring has its centre at (120, 30) and radius
  // 20. The turned square keeps its corner at (200, 50) and reaches left to about x 172.
  driver.load([
    { id: 'filled', type: 'RECT', x: 10, y: 10, width: 40, height: 40, isFill: true },
    { id: 'ring', type: 'CIRCLE', x: 100, y: 10, width: 40, height: 40, isFill: false },
    { id: 'turned', type: 'RECT', x: 200, y: 50, width: 40, height: 40, angle: 45, isFill: false },
  ] as never);
});
afterEach(() => driver.destroy());

const displayOf = (id: string) => driver.canvas.getViewportDisplayObjects().find((one) => one.id === id)!;

// An area lying wholly inside a shape crosses no outline and catches nothing, even if the shape is
// filled. Beside the ring, the area's nearest corner (104, 14) is about 22.6 from the centre,
// which is more than the radius of 20.
test.each([
  ['across an outline', [0, 0, 15, 15], ['filled']],
  ['inside of a filled shape', [20, 20, 40, 40], []],
  ['inside of a ring', [110, 20, 130, 40], []],
  ['beside a ring, in its box', [99, 9, 104, 14], []],
  ['around the ring, drawn upwards', [150, 60, 90, 5], ['ring']],
  ['in the box of a turned shape, beside the shape', [172, 48, 182, 60], []],
  ['over the corner of the turned shape', [195, 45, 210, 60], ['turned']],
  ['all', [0, 0, 300, 200], ['filled', 'ring', 'turned']],
])('an area catches by outlines: %s', (_, [x1, y1, x2, y2], expected) => {
  driver.canvas.selectAreaElements({ x: x1!, y: y1! }, { x: x2!, y: y2! });
  expect(driver.canvas.selected.map(({ id }) => id).sort()).toEqual(expected);
});

// With a reach of 4, the ring's outline at x 140 gives 3 for x 143 and FAR for x 146. The ring's
// centre is 20 away from the line, so it is FAR too, whereas the inside of the filled square
// counts as 0.
test.each([
  ['filled', 30, 30, 0],
  ['filled', 50.5, 30, 0],
  ['filled', 53, 30, FAR],
  ['ring', 140.5, 30, 0],
  ['ring', 143, 30, 3],
  ['ring', 120, 30, FAR],
  ['ring', 146, 30, FAR],
])('from %s to %d, %d it is %d', (id, x, y, expected) => {
  expect(distanceToDisplay({ x, y }, displayOf(id), driver.canvas.viewport, 4)).toBeCloseTo(expected, 1);
});

test('a node attracts the pointer, and the middle of a segment is reported', () => {
  const { viewport } = driver.canvas;
  const displays = [displayOf('filled')];
  // One screen pixel in world units, which keeps the offsets below independent of the zoom.
  const pixel = 1 / viewport.zoom;
  const pointInLine = { x: 0, y: 0 };
  // The pointer is 3 pixels to the right of the corner (50, 10). The passed pointInLine object is
  // overwritten with the corner itself.
  const atNode = findNearestPathHit(displays, { x: 50 + 3 * pixel, y: 10 }, 5, viewport, { pointInLine });
  expect(atNode).toHaveLength(2);
  expect(pointInLine).toEqual({ x: 50, y: 10 });
  // The top side runs from x 10 to x 50, so its middle is at x 30.
  const [hit] = findNearestPathHit(displays, { x: 30, y: 10 + pixel }, 5, viewport, { detailed: true })!;
  expect(hit).toMatchObject({ displayId: 'filled', hitCenterPoint: true, hitCenterPointP: { x: 30, y: 10 } });
  expect(findNearestPathHit(displays, { x: 30, y: 30 }, 5, viewport, { detailed: true })).toBeUndefined();
});

test('a member of a selected group takes the whole group out of the selection, and back', () => {
  const { canvas } = driver;
  canvas.createGroup(['filled', 'ring']);
  canvas.selectAll();
  // invertSelect updates the group tags itself but only returns the displays, so executeSelect has
  // to follow before the next toggle.
  const left = canvas.invertSelect(displayOf('ring'));
  expect(left.map(({ id }) => id)).toEqual(['turned']);
  expect(canvas.selectedGroupTags).toEqual([]);
  canvas.executeSelect(left);
  // Adding one member brings in the other: one display left plus two from the group makes three.
  expect(canvas.invertSelect(displayOf('filled'))).toHaveLength(3);
  expect(canvas.selectedGroupTags).toHaveLength(1);
});

test('displays are stacked above an order, as a group when they are several', () => {
  const { canvas } = driver;
  const tag = canvas.createGroupByZOrder([displayOf('filled'), displayOf('ring')], 5);
  expect(tag).toMatch(/^g-/);
  // Two members above base 5 share the step up to 6 as 5.1 and 5.2. A single display gets no tag
  // and takes 6 itself.
  expect(canvas.getElementsByGroupTag(tag).map(({ zOrder }) => zOrder)).toEqual([5.1, 5.2]);
  expect(canvas.createGroupByZOrder([displayOf('turned')], 5)).toBe('');
  expect(displayOf('turned').zOrder).toBe(6);
});

const pick = ([x, y]: readonly [number, number]) => {
  // Starts from an empty selection, so that the result shows this tap alone.
  driver.canvas.clearSelected();
  driver.press(x, y).release();
  return driver.canvas.selected.map(({ id }) => id).sort();
};

test('an accurate tap needs the line itself, unless the shape is filled', () => {
  // The first point is the ring's centre, 20 away from its line; the second is only 0.3 outside
  // the line.
  const at = { inRing: [120, 30], ringLine: [140.3, 30], inFilled: [30, 30] } as const;
  expect(pick(at.inRing)).toEqual(['ring']);
  driver.canvas.updatePointerConfig({ accuratePointSelectEnabled: true });
  expect(pick(at.inRing)).toEqual([]);
  expect(pick(at.ringLine)).toEqual(['ring']);
  expect(pick(at.inFilled)).toEqual(['filled']);
});

test('a tap takes a whole group, or one member where groups are not selected', () => {
  const { canvas } = driver;
  canvas.createGroup(['filled', 'ring']);
  expect(pick([30, 30])).toEqual(['filled', 'ring']);
  // The group itself stays; only the tap stops extending to its members.
  canvas.updatePointerConfig({ groupSelect: { enabled: false } });
  expect(pick([30, 30])).toEqual(['filled']);
  expect(canvas.selectedGroupTags).toEqual([]);
});
