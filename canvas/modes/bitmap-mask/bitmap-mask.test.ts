/*
 * Tests mask edits through the public calls of a canvas and through simulated pointer input, from
 * building a mask to releasing it. Each test starts from the same three displays and compares the
 * records that the driver reads back, so undo and redo are judged by the resulting design. The
 * longer tests collect the records after each step and pass them to a replay, which needs one
 * history entry for each step. The drags hit the shape at fixed canvas points, so they depend on
 * the coordinates of the fixture.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Display } from '../../displays/display';
import { loadPathGeometryKit } from '../../kit/path-kit';
import { CanvasDriver } from '../../testing/driver';

let driver: CanvasDriver;
beforeAll(loadPathGeometryKit);
beforeEach(() => {
  // There are no pictures in Node, but a display keeps its place without one.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The photo measures 400 × 300 at a scale of 0.25, so it covers about 100 × 75 on the canvas,
  // turned by 10 degrees. The circle overlaps it, which the tests need for a mask that stays in
  // the picture.
  driver = new CanvasDriver();
  driver.load([
    { type: 'RECT', id: 'below', x: 10, y: 10, width: 20, height: 20, zOrder: 1 },
    {
      type: 'BITMAP',
      id: 'photo',
      base64: 'data:image/png;base64,AAAA',
      originWidth: 400,
      originHeight: 300,
      x: 50,
      y: 50,
      scale: { x: 0.25, y: 0.25 },
      angle: 10,
      zOrder: 2,
    },
    { type: 'CIRCLE', id: 'shape', x: 80, y: 70, width: 40, height: 30, zOrder: 3 },
  ]);
});
afterEach(() => driver.destroy());

/** All states on the way back and forth, by their records. */
function expectReplay(states: unknown[]) {
  const { canvas } = driver;
  expect(driver.records()).toEqual(states.at(-1));
  // For the states A, B and C, the undos must give B and A, and the redos further down B and C.
  for (const state of states.slice(0, -1).reverse()) {
    canvas.undo();
    expect(driver.records()).toEqual(state);
  }
  // Fails if a step has recorded more than one change, as an entry would then be left over.
  expect(canvas.canUndo).toBe(false);
  for (const state of states.slice(1)) {
    canvas.redo();
    expect(driver.records()).toEqual(state);
  }
}

/**
 * Moves in two halves with a frame between them, so that the drag passes through an intermediate
 * position.
 */
const drag = (x: number, y: number, dx: number, dy: number) =>
  driver
    .press(x, y)
    .move(x + dx / 2, y + dy / 2)
    .frame()
    .move(x + dx, y + dy)
    .release();

test('a shape becomes a mask, is moved, edited again and released; each step comes back and forth', () => {
  const { canvas } = driver;
  const states: unknown[] = [driver.records()];
  const step = (work: () => void) => {
    work();
    states.push(driver.records());
  };
  canvas.selectSpecDisplays(['photo', 'shape']);
  expect(canvas.getBitmapMaskState()).toBe('can-build');
  step(() => canvas.selectedBuildAndStartEditMaskAction());
  expect(canvas.getBitmapMaskState()).toBe('create');
  step(() => drag(100, 70, 10, 15));
  step(() => canvas.endEditMaskAction());
  // The shape is now stored within the record of the photo, so it is missing from the list.
  expect(driver.records().map(({ id }) => id)).toEqual(['below', 'photo']);
  expect(canvas.getBitmapMaskState()).toBe('can-modify');
  step(() => canvas.selectedStartEditMaskAction());
  // The first drag moved the shape by 10 and 15, so the point that was grabbed at 100, 70 is now
  // at 110, 85.
  step(() => drag(110, 85, -10, 5));
  step(() => canvas.onEsc());
  canvas.selectSpecDisplays(['photo']);
  step(() => canvas.selectedReleaseMaskAction());
  expect(driver.records().map(({ id }) => id)).toEqual(['below', 'photo', 'shape']);
  // Displays with the same tag would be a group.
  expect(new Set(driver.records().map(({ groupTag }) => groupTag)).size).toBe(3);
  expectReplay(states);
});

test('the host is told when a shape becomes a mask, and when it is a display of its own again', () => {
  const { canvas } = driver;
  const heard: string[] = [];
  canvas.on('DISPLAYS_REMOVED', ([record]) => heard.push(`${record!.id} removed`));
  canvas.on('NEW_DISPLAYS_ADDED', ([record]) => heard.push(`${record!.id} added`));
  canvas.selectSpecDisplays(['photo', 'shape']);
  canvas.selectedBuildAndStartEditMaskAction();
  canvas.endEditMaskAction();
  // Starting the edit tells the host nothing, only its end does.
  expect(heard).toEqual(['shape removed']);
  canvas.undo();
  // The two undos take back the end and the start of the edit, and together announce the shape
  // just once.
  canvas.undo();
  expect(heard).toEqual(['shape removed', 'shape added']);
  canvas.redo();
  canvas.redo();
  canvas.selectedReleaseMaskAction();
  expect(heard.slice(2)).toEqual(['shape removed', 'shape added']);
});

