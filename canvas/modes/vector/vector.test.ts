/*
 * Drives a whole canvas with simulated pointers and checks what editing the nodes of a path does
 * to its contours, to the display records and to the undo history. Each test starts with a fresh
 * driver that holds the same four designs. Gestures go in through the driver in world coordinates,
 * and results come back as short strings from the editor's state or as records from the driver.
 * The cases in the table share one test, which also walks the whole history back and forth. The
 * clock is faked, so delayed steps happen only when a test moves it on.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { loadPathGeometryKit } from '../../kit/path-kit';
import { CanvasDriver } from '../../testing/driver';
import type { DisplayPatch } from '../../vocab/display-json';
import type { VectorEditMode } from './vector-edit-mode';

const LAYER = { layerTag: '#000000', layerColor: '#000000' };

/** Corners at whole places of the world, 10 or more pixels apart. */
const DESIGN: DisplayPatch[] = [
  { ...LAYER, id: 'square', type: 'PATH', x: 20, y: 20, dPath: 'M0,0L40,0L40,40L0,40Z', zOrder: 1 },
  { ...LAYER, id: 'rect', type: 'RECT', x: 100, y: 20, width: 60, height: 40, isFill: true, zOrder: 2 },
  { ...LAYER, id: 'line', type: 'PATH', x: 20, y: 100, dPath: 'M0,0L30,0L60,0L90,0', zOrder: 3 },
  { ...LAYER, id: 'wave', type: 'PATH', x: 20, y: 127.5, dPath: 'M0,0C10,-30 20,-30 30,0L60,0', zOrder: 4 },
];

let driver: CanvasDriver;
beforeAll(() => loadPathGeometryKit());
// The clock is faked before the driver is built, so that timers of the canvas are fake from the
// start.
beforeEach(() => {
  vi.useFakeTimers();
  driver = new CanvasDriver({ vectorEditorConfig: { enable: true } });
  driver.canvas.updateDisplayConfig(LAYER);
  // Holds the key with which points don't snap to guide lines.
  driver.load(DESIGN).with({ ctrlKey: true });
});
afterEach(() => {
  driver.destroy();
  vi.useRealTimers();
});

const mode = () => driver.canvas.modeManager.curSubEditMode as VectorEditMode | null;
const edit = (display: string) => driver.canvas.updateSubEditMode('VECTOR_EDITOR', { display });
/**
 * Writes each contour as its anchors in order, rounded to whole places, with ' .' at the end if it
 * is closed: '20,20 60,20 60,60 20,60 .' for the square. Handles don't show up here. Outside the
 * node editor this throws, as mode() is null.
 */
const contours = () =>
  mode()!.editor.state.lists.map(({ anchors, isClosed }) => {
    const places = anchors.map(({ position: { x, y } }) => `${Math.round(x)},${Math.round(y)}`);
    return places.join(' ') + (isClosed ? ' .' : '');
  });
const tap = (x: number, y: number) => driver.tap(x, y);
const drag = (x: number, y: number, toX: number, toY: number) => driver.press(x, y).move(toX, toY).release();
/**
 * The event is sent while the second press is still held. It takes screen coordinates, unlike tap
 * and press.
 */
const doubleClick = (x: number, y: number) => {
  tap(x, y).press(x, y);
  const global = driver.canvas.viewport.toScreen({ x, y });
  driver.canvas.viewport.emit('DOUBLE_CLICK', { global }, { srcEvent: { pointerType: 'mouse' } });
  driver.release();
};

interface Case {
  name: string;
  display: string;
  act(): unknown;
  contours: string[];
}

/**
 * The actions are functions because this table is built before beforeEach has made a driver.
 */
