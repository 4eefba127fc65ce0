/*
 * Drives a whole canvas through its public methods and checks the resulting records, mostly the
 * rounded corners of each display. Many tests start from the same four rectangles, two of them
 * grouped, so that single displays and groups can be compared in one go. The others load a text, a
 * path or a component for cases where sizes, strokes or boxes behave differently.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { GraphicRecord } from '../displays/k-graphic';
import type { Matrix, Size } from '../geometry/types';
import { CanvasDriver } from '../testing/driver';
import type { DisplayPatch } from '../vocab/display-json';
import type { AlignType } from '../vocab/tools';

let driver: CanvasDriver;
// Each test gets its own canvas, so selection, history and display settings don't leak from one
// test into the next.
beforeEach(() => {
  driver = new CanvasDriver();
});
afterEach(() => driver.destroy());

/** Three boxes of different sizes, the last one in two parts that are a group. */
function load(): CanvasDriver {
  const rect = (id: string, x: number, y: number, width: number, height: number) => ({
    id,
    type: 'RECT',
    x,
    y,
    width,
    height,
    zOrder: id.charCodeAt(0),
  });
  driver.load([
    rect('a', 0, 0, 10, 10),
    rect('b', 12, 40, 20, 10),
    rect('c', 70, 90, 10, 10),
    rect('d', 80, 95, 20, 5),
  ]);
  // The group spans 70 to 100 across and 90 to 100 down, so all items together fill a box of 100
  // by 100. Selecting comes last, so that tests start with all four displays selected.
  driver.canvas.createGroup(['c', 'd']);
  driver.canvas.selectAll();
  return driver;
}

/**
 * Rounded to six decimals, because scaling and turning leave tiny floating-point differences that
 * toEqual would reject.
 */
const corners = () =>
  Object.fromEntries(
    (driver.records() as GraphicRecord[]).map(({ id, x, y }) => [
      id,
      [x, y].map((value) => Number(value.toFixed(6))),
    ]),
  );

// The group counts as one item 30 wide. Distribution shows it best: the widths 10 + 20 + 30 leave
// 40 of 100 free, so two gaps of 20 put b at 30 and the group at 70. For alignCenter all items
// share the centre of a, (5, 5), which puts the group's left edge at 5 - 15 = -10.
test.each<[AlignType, Record<string, number[]>]>([
  ['alignToLeft', { a: [0, 0], b: [0, 40], c: [0, 90], d: [10, 95] }],
  ['alignToRight', { a: [90, 0], b: [80, 40], c: [70, 90], d: [80, 95] }],
  ['alignToBottom', { a: [0, 90], b: [12, 90], c: [70, 90], d: [80, 95] }],
  ['alignToVerticalCenter', { a: [45, 0], b: [40, 40], c: [35, 90], d: [45, 95] }],
  ['alignCenter', { a: [0, 0], b: [-5, 0], c: [-10, 0], d: [0, 5] }],
  ['horizontalDistribute', { a: [0, 0], b: [30, 40], c: [70, 90], d: [80, 95] }],
])('%s moves each group as one, and undo takes it back', (type, expected) => {
  const { canvas } = load();
  // Whole records are compared here, not rounded corners, so undo and redo must restore every
  // recorded attribute exactly.
  const before = driver.records();
  canvas.align(type);
  expect(corners()).toEqual(expected);
  const after = driver.records();
  canvas.undo();
  expect(driver.records()).toEqual(before);
  canvas.redo();
  expect(driver.records()).toEqual(after);
});

test('a single display is aligned in the work area', () => {
  const { canvas } = load();
  canvas.selectSpecDisplays(['b']);
  canvas.align('alignToRight');
  // With one item the target is the work area, not the item's own box, in which it could not move.
  // Its width of 20 ends at 388, the area's right edge, and y stays.
  expect(corners().b).toEqual([368, 40]);
});

