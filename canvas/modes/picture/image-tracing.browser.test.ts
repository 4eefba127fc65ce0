/*
 * Drives the tracing through the public canvas in a real browser. Each test begins with one
 * selected picture at a zoom of 5, starts the tracing, and plays the host by adding paths in pixel
 * coordinates. The checks cover place and size of the outlines, the view, the selection and the
 * undo history.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { KCanvas } from '../../index';

/**
 * Spans 20 x 10 pixels, which is 10 x 5 mm on the picture below.
 */
const PATH = 'M0,0L20,0L20,10Z';
let canvas: KCanvas;

/** 40 x 20 pixels on 20 x 10 mm, far from the middle of what is seen. */
beforeEach(async () => {
  canvas = new KCanvas({
    appConfig: { width: 300, height: 300, resolution: 1 },
    viewportConfig: { worldWidth: 100, worldHeight: 100 },
  });
  await canvas.ready;
  const picture = Object.assign(document.createElement('canvas'), { width: 40, height: 20 });
  picture.getContext('2d')!.fillRect(0, 0, 40, 20);
  const record = { type: 'BITMAP', base64: picture.toDataURL(), x: 10, y: 10, scale: { x: 0.5, y: 0.5 } };
  const displays = canvas.addDisplayToContainerByJSON([record]);
  await displays[0]!.asyncRenderComputeTask();
  canvas.recordOperationLog(displays, { needRecord: false });
  canvas.selected = displays;
  canvas.setZoom(5);
});
afterEach(() => canvas.destroy());

const seen = () => [canvas.viewport.x, canvas.viewport.y, canvas.viewport.zoom];

// The last form has bare channels, which `addPath` wraps in `rgb()` before parsing.
test.each(['#ff8000', 'rgb(255, 128, 0)', '255,128,0'])(
  'what was traced lies over its picture: %s',
  async (color) => {
    const before = seen();
    await canvas.setImageTracingMode();
    // All of the preview can be seen.
    expect(canvas.viewport.zoom).toBeLessThanOrEqual(3);
    expect(canvas.getTracingDisplayImageData()).toMatchObject({ width: 40, height: 20 });
    canvas.addPathToContainer(PATH, '#000000', color);
    // `addPath` refuses this empty path, so one outline is saved, not two.
    canvas.addPathToContainer('M0,0', '#000000', color);
    expect(canvas.saveImageTracing()).toHaveLength(1);
    expect(seen()).toEqual(before);
    const [traced, ...others] = canvas.getMultiDisplayJSON('selected');
    expect(others).toEqual([]);
    expect(traced).toMatchObject({ x: 10, y: 10, layerTag: '#ff8000', layerColor: '#ff8000' });
    // 20 pixels at a scale of 0.5 are 10 mm.
    expect(canvas.getDisplaysBounds('selected').width).toBeCloseTo(10);
    canvas.undo();
    expect(canvas.getMultiDisplayJSON('all').map(({ type }) => type)).toEqual(['BITMAP']);
  },
);

test('outlines that are not grouped lie above their picture, too, each at a place of its own', async () => {
  await canvas.setImageTracingMode();
  for (const color of ['#ff8000', '#0080ff']) canvas.addPathToContainer(PATH, '#000000', color);
  const traced = canvas.confirmImageTracing();
  // Confirming leaves nothing selected, unlike saving.
  expect(canvas.selected).toEqual([]);
  expect(traced.map(({ zOrder }) => zOrder)).toEqual([2, 3]);
});

test('a path that was traced in a smaller copy of a narrow picture is as long as the picture', async () => {
  const mask = { type: 'RECT', offsetX: 0, offsetY: 0, width: 3, height: 20 };
  (canvas.selected[0] as BitmapDisplay).parseJSON({ mask });
  await canvas.setImageTracingMode();
  // The 3 x 20 part shrinks to 1.5 x 10, cut to 1 x 10. The scale from the height is 10 / 20 =
  // 0.5, so 10 pixels become 20 units, or 10 mm. The width would give 1 / 3, and thus 15 mm.
  expect(canvas.getTracingDisplayImageData(10)).toMatchObject({ width: 1, height: 10 });
  canvas.addPathToContainer('M0,0L1,0L1,10Z', '#000000', '#ff8000');
  canvas.saveImageTracing();
  expect(canvas.getDisplaysBounds('selected').height).toBeCloseTo(10);
});

test('undo does not lead back into a tracing during which something else was changed', async () => {
  const picture = canvas.selected[0]!;
  await canvas.setImageTracingMode();
  // One change during the tracing and one after it: undo takes back the second, and the first must
  // still be there to undo.
  canvas.toggleLockStateByIds([picture.id]);
  canvas.closeImageTracing();
  canvas.toggleLockStateByIds([picture.id]);
  canvas.undo();
  expect(canvas.modeManager.curSubEditModeName).toBeUndefined();
  expect(canvas.canUndo).toBe(true);
});
