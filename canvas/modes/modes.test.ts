/*
 * Drives a canvas through presses, history steps and sub-edit modes, and compares its records
 * before and after. Each test gets a new driver, loads DESIGN or a part of it, and opens an edit
 * through `enter` or with a mode of its own. Entering, changing and leaving are separate history
 * steps, so an undo straight after leaving opens the edit again.
 */
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import type { CanvasTransformer } from '../core/canvas-context';
import type { Display } from '../displays/display';
import { registerDisplay } from '../displays/factory';
import { RectDisplay } from '../displays/rect-display';
import { loadPathGeometryKit } from '../kit/path-kit';
import { CanvasDriver } from '../testing/driver';
import type { DisplayPatch } from '../vocab/display-json';

let driver: CanvasDriver;
beforeAll(() => loadPathGeometryKit());
beforeEach(() => {
  driver = new CanvasDriver();
});
afterEach(() => driver.destroy());

const LAYER = { layerTag: '#000000', layerColor: '#000000' };

/** Three squares of 10 mm side by side, as one path, with another display above. */
const DESIGN = [
  {
    ...LAYER,
    id: 'path',
    type: 'PATH',
    x: 5,
    y: 5,
    dPath: 'M0,0H10V10H0ZM20,0H30V10H20ZM40,0H50V10H40Z',
    isFill: true,
    zOrder: 1,
  },
  { ...LAYER, id: 'other', type: 'RECT', x: 100, y: 100, width: 10, height: 10, zOrder: 2 },
];

const enter = () => driver.canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: 'path' });
/**
 * During a path edit this gives one display with zOrder -1, followed by one for each contour, so
 * the unchanged DESIGN yields four.
 */
const contours = () => driver.canvas.getViewportDisplayObjects('all', { scope: 'tempLayer' });
const pathOf = () => driver.records().find(({ id }) => id === 'path') as DisplayPatch | undefined;

test('the contours of a path are moved, deleted and pasted, and every step can be undone', () => {
  const { canvas } = driver.load(DESIGN);
  const states = [driver.records()];
  enter();
  expect(contours().map(({ name, zOrder, id }) => [name === `Contour ${id.slice(0, 8)}`, zOrder])).toEqual([
    [false, -1],
    [true, 1],
    [true, 2],
    [true, 3],
  ]);
  // The path's own position adds 5, so its squares lie at x 5 to 15, 25 to 35 and 45 to 55. A
  // press at x 30 takes the second one and drags it down by 30; the tap at x 50 then selects the
  // third.
  driver.press(30, 10).move(30, 40).release();
  expect(canvas.selected.map(({ zOrder }) => zOrder)).toEqual([2]);
  driver.tap(50, 10);
  const copied = canvas.exportSelectedJSON();
  canvas.removeSelected();
  // Only y is replaced, so the copy returns to the third column, now from y 60 to 70.
  canvas.onPaste(copied.map((record) => ({ ...record, y: 60 })));
  const pasted = canvas.selected;
  canvas.undo();
  canvas.redo();
  expect(canvas.selected.map(({ id }) => id)).toEqual(pasted.map(({ id }) => id));
  canvas.onEsc();
  expect(canvas.selected.map(({ id }) => id)).toEqual(['path']);
  expect(pathOf()).toMatchObject({ x: 5, y: 5, zOrder: 1, isFill: true, isCompoundPath: true });
  // The columns still reach from x 5 to 55, which gives 50. The height runs from the top of the
  // first square at 5 to the bottom of the pasted one at 70, which gives 65.
  expect(canvas.viewport.getGroupBounds(canvas.selected, true)).toMatchObject({ width: 50, height: 65 });
  states.push(driver.records());

  let steps = 0;
  for (; canvas.canUndo; steps++) canvas.undo();
  expect(driver.records()).toEqual(states[0]);
  expect(canvas.viewport.displayLayer.alpha).toBe(1);
  // Counts back down, so `steps` ends at 0 only if there are as many redos as there were undos.
  for (; canvas.canRedo; steps--) canvas.redo();
  expect(driver.records()).toEqual(states[1]);
  expect(steps).toBe(0);
});

test.each([
  ['the delete key', () => driver.canvas.removeSelected()],
  ['the host', () => driver.canvas.removeElements('selected', true)],
])(
  'looking at the contours changes nothing; without any left, by %s, a path is gone until undo',
  (_, remove) => {
    const { canvas } = driver.load(DESIGN);
    canvas.createGroup(['path']);
    const before = driver.records();
    enter();
    canvas.onEsc();
    expect(driver.records()).toEqual(before);

    enter();
    canvas.selectAll();
    expect(canvas.selected).toHaveLength(3);
    remove();
    canvas.onEsc();
    expect(driver.records().map(({ id }) => id)).toEqual(['other']);
    expect(canvas.getGroupMap()).toEqual({});
    // The first undo takes back only the leaving, so the edit is open again. The second takes back
    // the deletion, and the three contours return.
    canvas.undo();
    expect(canvas.modeManager.curSubEditModeName).toBe('COMPOUND_PATH_EDIT');
    canvas.undo();
    expect(contours()).toHaveLength(4);
    canvas.redo();
    canvas.redo();
    expect(driver.records().map(({ id }) => id)).toEqual(['other']);
    // Going back to the start also undoes createGroup, but `before` was taken after that call.
    while (canvas.canUndo) canvas.undo();
    // Redoes the group.
    canvas.redo();
    expect(driver.records()).toEqual(before);
  },
);