test('flipped twice, and turned there and back, all is where it was', () => {
  const { canvas } = load();
  const before = corners();
  canvas.flipSelected({ flipX: true });
  // Makes sure that the first flip does something. Otherwise the equality after the second one
  // would prove nothing.
  expect(corners()).not.toEqual(before);
  canvas.flipSelected({ flipX: true });
  expect(corners()).toEqual(before);
  // Each flip ends with a commit of its own, so there are two steps to take back.
  canvas.undo();
  canvas.undo();
  expect(corners()).toEqual(before);
});

test('displays are fitted into the top rectangle, and scaled about a corner', () => {
  const { canvas } = load();
  canvas.fitObjsWithinBox({ query: ['a', 'b'], scaling: 'both' });
  // The container is b, from 12 to 32 across and 20 by 10 in size. The square a already has its
  // height, so it keeps its size and is centred: 12 + (20 - 10) / 2 = 17.
  expect(corners().a).toEqual([17, 40]);
  canvas.fitObjsWithinBox({ query: ['b', 'a'], container: 'first' });
  canvas.scaleDisplayObjects({ query: ['a'], scale: { x: 2, y: 3 }, anchor: 'right-bottom' });
  // Still 10 by 10 after both fits, a grows by the factors 2 and 3.
  expect(driver.records()[0]).toMatchObject({ width: 20, height: 30 });
});

// The container is a, with its centre at (5, 5). As one unit, c and d keep their offset of 10 and
// 5. Separately each is centred: d, 20 by 5, lands at 5 - 10 = -5 and 5 - 2.5 = 2.5.
test.each([
  { separate: false, expected: { a: [0, 0], b: [-5, 0], c: [-10, 0], d: [0, 5] } },
  { separate: true, expected: { a: [0, 0], b: [-5, 0], c: [0, 0], d: [-5, 2.5] } },
])(
  'each display is fitted by itself, a group as one unless separate: $separate',
  ({ separate, expected }) => {
    load().canvas.fitObjsWithinBox({ container: 'first', scaling: 'none', separate });
    expect(corners()).toEqual(expected);
  },
);

test('an emptied number field or a missing font gives no display an invalid place', () => {
  const { canvas } = driver;
  const style = { fontFamily: 'Missing', fontSubfamily: 'Regular' };
  driver.load([{ id: 'text', type: 'TEXT', text: 'A', style, x: 7, y: 9 }]);
  canvas.selectAll();
  // NaN has the type number, so it passes a plain typeof check, and one NaN in a matrix spreads to
  // the values computed from it.
  canvas.updateSelectedAttributes({ x: Number.NaN, width: Number.NaN, angle: Number.NaN });
  canvas.scaleDisplayObjects({ scale: { x: 2, y: 2 } });
  expect(corners()).toEqual({ text: [7, 9] });
});

test('round corners stay as they are, whether a rectangle is resized by a number or turned', () => {
  const { canvas } = load();
  canvas.selectSpecDisplays(['b']);
  canvas.updateSelectedAttributes({ radius: 4 } as DisplayPatch);
  canvas.updateSelectedAttributes({ width: 60 });
  // The width grows from 20 to 60, and the height follows from 10 to 30. The scale must stay 1,
  // since a leftover scale would stretch the corners too.
  const resized = { width: 60, height: 30, radius: 4, scale: { x: 1, y: 1 } };
  expect(driver.records()[1]).toMatchObject(resized);
  canvas.transformer.rotateSelected(90);
  expect(driver.records()[1]).toMatchObject(resized);
});

// The line's width is 0, and no factor turns 0 into 50. Such a request must not spoil the height
// either, which stays 40 and can still be set afterwards.
test.each<[string, (canvas: CanvasDriver['canvas'], size: Partial<Size>) => void]>([
  ['typed', (canvas, size) => canvas.updateSelectedAttributes(size)],
  ['of the box', (canvas, { width, height }) => canvas.transformer.updateGroupSize(width, height)],
  ['of a placed drawing', (canvas, size) => canvas.placeDisplay(size)],
])('an upright line takes another height, but no width: %s', (_, resize) => {
  const { canvas } = driver;
  driver.load([{ type: 'PATH', id: 'line', dPath: 'M0,0V40' }]);
  canvas.selectAll();
  resize(canvas, { width: 50 });
  expect(driver.records()[0]).toMatchObject({ height: expect.closeTo(40) });
  resize(canvas, { height: 50 });
  expect(driver.records()[0]).toMatchObject({ height: expect.closeTo(50) });
});

