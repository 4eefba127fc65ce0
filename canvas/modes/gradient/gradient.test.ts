/*
 * Tests gradient editing through the whole canvas: pointer events go to the handles, and the
 * results are read from the saved records, the undo stack and the editor. Each test starts with a
 * plain rectangle selected and a second one beside it in the design.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Point } from '../../geometry/types';
import { CanvasDriver } from '../../testing/driver';
import type { DragHandle } from '../../view/controls/drag-handle';
import type { DisplayStyle } from '../../vocab/display-style';

const LAYER = { layerTag: '#000000', layerColor: '#000000' };
/**
 * The width of 100 makes a pull of 1 mm along the first, horizontal line a change of 0.01 in the
 * ratio.
 */
const RECT = { ...LAYER, id: 'rect', type: 'RECT', x: 100, y: 100, width: 100, height: 50, zOrder: 1 };

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
  driver.load([RECT, { ...RECT, id: 'other', x: 10, zOrder: 2 }]);
  driver.canvas.selectSpecDisplays(['rect']);
});
afterEach(() => driver.destroy());

/**
 * Each call closes the editor opened before, so handles taken from an earlier call are no longer
 * usable.
 */
const open = () => driver.canvas.editGradient()!.editor;
const fill = () => (driver.records()[0] as DisplayStyle).fill!;
/**
 * Rounded, since the ratios come from pixel positions and carry small errors.
 */
const offsets = () => fill().gradient!.stops.map(({ offset }) => Number(offset.toFixed(6)));

/** What the scene graph would send; the offset counts in millimetres. */
function drag(handle: DragHandle, dx: number, dy: number, end = 'pointerup'): void {
  const { viewportScaled: zoom } = driver.canvas;
  const { x, y } = handle.position;
  const event = { pointerId: 1, pointerType: 'mouse', button: 0, stopPropagation() {} };
  const send = (type: string, global: Point) =>
    handle.emit(type as 'pointerdown', { ...event, global } as never);
  send('pointerdown', { x, y });
  // The first half is painted in a frame. The second half gets no frame before the end, so the
  // release itself has to paint it.
  send('globalpointermove', { x: x + (zoom * dx) / 2, y: y + (zoom * dy) / 2 });
  driver.frame();
  send('globalpointermove', { x: x + zoom * dx, y: y + zoom * dy });
  // Carries the starting position, so the expected values hold only if the last move counts. With
  // 'nothing' as its type, the pull stays under way.
  send(end, { x, y });
}

test('a gradient with three colours is pulled: one handle for each, and one step for each pull', () => {
  const { canvas } = driver;
  const start = driver.records();
  const editor = open();
  expect(fill().gradient).toMatchObject({ type: 'linear', angle: 0, length: 1, cx: 0.5, cy: 0.5 });
  canvas.editGradient()!.edit((line) => line.addColorScale(1, '#ff0000', 0.5));
  const { colorScales, beginPoint, endPoint } = open();
  expect(colorScales).toHaveLength(3);
  // 20 of 100 mm move the colour from 0.5 to 0.7. The 30 mm across the line don't count.
  drag(colorScales[1]!, 20, 30);
  expect(offsets()).toEqual([0, 0.7, 1]);
  // The last colour can't pass the end, so nothing changes and no step is recorded.
  drag(colorScales[2]!, 500, 0);
  expect(offsets()).toEqual([0, 0.7, 1]);
  // The end goes from (200, 125) to (150, 100) and the beginning from (100, 125) to (150, 150), so
  // the line points straight up.
  drag(endPoint, -50, -25);
  drag(beginPoint, 50, 25);
  expect(fill().gradient!.angle).toBeCloseTo(-90);
  expect(editor.destroyed).toBe(true);
  // The first gradient, the added colour and three of the four pulls.
  expect(canvas.operationStack.undoStack).toHaveLength(5);

  const end = driver.records();
  while (canvas.canUndo) canvas.undo();
  expect(driver.records()).toEqual(start);
  while (canvas.canRedo) canvas.redo();
  expect(driver.records()).toEqual(end);
});