const CASES: Case[] = [
  {
    name: 'an anchor is moved',
    display: 'square',
    act: () => drag(60, 60, 75, 80),
    contours: ['20,20 60,20 75,80 20,60 .'],
  },
  {
    name: 'two are moved together',
    display: 'rect',
    act() {
      tap(100, 20);
      driver.with({ shiftKey: true });
      tap(160, 20);
      driver.with({ shiftKey: false });
      // Both corners are selected, so dragging one takes the other along, from y 20 to 10.
      drag(160, 20, 160, 10);
    },
    contours: ['100,10 160,10 160,60 100,60 .'],
  },
  {
    name: 'one is added to a segment and pulled at once',
    display: 'square',
    act: () => drag(40, 20, 40, 5),
    contours: ['20,20 40,5 60,20 60,60 20,60 .'],
  },
  {
    name: 'one is removed',
    display: 'square',
    act() {
      tap(60, 20);
      driver.canvas.removeSelected();
    },
    contours: ['20,20 60,60 20,60 .'],
  },
  {
    name: 'the end of a line is dropped on its start',
    display: 'wave',
    // A display's y is the top of its bounds. The curve rises 0.75 * 30 = 22.5 above its start, so
    // the path starts at 127.5 + 22.5 = 150 and ends at 80,150. The joined anchor stays where it
    // was dropped, at 21,149.
    act: () => drag(80, 150, 21, 149),
    contours: ['50,150 21,149 .'],
  },
  {
    name: 'a segment is cut out of the middle, and the ends are joined again',
    display: 'line',
    act() {
      driver.canvas.toggleVectorEditorTool({ name: 'Cutting', args: { available: true } });
      // The anchors are at x 20, 50, 80 and 110, so this hits the middle segment.
      tap(65, 100);
      driver.canvas.toggleVectorEditorTool({ name: 'Cutting', args: { available: false } });
      expect(contours()).toEqual(['20,100 50,100', '80,100 110,100']);
      drag(50, 100, 80, 101);
    },
    contours: ['20,100 80,101 110,100'],
  },
  {
    name: 'a closed contour is cut open',
    display: 'square',
    act() {
      driver.canvas.toggleVectorEditorTool({ name: 'Cutting', args: { available: true } });
      // Cuts the right side, from 60,20 to 60,60. All four anchors stay, and the open contour now
      // runs from one end of the gap round to the other.
      tap(60, 40);
    },
    contours: ['60,60 20,60 20,20 60,20'],
  },
  {
    name: 'a corner is made smooth by a double click',
    display: 'square',
    // Only the handles change, so the places are the same as before. That anything happened is
    // shown by the records, which must differ from those at the start.
    act: () => doubleClick(60, 20),
    contours: ['20,20 60,20 60,60 20,60 .'],
  },
  {
    name: 'anchors are aligned, nudged and placed by number',
    display: 'square',
    act() {
      const { canvas } = driver;
      // Draws a selection box around the corner at 60,20, which the next two calls bring to 65,12.
      driver.press(55, 10).move(70, 30).release();
      canvas.translateSelected({ deltaX: 5 });
      canvas.updateSelectedAttributes({ y: 12 });
      canvas.selectAll();
      // With every x at 20, the corners from 60,60 and 20,60 fall on the same place and become one
      // anchor, which leaves three.
      canvas.align('alignToLeft');
    },
    contours: ['20,20 20,12 20,60 .'],
  },
  {
    name: 'the path is simplified',
    display: 'line',
    // The second contour has no length and is dropped.
    act: () =>
      driver.canvas.updateCurEditorPath({ path: 'M20,100L110,100M50,90L50,90' }, { needRecord: true }),
    contours: ['20,100 110,100'],
  },
];

test.each(CASES)('$name, and undo and redo lead back and forth', ({ display, act, contours: expected }) => {
  const { canvas } = driver;
  const start = driver.records();
  edit(display);
  const before = contours();
  act();
  vi.runAllTimers();
  expect(contours()).toEqual(expected);
  canvas.undo();
  canvas.redo();
  expect(contours()).toEqual(expected);
  canvas.onEsc();
  // One Escape doesn't have to end the mode, so a second follows only if it is still open.
  if (mode()) canvas.onEsc();
  const end = driver.records();
  expect(mode()).toBeNull();
  expect(end.map(({ id }) => id)).toEqual(start.map(({ id }) => id));
  expect(end).not.toEqual(start);

  const seen: string[][] = [];
  // Undo also goes back over the end of the editing, which opens the editor again. Steps without
  // an open editor are skipped, so the first entry is the finished edit and the last one the
  // untouched path.
  while (canvas.canUndo) {
    canvas.undo();
    if (mode()) seen.push(contours());
  }
  expect(seen[0]).toEqual(expected);
  expect(seen.at(-1)).toEqual(before);
  expect(driver.records()).toEqual(start);
  while (canvas.canRedo) canvas.redo();
  expect(driver.records()).toEqual(end);
  expect(mode()).toBeNull();
});