test('the end of the edit takes back a drag that is under way', () => {
  const { canvas } = driver;
  const before = driver.records();
  canvas.selectSpecDisplays(['photo', 'shape']);
  canvas.selectedBuildAndStartEditMaskAction();
  driver.press(100, 70).move(105, 75).frame().move(110, 85).frame();
  canvas.onEsc();
  // This release comes after the edit has ended, and must not move anything or add to the history.
  driver.release();
  const after = driver.records();
  expect(canvas.getSelectedData().bitmapMask).toBe('can-modify');
  canvas.selectedReleaseMaskAction();
  const shape = driver.records().find(({ id }) => id === 'shape')!;
  // Rounded, as going into the turned and scaled picture and out again can leave tiny fractions in
  // the coordinates.
  expect([shape.x, shape.y].map(Math.round)).toEqual([80, 70]);
  canvas.undo();
  expect(driver.records()).toEqual(after);
  // One undo for the end of the edit and one for its start. The cancelled drag has no entry of its
  // own.
  canvas.undo();
  canvas.undo();
  expect(driver.records()).toEqual(before);
});

test.each(['create', 'update'] as const)('a mask beside the picture is released at the end: %s', (type) => {
  const { canvas } = driver;
  const states: unknown[] = [driver.records()];
  canvas.selectSpecDisplays(['photo', 'shape']);
  canvas.selectedBuildAndStartEditMaskAction();
  states.push(driver.records());
  if (type === 'update') {
    canvas.endEditMaskAction();
    states.push(driver.records());
    canvas.selectedStartEditMaskAction();
    states.push(driver.records());
  }
  // Takes the shape from 80, 70 to 280, 220, well outside of the photo, which starts at 50, 50 and
  // is about 100 wide.
  drag(100, 70, 200, 150);
  states.push(driver.records());
  // Another mode or tool also ends the edit.
  canvas.updateEditMode('RECT');
  // Both switches share one state, so returning to SELECT must not add a second entry to the
  // history.
  canvas.updateEditMode('SELECT');
  states.push(driver.records());
  expect(
    driver
      .records()
      .map(({ id }) => id)
      .sort(),
  ).toEqual(['below', 'photo', 'shape']);
  expectReplay(states);
});

test('a group that is made of picture and mask ends with the edit', () => {
  const { canvas } = driver;
  canvas.selectSpecDisplays(['photo', 'shape']);
  canvas.selectedBuildAndStartEditMaskAction();
  // Both displays are without a group during the edit. Its end gives the photo its earlier tag
  // back and embeds the shape, so the new group has no members left.
  canvas.createGroup(['photo', 'shape']);
  canvas.endEditMaskAction();
  expect(canvas.getGroupMap()).toEqual({});
});

test('no copies take the place of a picture or its mask while they are edited', () => {
  const { canvas } = driver;
  canvas.selectSpecDisplays(['photo', 'shape']);
  canvas.selectedBuildAndStartEditMaskAction();
  // The scope holds the picture first and the mask second, so this selects the mask.
  canvas.selected = [canvas.modeManager.curSubEditMode!.selectScope[1] as Display];
  canvas.batchCreateOnTemp('createLinerArrays', { colNum: 2, colSpace: 1, rowNum: 1, rowSpace: 1 });
  canvas.finishBatchCreate(false);
  canvas.endEditMaskAction();
  // For arrays, toMatchObject also compares the length, so a leftover copy would fail here.
  expect(driver.records()).toMatchObject([{ id: 'below' }, { id: 'photo', mask: { id: 'shape' } }]);
});

test('copies of a masked picture, pasted or laid out, have masks of their own, made of the same shape', () => {
  const { canvas } = driver;
  canvas.selectSpecDisplays(['photo', 'shape']);
  canvas.selectedBuildAndStartEditMaskAction();
  canvas.endEditMaskAction();
  canvas.importCopyPasteData(canvas.exportSelectedJSON());
  canvas.selectSpecDisplays(['photo']);
  canvas.batchCreateOnTemp('createLinerArrays', { colNum: 2, colSpace: 1, rowNum: 1, rowSpace: 1 });
  canvas.finishBatchCreate(false);
  // The records are read once before the loop, so the shapes that it releases are not visited.
  for (const { id, type } of driver.records()) {
    if (type !== 'BITMAP') continue;
    canvas.selectSpecDisplays([id]);
    canvas.selectedReleaseMaskAction();
  }
  const released = driver.records().filter(({ type }) => type === 'CIRCLE');
  // One shape each from the original, the pasted and the laid out picture: their ids differ, but
  // all name the same source.
  expect(released.map(({ sourceId }) => sourceId)).toEqual(['shape', 'shape', 'shape']);
  expect(new Set(released.map(({ id }) => id)).size).toBe(3);
});

test('pictures and shapes of a component stay in it', () => {
  const { canvas } = driver;
  driver.load([{ type: 'COMPONENT', id: 'component', template: driver.records() }]);
  canvas.updateSubEditMode('COMPONENT_EDIT', { target: 'component' });
  // Skips the first part, which is the rectangle.
  const [, photo, shape] = canvas.modeManager.curSubEditMode!.selectScope as Display[];
  canvas.selected = [photo!, shape!];
  // A picture that is part of a component is refused as a mask's target, so the pair is empty and
  // the action below starts no edit.
  expect(canvas.getBitmapMaskState()).toBe('');
  canvas.selectedBuildAndStartEditMaskAction();
  canvas.finishCurMode();
  expect(photo!.parent).toBe(shape!.parent);
  expect(photo!.parent).toMatchObject({ id: 'component' });
});
