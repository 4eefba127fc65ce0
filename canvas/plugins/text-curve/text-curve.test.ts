/*
 * Drives a whole canvas with one text and one rectangle, and bends the text by sending pointer
 * events straight to the handle. Each test starts on a fresh driver and reads the outcome from the
 * records, the handle and the undo state. An unbent text has its curve point at 56, 0, so a drag
 * by 4, 30 is expected to give 60, 30.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { TextRecord } from '../../displays/text/text-display';
import type { Point } from '../../geometry/types';
import { CanvasDriver } from '../../testing/driver';
import { createTestFonts } from '../../testing/fonts';

const style = { fontFamily: 'Noto', fontSubfamily: 'Regular', fontSize: 72 };
const LAYER = { layerTag: '#000000', layerColor: '#000000' };
const DESIGN = [
  { ...LAYER, id: 'text', type: 'TEXT', text: 'ABCD', style, x: 100, y: 100, zOrder: 1 },
  { ...LAYER, id: 'rect', type: 'RECT', x: 10, y: 10, width: 20, height: 20, zOrder: 2 },
];

let driver: CanvasDriver;
let uninstall: () => void;

beforeEach(async () => {
  // The fonts have to be installed and loaded before the design, since the expected numbers depend
  // on the measured width of the text.
  const fonts = createTestFonts();
  uninstall = fonts.install();
  await fonts.load('ABCD');
  driver = new CanvasDriver({ textCurveConfig: {} });
  driver.load(DESIGN);
});
afterEach(() => {
  driver.destroy();
  uninstall();
});

const handle = () => driver.canvas.textCurve!.handle;
const curve = () => {
  // The text is the first record, as it lies below the rectangle. Rounding to three decimals lets
  // the tests compare with `toEqual`.
  const { curveX, curveY } = (driver.records()[0] as TextRecord).style;
  return [curveX, curveY].map((value) => Math.round(value * 1000) / 1000);
};

/** What the scene graph would send to the handle. */
function send(type: string, { x, y }: Point): void {
  const event = { pointerId: 1, pointerType: 'touch', button: 0, global: { x, y }, stopPropagation() {} };
  handle().emit(type as 'pointerdown', event as never);
}

/** Drags by an offset in the text's own units. */
function drag(dx: number, dy: number, end = 'pointerup'): void {
  // The start is read once, because the handle moves during the drag. Offsets are scaled to screen
  // pixels: at a zoom of 0.5, 4 and 30 become 2 and 15.
  const { x, y } = handle().position;
  const { viewportScaled: zoom } = driver.canvas;
  const to = { x: x + zoom * dx, y: y + zoom * dy };
  send('pointerdown', { x, y });
  send('globalpointermove', { x: (x + to.x) / 2, y: (y + to.y) / 2 });
  send('globalpointermove', to);
  send(end, to);
}

test('the handle shows for one text alone, and bends it as one step', () => {
  const { canvas } = driver;
  const start = driver.records();
  canvas.selectSpecDisplays(['rect']);
  expect(handle().visible).toBe(false);
  canvas.selectSpecDisplays(['text']);
  expect(handle().visible).toBe(true);
  // A tap on the text. The finger rolls a little.
  drag(1, 2);
  expect(canvas.canUndo).toBe(false);
  drag(4, 30);
  expect(curve()).toEqual([60, 30]);
  const end = driver.records();
  canvas.undo();
  expect(driver.records()).toEqual(start);
  canvas.redo();
  expect(driver.records()).toEqual(end);
  expect(canvas.canRedo).toBe(false);
  // The text is still selected here, so only the config can have hidden the handle.
  canvas.updateTextCurveConfig({ handleEnabled: false });
  expect(handle().visible).toBe(false);
});

// In the first row 56 + 10 gives 66, while a height of 0.7 snaps to 0. In the second, the pull to
// 256, 56 ends at 56 again, with the height that the arc has there.
test.each([
  ['almost straight is straight', [10, 0.7], [66, 0]],
  ['too far off, the handle comes back on the same arc', [200, 56], [56, 2.563]],
])('%s', (_, by, expected) => {
  driver.canvas.selectSpecDisplays(['text']);
  drag(by[0]!, by[1]!);
  expect(curve()).toEqual(expected);
});

test('a host can have the handle stay where it was pulled to', () => {
  const { canvas } = driver;
  // Both have to be off: one would move the handle back at the end of the drag, the other on a
  // later draw.
  Object.assign(canvas.textCurve!.options, { autoAdjustOnSelect: false, autoAdjustOnDragEnd: false });
  canvas.selectSpecDisplays(['text']);
  const { x } = handle().position;
  drag(200, 56);
  expect(curve()).toEqual([256, 56]);
  canvas.textCurve!.draw();
  expect(handle().position.x - x).toBeCloseTo(200 * canvas.viewportScaled, 0);
});

test('a second finger and another selection take back what a drag has begun; a double tap makes it straight', () => {
  const { canvas } = driver;
  const start = driver.records();
  const told: string[] = [];
  canvas.textCurve!.options.lifecycle = {
    onDragStart: () => told.push('start'),
    onDragEnd: () => told.push('end'),
  };
  canvas.selectSpecDisplays(['text']);
  // The handle gets no `pointerup` in these rounds. After `nothing` and `select` the drag is still
  // open, and the change of selection has to end it.
  for (const end of ['pointercancel', 'nothing', 'select']) {
    drag(4, 30, end);
    if (end === 'nothing') canvas.selected = [];
    if (end === 'select') canvas.selectSpecDisplays(['rect']);
    expect(driver.records()).toEqual(start);
    canvas.selectSpecDisplays(['text']);
  }
  // A drag that is taken back still reports its end, so a host can rely on the pairs.
  expect(told.join()).toBe('start,end,start,end,start,end');
  drag(4, 30);
  handle().emit('DOUBLE_CLICK' as never);
  expect(curve()).toEqual([56, 0]);
  // Straightening is a step of its own, so one undo brings back the bend and not the unbent text.
  canvas.undo();
  expect(curve()).toEqual([60, 30]);
});

test('a canvas destroyed in the middle of a drag breaks nothing', () => {
  driver.canvas.selectSpecDisplays(['text']);
  drag(4, 30, 'nothing');
  driver.destroy();
  // Runs a frame after the end, in case the open drag has left work waiting for one.
  driver.frame();
  expect(driver.canvas.selected[0]!.destroyed).toBe(true);
});