test('a path keeps its short lines and its loops when another of its nodes is moved', () => {
  const details = 'M10,10L11,10M20,20C10,30 30,30 20,20Z';
  driver.load([{ ...DESIGN[0], id: 'whole', x: 0, y: 0, dPath: `M0,0L40,0L40,40Z${details}` }]);
  edit('whole');
  drag(40, 40, 60, 60);
  driver.canvas.onEsc();
  const [whole] = driver.records().filter(({ id }) => id === 'whole');
  // The edited contour is written anew, with its closing line spelled out as L0,0. The other
  // contours must come back exactly as they were.
  expect(whole).toMatchObject({ dPath: `M0,0L40,0L60,60L0,0Z${details}` });
});

test.each([
  ['', 'M20,10L21.1,11.3'],
  [' that is written as a curve', 'M20,10C20,10 21.1,11.3 21.1,11.3Z'],
])('a short line%s is gone when one of its ends is put on the other', (_, line) => {
  // The closing line is spelled out, as the editor writes it, so that the result can be compared
  // as text.
  const square = 'M0,0L40,0L40,40L0,0Z';
  driver.load([{ ...DESIGN[0], id: 'whole', x: 0, y: 0, dPath: `${square}${line}` }]);
  edit('whole');
  drag(21.1, 11.3, 20, 10);
  driver.canvas.onEsc();
  expect(driver.records().find(({ id }) => id === 'whole')).toMatchObject({ dPath: square });
});

test('looking at the nodes changes nothing: a rectangle stays one', () => {
  const start = driver.records();
  edit('rect');
  driver.tap(300, 250);
  driver.canvas.onEsc();
  expect(driver.records()).toEqual(start);
  expect(driver.canvas.selected.map(({ id }) => id)).toEqual(['rect']);
});

test('the pen draws, bends, closes, and hands over to the nodes', () => {
  const { canvas } = driver;
  const start = driver.records();
  driver.tool('PEN');
  expect(canvas.isVecAddMode()).toBe(true);
  tap(200, 100);
  // Sets an anchor at 240,100 and pulls out its handle to 250,110. The opposite handle mirrors it,
  // at 230,90.
  drag(240, 100, 250, 110);
  tap(240, 140);
  // Twice at the same place, which adds no second anchor.
  tap(240, 140);
  expect(contours()).toEqual(['200,100 240,100 240,140']);
  const handles = mode()!.editor.state.lists[0]!.anchors[1]!.controlPoints!;
  expect(handles.map((handle) => [Math.round(handle!.x), Math.round(handle!.y)])).toEqual([
    [230, 90],
    [250, 110],
  ]);
  // A tap on the first anchor closes the contour and ends the pen.
  tap(200, 100);
  expect(canvas.isVecAddMode()).toBe(false);
  expect(canvas.modeManager.curMode).toBe('SELECT');
  canvas.undo();
  expect(canvas.isVecAddMode()).toBe(true);
  expect(contours()).toEqual(['200,100 240,100 240,140']);
  canvas.redo();
  canvas.onEsc();
  const end = driver.records();
  expect(end).toHaveLength(5);
  expect(end.at(-1)).toMatchObject({ ...LAYER, type: 'PATH', isClosePath: true, zOrder: 5 });
  expect(canvas.selected).toHaveLength(1);

  while (canvas.canUndo) canvas.undo();
  expect(driver.records()).toEqual(start);
  expect(canvas.modeManager.curMode).toBe('SELECT');
  while (canvas.canRedo) canvas.redo();
  expect(driver.records()).toEqual(end);
});

test('a change to the select tool while the pen draws shows the nodes, and undo brings the pen back', () => {
  const { canvas } = driver;
  driver.tool('PEN').tap(200, 100).tap(240, 100);
  driver.tool('SELECT');
  expect([mode()?.name, canvas.isVecAddMode()]).toEqual(['VECTOR_EDITOR', false]);
  // Takes back the change of tool, not the last point, so the next tap continues the same contour.
  canvas.undo();
  expect([canvas.modeManager.curMode, canvas.isVecAddMode()]).toEqual(['PEN', true]);
  tap(240, 140);
  expect(contours()).toEqual(['200,100 240,100 240,140']);
});

test('a pen that has drawn nothing leaves nothing', () => {
  const start = driver.records();
  driver.tool('PEN');
  driver.canvas.onEsc();
  expect(mode()).toBeNull();
  expect(driver.records()).toEqual(start);
});