test('switched to radial, turned and reversed, it comes back as it was', () => {
  const plugin = driver.canvas.editGradient()!;
  const before = driver.records();
  plugin.edit((editor) => editor.updateGradientType('radial'));
  expect(fill().gradient).toMatchObject({ type: 'radial', cx: 0.5, cy: 0.5, r: 0.5, ry: 0.5 });
  drag(plugin.editor.radialRyEndpoint!, 0, -15);
  // The second radius was 25 of the height of 50. Pulled 15 towards the middle, it is 10, or 0.2.
  expect(fill().gradient!.ry).toBeCloseTo(0.2);
  plugin.edit((editor) => editor.updateGradientType('linear'));
  plugin.edit((editor) => editor.reverseColorScale());
  expect(offsets()).toEqual([1, 0]);
  plugin.edit((editor) => editor.reverseColorScale());
  expect(driver.records()).toEqual(before);
  plugin.edit((editor) => editor.rotateColorScale());
  plugin.edit((editor) => editor.rotateColorScale());
  const [dx, dy] = plugin.editor.getDistanceInfo();
  // Two turns make the horizontal line point down. The sign is removed because a tiny negative
  // number is printed as '-0.000000'.
  expect([dx.toFixed(6).replace('-', ''), dy > 0]).toEqual(['0.000000', true]);
  driver.canvas.undo();
  // The editor reads the restored gradient only in the next frame.
  driver.frame();
  // One turn is left, so the line lies at 45 degrees with its length unchanged.
  expect(plugin.editor.getDistanceInfo()[0]).toBeCloseTo(dy / Math.SQRT2);
});

test.each([
  ['a second finger', 'pointercancel', () => {}, true],
  ['Escape', 'nothing', () => driver.canvas.onEsc(), false],
  ['another display', 'nothing', () => driver.canvas.selectSpecDisplays(['other']), false],
  ['another mode', 'nothing', () => driver.canvas.updateEditMode('RECT'), false],
  ['undo', 'nothing', () => driver.canvas.undo(), false],
])('%s takes back a pull that is under way', (_, end, interrupt, staysOpen) => {
  const { canvas } = driver;
  const start = driver.records();
  const editor = open();
  const before = driver.records();
  drag(editor.colorScales[0]!, 30, 0, end);
  interrupt();
  driver.frame();
  // Undo also takes back the gradient that opening the editor had painted. The other cases take
  // back only the pull.
  expect(driver.records()).toEqual(_ === 'undo' ? start : before);
  expect(editor.destroyed).toBe(!staysOpen);
  expect(canvas.viewport.displayLayer.children.some((child) => 'scaleLine' in child && child.scaleLine)).toBe(
    staysOpen,
  );
});

test('the scale line of a host follows its display when that becomes a path', () => {
  const { canvas } = driver;
  const line = canvas.initScaleLine([{ ratio: 0 }, { ratio: 1 }])!;
  const before = line.getDistanceInfo()[0];
  canvas.updateSubEditMode('VECTOR_EDITOR', { display: 'rect' });
  // Twice as wide as the rectangle, so the line has to double as well.
  canvas.updateCurEditorPath({ path: 'M100,100L300,100L300,150L100,150Z' });
  canvas.updateSubEditMode(null);
  expect(line.attachedDisplay).toBe(canvas.selected[0]);
  expect(line.getDistanceInfo()[0]).toBeCloseTo(2 * before);
});

test('a canvas destroyed in the middle of a pull breaks nothing', () => {
  drag(open().colorScales[0]!, 30, 0, 'nothing');
  driver.destroy();
  // Runs what the pull had scheduled, now that the displays are gone.
  driver.frame();
  expect(driver.canvas.selected[0]!.destroyed).toBe(true);
});
