/*
 * Checks the view through a complete canvas: fitting, the central axis, the text tool, the
 * position marker and clearing the layer. Pointer input comes either from the driver or as small
 * hand-made events emitted directly on a display. Positions in those events are given in the world
 * and converted to the screen, so the current zoom doesn't matter to the expected results.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { PointerInput } from '../core/pointer-input';
import { CanvasDriver } from '../testing/driver';
import type { ViewportAlignMode } from '../vocab/layout';

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
});
afterEach(() => driver.destroy());

// Each row holds the mode, the zoom and the view's x and y. An unknown mode has to give the same
// result as "center".
test.each<[ViewportAlignMode, number, number, number]>([
  ['center', 2.3196, 50, 52.06],
  ['top-left', 2.3196, 0, 0],
  ['width', 2.0619, 100, 80],
  ['height', 2.1333, 100, 80],
  ['elsewhere' as ViewportAlignMode, 2.3196, 50, 52.06],
])('the world is fitted and placed: %s', (mode, zoom, x, y) => {
  const { viewport } = driver.canvas;
  driver.canvas.setViewportToFit(mode);
  expect(viewport.zoom).toBeCloseTo(zoom, 3);
  expect(viewport.x).toBeCloseTo(x, 1);
  expect(viewport.y).toBeCloseTo(y, 1);
});

test('the central axis keeps its place in the work area, and is reported once after each drag', () => {
  const { canvas } = driver;
  const reported: number[] = [];
  canvas.on('UPDATE_CENTRAL_AXIS', (x) => reported.push(x));
  canvas.createCentralAxis(50);
  // The second call must replace the first axis and its mask, not add to them.
  canvas.createCentralAxis(100);
  const stage = canvas.viewport.parent!;
  expect(stage.getChildrenByLabel('CENTRAL_AXIS')).toHaveLength(1);
  expect(canvas.viewport.getChildrenByLabel('AXIS_MASK', true)).toHaveLength(1);

  const { axis } = canvas.centralAxis!;
  // The axis lies on the stage, outside of the zoomed world, so its place has to be calculated
  // again after a zoom.
  canvas.setZoom(4);
  expect(axis.x).toBeCloseTo(canvas.viewport.toScreen({ x: 100, y: 0 }).x);
  const hand = { pointerId: 1, pointerType: 'touch', stopPropagation() {} };
  const event = (x: number) => ({ ...hand, global: canvas.viewport.toScreen({ x, y: 0 }) }) as never;
  axis.emit('pointerdown', event(100));
  axis.emit('globalpointermove', event(200));
  // A cancelled drag puts the axis back to 100 and reports nothing.
  axis.emit('pointercancel', event(200));
  expect(canvas.centralAxisPosition).toBe(100);
  axis.emit('pointerdown', event(100));
  axis.emit('globalpointermove', event(200));
  axis.emit('globalpointermove', event(999));
  axis.emit('pointerupoutside', event(999));
  // Two moves give one report, on release. The position 999 is limited to 388.
  expect(reported).toEqual([388]);
  canvas.destroyCentralAxis();
  expect(canvas.centralAxisPosition).toBe(0);
});

test('a tap with the text tool begins one text, at the place of the tap', () => {
  const { modeManager } = driver.canvas;
  const begun: unknown[] = [];
  // Replaced by a recorder, so the test sees what would begin without opening an editor.
  modeManager.updateSubEditMode = (name, options) => {
    begun.push([name, options?.type]);
    return { modeConfig: {} };
  };
  // The cancelled press begins nothing, and neither does the second tap after the first has begun
  // a text.
  driver.tool('TEXT').press(5, 5).cancel().tap(20, 20).tap(40, 40);
  expect(begun).toEqual([['TEXT_EDIT', 'create']]);
});

test('the marker picks a position within its limits', () => {
  const { canvas } = driver;
  const picked: unknown[] = [];
  canvas.on('GET_POSITION', (point) => picked.push(point));
  const marker = canvas.viewport.getChildByLabel('captureMarker')!;
  const event = (x: number, y: number, more: Partial<PointerInput & { buttons: number }>) =>
    ({
      pointerId: 1,
      button: 0,
      buttons: 1,
      global: canvas.viewport.toScreen({ x, y }),
      stopPropagation() {},
      ...more,
    }) as never;
  const close = canvas.setupAssistantEle({ width: 20, height: 10 });
  marker.emit('pointerdown', event(50, 60, { pointerType: 'touch' }));
  // With touch, pressing alone doesn't pick. The position is sent when the marker is closed with
  // true, and closing again sends nothing more.
  expect(picked).toEqual([]);
  marker.emit('globalpointermove', event(500, 60, { pointerType: 'touch' }));
  expect(marker.cursor).toBe('none');
  close(true);
  close(true);
  expect(picked).toHaveLength(1);
  // The marker is 20 wide, so its left edge stops at 388 - 20 = 368, although the pointer is at
  // 500.
  expect((picked[0] as { x: number }).x).toBeCloseTo(368);

  canvas.setupAssistantEle({ width: 20, height: 10, offsetX: -10 });
  // This function belongs to the earlier start and must not confirm the new one.
  close(true);
  marker.emit('globalpointermove', event(50, 60, { pointerType: 'mouse' }));
  marker.emit('pointerdown', event(50, 60, { pointerType: 'mouse' }));
  // With a mouse the press picks at once, here at 50 - 10 = 40 because of the offset.
  expect((picked[1] as { x: number }).x).toBeCloseTo(40);

  // Starts the marker again from inside the event. The closing still in progress must not hide it.
  canvas.on('GET_POSITION', () => picked.length < 4 && canvas.setupAssistantEle({}));
  canvas.setupAssistantEle({})(true);
  expect(marker.visible).toBe(true);
});

test('a cleared layer keeps its place for what comes next, and nothing stays selected', () => {
  const { canvas } = driver;
  // Selected first, so that clearing has something to drop from the selection.
  canvas.selected = canvas.addDisplayToContainerByJSON([{ type: 'RECT', width: 9, height: 9 }]);
  canvas.viewport.clearLayer();
  expect(canvas.selected).toEqual([]);
  expect(canvas.viewport.displayLayer.children.map(({ label }) => label)).toEqual(['emptyLayer']);
});