test('a path whose contours are restored by an undo is not selected, so that it can be saved', () => {
  const { canvas } = driver.load(DESIGN);
  canvas.selectSpecDisplays(['path']);
  enter();
  canvas.onEsc();
  canvas.undo();
  canvas.toPath('selected');
  expect(canvas.exportCanvasJSON().map(({ id }) => id)).toEqual(['other', 'path']);
});

test('all events of entering or leaving an edit carry the tag of its record', () => {
  const { canvas } = driver.load(DESIGN);
  const tags: string[] = [];
  canvas.on('SUB_EDIT_MODE_CHANGED', ({ actionTag }) => tags.push(actionTag));
  canvas.on('HISTORY_ADD', ({ actionTag }) => tags.push(actionTag));
  enter();
  canvas.onEsc();
  // Entering and leaving cause three events each, mode changes and history additions counted
  // together. Index 3 is therefore the first event of leaving.
  const [into, out] = [tags[0], tags[3]];
  expect(tags).toEqual([into, into, into, out, out, out]);
  expect(into).not.toBe(out);
});

/** Two parts of one process and one of another. */
class Sign extends RectDisplay {
  /**
   * A field is filled only after the base constructor has run, which is why addChild can be used
   * here. Until then `parts` is undefined.
   */
  private readonly parts = ['a', 'a', 'b'].map((processId, index) => {
    const part = new RectDisplay({ id: `part-${index}`, x: 20 * index, y: 0, width: 10, height: 10 });
    return Object.assign(this.addChild(part), { processId, isFill: true });
  });

  getFlattenDisplay(): Display[] {
    return this.parts;
  }
}

test.each([
  ['the contours of a path', enter],
  ['a new path', () => driver.tool('PEN')],
  [
    'a mask',
    () =>
      driver.canvas.updateSubEditMode('BITMAP_MASK', { target: 'photo', maskId: 'other', type: 'create' }),
  ],
])('a display that is added during the edit of %s stands on its own, also after undo and redo', (_, edit) => {
  const { canvas } = driver.load([
    ...DESIGN,
    { ...LAYER, type: 'BITMAP', id: 'photo', x: 100, y: 100, zOrder: 3 },
  ]);
  edit();
  canvas.importDisplayJSON([{ ...LAYER, type: 'RECT', id: 'new', width: 9, height: 9 }]);
  canvas.undo();
  canvas.redo();
  canvas.onEsc();
  // Looks only for the new id, as the three edits may leave different records of their own. The
  // display must not be absorbed by the edited one or get lost with it.
  expect(driver.records().map(({ id }) => id)).toContain('new');
});

test('the parts of a component are selected by their process; entering and leaving can be undone', () => {
  const makeSign = (record?: DisplayPatch) => Object.assign(new Sign(record), { type: 'COMPONENT' });
  // Returns the maker registered before, which has to be kept to put it back afterwards.
  const makeComponent = registerDisplay('COMPONENT', makeSign)!;
  // Restored, as all test files share the display types.
  onTestFinished(() => void registerDisplay('COMPONENT', makeComponent));
  const { canvas } = driver.load([
    { ...LAYER, id: 'sign', type: 'COMPONENT', x: 0, y: 0, width: 50, height: 10, zOrder: 1 },
    DESIGN[1]!,
  ]);
  // With a value other than 1, the check after leaving shows that the former opacity returns, not
  // just a fixed default.
  canvas.viewport.displayLayer.alpha = 0.8;
  const before = driver.records();
  let transformer!: CanvasTransformer;
  // The plugin serves only to get hold of the transformer, whose options are compared during and
  // after the edit.
  canvas.registerPlugin({
    name: 'probe',
    init: (_view, box) => {
      transformer = box as CanvasTransformer;
    },
  });
  canvas.updateSubEditMode('COMPONENT_EDIT', {
    target: 'sign',
    willRecord: true,
    enterPoint: { x: 5, y: 5 },
  });
  // The enter point lies in part-0. Since part-1 has the same process `a`, both are selected.
  expect(canvas.selected.map(({ id }) => id)).toEqual(['part-0', 'part-1']);
  expect(canvas.viewport.displayLayer.alpha).toBe(0.3);
  expect(transformer.options).toMatchObject({ dragEnabled: false, scaleEnabled: false });
  // Hits part-2, which spans x 40 to 50 and is alone in process `b`. The next tap hits `other`,
  // outside the component, and so empties the selection.
  driver.tap(45, 5);
  expect(canvas.selected.map(({ id }) => id)).toEqual(['part-2']);
  driver.tap(105, 105);
  expect(canvas.selected).toEqual([]);

  canvas.onEsc();
  expect(driver.records()).toEqual(before);
  expect(canvas.viewport.displayLayer.alpha).toBe(0.8);
  expect(transformer.options).toMatchObject({ dragEnabled: true, scaleEnabled: true });
  canvas.undo();
  expect(canvas.modeManager.curSubEditModeName).toBe('COMPONENT_EDIT');
  canvas.undo();
  expect(canvas.modeManager.curSubEditModeName).toBeUndefined();
  expect(driver.records()).toEqual(before);
});

test('a mode that begins in the middle of a drag takes it back, and no later tap goes on with it', () => {
  const { canvas } = driver.load(DESIGN);
  const before = driver.records();
  driver.press(100, 105).move(150, 150).frame();
  // Opening a mode cancels the running press first. The move and release that follow belong to a
  // gesture that is already over, so `other` has to stay where it was loaded.
  enter();
  driver.move(160, 150).release();
  canvas.finishCurMode();
  driver.tap(300, 200);
  expect(driver.records()).toEqual(before);
});