test('the transformer takes sizes and places in millimetres, and the history one record for both', () => {
  const { canvas } = load();
  const { undoStack } = canvas.operationStack;
  // Counted after loading, so that only the steps of the edits below matter.
  const steps = undoStack.length;
  canvas.selectSpecDisplays(['a', 'b']);
  canvas.transformer.updateGroupSize(64);
  canvas.transformer.updateGroupPosition(100);
  expect(canvas.getSelectedData().groupJSON).toMatchObject({ lockRatio: true });
  canvas.transformer.commit();
  // The box of a and b is 32 wide, so 64 doubles it, and the locked ratio doubles the height as
  // well. Then b lies at 100 + 2 × 12 = 124 and 2 × 40 = 80.
  expect(corners()).toMatchObject({ a: [100, 0], b: [124, 80] });
  expect(canvas.operationStack.undoStack.length).toBe(steps + 1);
});

test.each<[string, (canvas: CanvasDriver['canvas'], matrix: Matrix) => void]>([
  ['its own', (canvas, matrix) => canvas.updateDisplaysMatrix(['path'], [{ ...matrix, displayId: 'path' }])],
  [
    'that of a record',
    (canvas, matrixByViewport) =>
      canvas.updateDisplayObjectsAttributes({ matrixByViewport }, { displayObjectsQuery: ['path'] }),
  ],
])('a stroke keeps its width when the display is scaled by a matrix, %s', (_name, scale) => {
  const { canvas } = driver;
  const stroke = { visible: true, width: 72 / 25.4 };
  canvas.updateDisplayConfig({ viewType: 'print' });
  driver.load([{ type: 'PATH', id: 'path', dPath: 'M0,0H10V10H0Z', x: 0, y: 0, stroke }]);
  scale(canvas, { a: 2.5, b: 0, c: 0, d: 2.5, tx: 0, ty: 0 });
  const [path] = canvas.getViewportDisplayObjects(['path']);
  // The shape grows to 10 × 2.5 = 25 and the stroke adds 1 in all. A stroke scaled along with it
  // would give 27.5. Dividing by the zoom takes the box out of screen pixels.
  expect(path!.getStrokeBounds().width / canvas.viewport.zoom).toBeCloseTo(26);
});

/** The component's parts fill only a corner of its own box. */
const CORNER: DisplayPatch = {
  ...{ type: 'COMPONENT', id: 'corner', offsetX: 100, offsetY: 100, zOrder: 9 },
  template: [
    { type: 'RECT', id: 'long', offsetX: 0, offsetY: 0, width: 40, height: 5 },
    { type: 'RECT', id: 'short', offsetX: 0, offsetY: 5, width: 5, height: 20 },
  ],
};

test('a component turns and is mirrored about the box that is shown around it', () => {
  driver.load([CORNER]);
  const { canvas } = driver;
  canvas.selectAll();
  // Selects anew, so that the centre is taken from the displays as they now stand and not from a
  // box kept from before the edit.
  const middle = () => {
    canvas.selectAll();
    const { x, y } = canvas.transformer.worldGroupBoundsCenter;
    return [x, y].map((value) => Number(value.toFixed(6)));
  };
  const start = middle();
  canvas.updateSelectedAttributes({ angle: 60 });
  expect(middle()).toEqual(start);
  canvas.flipSelected({ flipX: true });
  expect(middle()).toEqual(start);
});

test('a display that is already aligned does not move when it is aligned again, also beside a turned component', () => {
  driver.load([CORNER]);
  const { canvas } = driver;
  canvas.selectAll();
  canvas.updateSelectedAttributes({ angle: 40 });
  load();
  canvas.align('alignToLeft');
  // The first alignment only sets the reference. In the second one each distance must come out as
  // 0.
  const aligned = corners();
  canvas.align('alignToLeft');
  expect(corners()).toEqual(aligned);
});
