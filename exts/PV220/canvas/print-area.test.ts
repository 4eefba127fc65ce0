/*
 * Opens simulated projects in several modes and checks what showPrintArea draws and what it writes
 * back to the settings. openProject joins a canvas, a fake ext and a plain form object; storing a
 * setting calls showPrintArea again at once, so form and plugin answer each other as they do in
 * the host. openRoll adds touch gestures and a record of the plugin's events. The roll tests look
 * at the form as well as the plugin, since the two have to agree.
 */
import { expect, test } from 'vitest';
import { CanvasDriver } from '@/canvas/testing/driver';
import { createFakeExt } from '@/ext-framework/core/fake-ext';
import { pv220Definition } from '../definition';
import type { UvPrinter } from '../uv-printer';
import type { AttachmentCanvasPlugin } from './attachment-plugin';
import { computeKeepOutLayout, keepOutStrips } from './keep-out';
import { showPrintArea, uvCanvasPlugins } from './print-area';
import type { RollMaterialCanvasPlugin } from './roll-material-plugin';
import type { RotaryAttachmentCanvasPlugin } from './rotary-plugin';

function openProject(mode: string, form: Record<string, unknown> = {}) {
  const { canvas } = new CanvasDriver();
  const ext = createFakeExt() as UvPrinter;
  Object.assign(ext.config, pv220Definition);
  ext.dataSource = {
    currentDeviceData: { mode },
    currentModeData: form,
    canvasManager: { canvas },
    setDeviceFormValues(key: string, value: unknown) {
      form[key] = value;
      // As the host does when the project has changed.
      showPrintArea(ext);
    },
  } as never;
  showPrintArea(ext);
  return { ext, canvas, form };
}

test.each([
  [{}, []],
  [
    { left: -10, top: 5 },
    [
      [0, -5, 300, 5],
      [0, 0, 10, 200],
    ],
  ],
])('margins %o keep these strips free', (margin, strips) => {
  // A strip is left, top, width and height. A positive margin lies outside the area and a negative
  // one inside: top 5 gives a strip from y = -5 to 0, left -10 one from x = 0 to 10.
  expect(keepOutStrips(computeKeepOutLayout(300, 200, margin))).toEqual(strips);
});

function openRoll(lines?: number[]) {
  const project = openProject('ROLL_MATERIAL', lines && { knifeCutPosition: lines });
  const plugin = project.canvas.getPluginByName('ROLL_MATERIAL') as unknown as RollMaterialCanvasPlugin;
  // The default line is announced in a microtask, so listeners attached here, after the first
  // drawing, still hear it.
  const heard: unknown[] = [];
  for (const name of ['line-add', 'limit-move', 'add-single-cut-result'] as const) {
    plugin.on(name, (...args: unknown[]) => heard.push([name, ...args]));
  }
  const container = (plugin as unknown as { container: import('pixi.js').Container }).container;
  const view = project.canvas.viewport;
  const touch = (name: string, y: number) => {
    // Gestures reach the plugin in screen pixels. The way from mm to pixels and back can leave
    // rounding errors, hence closeTo for dragged lines.
    const global = view.toScreen({ x: 50, y });
    const event = { pointerId: 1, pointerType: 'touch', global, client: global, stopPropagation() {} };
    container.emit(name as 'pointerdown', event as never);
  };
  const drag = (from: number, to: number) => {
    touch('pointerdown', from);
    touch('globalpointermove', to);
    touch('pointerup', to);
  };
  const add = () =>
    uvCanvasPlugins.ROLL_MATERIAL!.update({ ext: project.ext, data: { addSingleCut: true } } as never);
  return { ...project, plugin, heard, drag, touch, add };
}

test.each([
  [100, 420, 4, 400],
  [38.1, 342.9, 9, 342.9],
])('cut lines every %d mm on %d mm of a roll are %d, up to %d mm', (interval, frameHeight, count, last) => {
  const { ext, form } = openProject('ROLL_MATERIAL', { frameHeight });
  uvCanvasPlugins.ROLL_MATERIAL!.update({ ext, data: { batchCutInterval: interval } } as never);
  // Showing the area again must leave the stored batch alone. In the second row 9 × 38.1 is
  // exactly the 342.9 mm of the roll, so a line at the very end still counts.
  showPrintArea(ext);
  const lines = form.knifeCutPosition as number[];
  expect([lines.length, lines.at(-1)]).toEqual([count, last]);
});

test('a roll is cut at its end, and where the user adds a line', async () => {
  const { form, heard, add, plugin } = openRoll();
  await Promise.resolve();
  expect(heard).toEqual([['line-add', [{ index: 0, position: 416 }], true]]);
  add();
  expect(form.knifeCutPosition).toEqual([20, 416]);
  add();
  add();
  expect(form.knifeCutPosition).toEqual([20, 40, 60, 416]);
  expect(plugin.lineAt({ x: 0, y: 416 * plugin.scale })).toBeUndefined();
  plugin.removeLine({ index: 1 });
  expect(form.knifeCutPosition).toEqual([20, 60, 416]);
  // The fixed line had index 3 of four lines. Its mark has to follow it to 2, or the user could
  // drag the end line.
  expect([...plugin.disabledLineIndices]).toEqual([2]);
});