test('points are drawn to the other anchors of their path, with the pen, too', () => {
  const { zoom } = driver.canvas.viewport;
  // Four pixels on the screen, in units of the world.
  const near = 4 / zoom;
  driver.with({ ctrlKey: false });
  edit('wave');
  // Here x is drawn to the anchor at 50, while 173 is too far from 150 to be changed.
  drag(80, 150, 50 + near, 173);
  expect(contours()).toEqual(['20,150 50,150 50,173']);
  driver.canvas.onEsc();
  driver.tool('PEN').tap(210, 131).tap(243, 187).tap(290, 205);
  driver.canvas.undo();
  tap(281, 187 + near);
  // Here x is drawn to 210, but y stays at about 207: the point at 290,205 was undone and must not
  // attract any more.
  tap(210 + near, 205 + near);
  expect(contours()).toEqual(['210,131 243,187 281,187 210,207']);
});

test('a selected open end is handed to the pen after a moment, unless a press comes first', () => {
  const { canvas } = driver;
  edit('line');
  tap(110, 100);
  vi.advanceTimersByTime(50);
  // This press comes before the wait is over and must cancel the handover of the end at 110,100.
  tap(50, 100);
  vi.runAllTimers();
  expect(canvas.isVecAddMode()).toBe(false);
  tap(20, 100);
  vi.runAllTimers();
  expect(canvas.isVecAddMode()).toBe(true);
  // The pen continues from the start of the line, so the new anchor goes in front of the others.
  tap(10, 80);
  expect(contours()).toEqual(['10,80 20,100 50,100 80,100 110,100']);
});

test('a finger that trembles moves nothing; a second one takes the press back', () => {
  const { canvas } = driver;
  edit('square');
  const before = contours();
  const { zoom } = canvas.viewport;
  driver.with({ pointerType: 'touch', pointerId: 1 });
  drag(60, 60, 60 + 14 / zoom, 60);
  expect(contours()).toEqual(before);
  driver.press(40, 20).move(40, 60).frame();
  expect(contours()).not.toEqual(before);
  driver.with({ pointerId: 2 }).press(200, 200).move(210, 210).frame();
  expect(contours()).toEqual(before);
  driver.release().with({ pointerId: 1 }).release();
  expect(canvas.canUndo).toBe(true);
  // A single undo leaves the editor, so neither the trembling nor the withdrawn press has left a
  // step in the history.
  canvas.undo();
  expect(mode()).toBeNull();
});

test.each([
  ['Escape', () => driver.canvas.onEsc()],
  ['another tool', () => driver.tool('RECT')],
  ['another mode', () => driver.canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: 'line' })],
  ['undo', () => driver.canvas.undo()],
])('a drag that is cut short by %s has not happened', (_name, interrupt) => {
  const start = driver.records();
  edit('square');
  driver.press(60, 60).move(90, 90).frame();
  interrupt();
  // The pointer is let go only after the interruption, and this late release must not complete the
  // drag.
  driver.release();
  vi.runAllTimers();
  for (let presses = 0; mode() && presses < 3; presses++) driver.canvas.onEsc();
  expect(driver.records()).toEqual(start);
});

test('a canvas that ends in the middle of a drag leaves no clock running', () => {
  edit('line');
  tap(110, 100);
  driver.press(50, 100).move(90, 90).frame();
  driver.canvas.destroy();
  expect(vi.getTimerCount()).toBe(0);
  // Gives afterEach a driver whose canvas has not been destroyed yet.
  driver = new CanvasDriver();
});

test('the double click that opens a path does not end its editing', () => {
  const { canvas } = driver;
  doubleClick(120, 20);
  expect(mode()?.getCurModeEditDisplayId()).toBe('rect');
  expect(canvas.viewport.displayLayer.alpha).toBe(0.3);
  doubleClick(300, 250);
  expect(mode()).toBeNull();
  expect(canvas.viewport.displayLayer.alpha).toBe(1);
});

test('hosts read the selected anchors as displays, of one contour at a time', () => {
  const { canvas } = driver;
  canvas.updateSubEditMode('VECTOR_EDITOR', { display: 'wave' });
  tap(50, 150);
  expect(canvas.exportSelectedJSON()).toMatchObject([
    { type: 'ANCHOR_POINT', x: 50, y: 150, cpType: 'NO_MIRRORING' },
  ]);
  canvas.updateAnchorType('STRAIGHT');
  expect(canvas.exportSelectedJSON()).toMatchObject([{ cpType: 'STRAIGHT' }]);
  const info = canvas.getCurEditorPathInfo()!;
  expect(info.curPointCount).toBe(3);
  expect(Object.keys(info.curNodes)).toHaveLength(3);
});