test('a dragged line stays away from the others, and undo brings it back', () => {
  const { canvas, form, drag, heard, touch, plugin } = openRoll([100, 200, 416]);
  // A finger that only wants the button for deleting the line rolls a little.
  touch('pointerdown', 100);
  touch('globalpointermove', 100 + 7 / canvas.viewportScaled);
  expect(plugin.linePositions).toEqual([100, 200, 416]);
  touch('pointercancel', 100);
  drag(100, 150);
  expect(form.knifeCutPosition).toEqual([expect.closeTo(150), 200, 416]);
  drag(150, 195);
  // 195 is only 5 mm from the line at 200, so the drop is refused: the event names that neighbour,
  // and the line returns to 150.
  expect(heard).toEqual([['limit-move', { index: 0, position: 200 }]]);
  drag(416, 300);
  expect(plugin.linePositions).toEqual([expect.closeTo(150), 200, 416]);
  touch('pointerdown', 200);
  touch('globalpointermove', 300);
  touch('pointercancel', 300);
  expect(form.knifeCutPosition).toEqual([expect.closeTo(150), 200, 416]);
  // The refused and the cancelled drags have left no step in the history, so a single undo leads
  // back to the start.
  canvas.undo();
  expect(plugin.linePositions).toEqual([100, 200, 416]);
  canvas.redo();
  expect(form.knifeCutPosition).toEqual([expect.closeTo(150), 200, 416]);
});

test('the last cutting line moves to the new end when a print gets shorter or longer', () => {
  const { ext, form } = openRoll([100, 290, 416]);
  for (const [frameHeight, lines] of [
    [300, [100, 296]],
    [420, [100, 416]],
  ] as const) {
    form.frameHeight = frameHeight;
    showPrintArea(ext);
    // At 300 mm the last line moves to 296, and the one at 290 is dropped. It doesn't return at
    // 420 mm, as each pass starts from the lines that the one before has stored.
    expect(form.knifeCutPosition).toEqual(lines);
  }
});

test('an undo after a change of the length puts no cutting line through the design', () => {
  const { ext, canvas, form, add } = openRoll([100, 416]);
  add();
  form.frameHeight = 600;
  showPrintArea(ext);
  // The step holds [100, 416] from a roll of 420 mm. As 416 was the end line of that length, it
  // becomes 596 on 600 mm instead of staying in the middle of the print.
  canvas.undo();
  expect(form.knifeCutPosition).toEqual([100, 596]);
  canvas.redo();
  expect(form.knifeCutPosition).toEqual([20, 100, 596]);
});

test('a small plate leaves the rest of the work area free', () => {
  const { canvas } = openProject('UV_PRINT', { frameWidth: 330, frameHeight: 122 });
  const { sceneParams } = canvas.getPluginByName('UV_PRINT') as unknown as AttachmentCanvasPlugin;
  expect(sceneParams!.processRect).toEqual([0, 0, 330, 122]);
});

test('labels stand at each quarter of the object in the rotary attachment', () => {
  const { canvas } = openProject('ROTATE_ATTACHMENT');
  const plugin = canvas.getPluginByName('ROTATE_ATTACHMENT') as unknown as RotaryAttachmentCanvasPlugin;
  // A quarter of the 314 mm is 78.5, and the degrees rise from right to left: -90° stands at 314 -
  // 78.5 = 235.5.
  expect(plugin.getLabelSpecs().map(({ text, worldX }) => [text, worldX])).toEqual([
    ['-180°', 314],
    ['-90°', 235.5],
    ['0°', 157],
    ['90°', 78.5],
    ['180°', 0],
  ]);
});

test('beside a rotary object the symbols never overlap the labels, at any zoom', () => {
  const { ext, canvas } = openProject('ROTATE_ATTACHMENT', { modelingType: 'cylinder-handle' });
  ext.updateDeviceInfo({ rotaryOrient: 'left' });
  showPrintArea(ext);
  const plugin = canvas.getPluginByName('ROTATE_ATTACHMENT') as unknown as RotaryAttachmentCanvasPlugin;
  for (const zoom of [1, 4]) {
    canvas.setZoom(zoom);
    const { x, width } = plugin.rect!.getLocalBounds();
    // The object ends at 314, so this is how many pixels the drawing reaches beyond it. Without
    // symbols it would be about 0 and the comparison with the labels would prove nothing; hence
    // the lower bound of 20.
    const symbolEnd = (x + width - 314) * zoom;
    expect(symbolEnd).toBeGreaterThan(20);
    expect((plugin.getLabelSpecs()[0]!.worldX - 314) * zoom).toBeGreaterThan(symbolEnd);
  }
  plugin.destroy();
  expect(plugin.getLabelSpecs()).toEqual([]);
});
