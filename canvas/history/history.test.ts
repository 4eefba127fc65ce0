/*
 * Drives a whole canvas through a new CanvasDriver for each test and compares driver.records()
 * from before an action with those after undo or redo. Three tests concern changes made with
 * needRecord: false, which renew the history's start record instead of adding a step. The others
 * follow what the host is told and how much data the steps share.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CanvasDriver } from '../testing/driver';
import { createTestFonts } from '../testing/fonts';
import type { DisplayJSON } from '../vocab/display-json';

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
});
afterEach(() => driver.destroy());

const square = (id: string, x: number) => ({ id, type: 'RECT', x, y: 0, width: 10, height: 10 });
const ids = () => driver.records().map(({ id }) => id);

test('a display that came without a record comes back when its removal is undone', () => {
  const { canvas } = driver;
  canvas.importDisplayJSON([square('drawn', 0)]);
  canvas.importDisplayJSON([square('quiet', 20)], { needRecord: false });
  const before = driver.records();
  canvas.removeSelected();
  // The step that is then on top is the import of 'drawn', whose allIDs lacks 'quiet'. Its id
  // comes from the removal's curIDs, and its attributes from the start record that the import with
  // needRecord: false left.
  canvas.undo();
  expect(driver.records()).toEqual(before);
  canvas.redo();
  expect(ids()).toEqual(['drawn']);
  canvas.undo();

  // By now the history knows its id, but not its attributes.
  canvas.importDisplayJSON([square('later', 40)]);
  canvas.removeElements(['quiet'], true);
  canvas.undo();
  expect(ids()).toEqual(['drawn', 'quiet', 'later']);
});

test('a new start of the history for one display keeps the states of the others', () => {
  const { canvas } = driver.load([square('a', 0), square('b', 20)]);
  const before = driver.records();
  // Nothing can be undone yet, so this renews the start record with a snapshot of 'b' only.
  // Undoing the drag of 'a' still works because beginWith carries over the attributes it had for
  // 'a'.
  canvas.recordOperationLog(canvas.getViewportDisplayObjects(['b']), { needRecord: false });
  driver.press(5, 0).move(5, 50).release();
  expect(driver.records()).not.toEqual(before);
  canvas.undo();
  expect(driver.records()).toEqual(before);
});

test('a display that was pasted without a step of its own stays when the first step is undone', () => {
  const { canvas } = driver.load([square('a', 0)]);
  canvas.importCopyPasteData([square('b', 20)], { needRecord: false });
  const before = driver.records();
  expect(canvas.canUndo).toBe(false);
  canvas.importDisplayJSON([square('c', 40)]);
  // Leads back to the start record. The paste has renewed it with 'a' and 'b' in allIDs, so only
  // 'c' is extra and goes.
  canvas.undo();
  expect(driver.records()).toEqual(before);
});

test('after an undo or redo of a changed photo the host gets the photo that is there', () => {
  const photo = { id: 'photo', type: 'BITMAP', originWidth: 30, originHeight: 20 };
  const { canvas } = driver.load([{ ...photo, base64: 'data:image/png;base64,old' }]);
  const told: unknown[] = [];
  canvas.on('SELECTED_TRANSFORM_COMMIT', (_payload, { selectedJSON }) => told.push(selectedJSON));
  canvas.selectAll();
  canvas.translateSelected({ deltaX: 5 });
  canvas.undo();
  // A photo is large, so it must not be sent again after a move.
  expect(canvas.selected[0]!.listenerCount('TEXTURE_UPDATED')).toBe(0);
  told.length = 0;
  canvas.updateSelectedAttributes({ base64: 'data:image/png;base64,new' });
  canvas.undo();
  canvas.redo();
  // One report for the change, one for the undo and one for the redo. toMatchObject also compares
  // the lengths of arrays, so a report too many fails.
  const pictures = ['new', 'old', 'new'].map((name) => [{ base64: `data:image/png;base64,${name}` }]);
  expect(told).toMatchObject(pictures);
});

test('steps that only move displays share all other data', async () => {
  const fonts = createTestFonts();
  const uninstall = fonts.install();
  await fonts.load('AB');
  const path = { id: 'path', type: 'PATH', dPath: 'M0,0H10V10Z', x: 0, y: 0 };
  const style = { fontFamily: 'Noto', fontSubfamily: 'Regular' };
  const { canvas } = driver.load([path, square('b', 20), { id: 'text', type: 'TEXT', text: 'AB', style }]);
  const told: DisplayJSON[][] = [];
  canvas.on('HISTORY_ADD', ({ displaysInfo }) => told.push(displaysInfo as DisplayJSON[]));
  const states = [driver.records()];
  const pathOf = (records: DisplayJSON[]) => records.find(({ id }) => id === 'path')!;
  const moves = [
    () => canvas.translateSelected({ deltaX: 7 }),
    () => canvas.translateSelected({ deltaX: 1, deltaY: 4 }),
    () => canvas.updateSelectedAttributes({ stroke: { width: 7 } }),
    () => canvas.translateSelected({ deltaY: 5 }),
  ];
  canvas.selectAll();
  for (const move of moves) {
    move();
    states.push(driver.records());
  }
  // The host stores whole records.
  expect(told.map((records) => records.length)).toEqual([3, 3, 3, 3]);
  expect(told.map(pathOf)).toMatchObject(states.slice(1).map(pathOf));
  const steps = canvas.operationStack.undoStack.map(({ curAttributes }) => curAttributes!);
  // get() may make a new object at each call but takes over nested ones by reference, so the set
  // counts the stroke objects that are kept. Steps 1 and 2 share one, step 3 brings its own, and
  // step 4 shares that of step 3, which makes 2.
  expect(new Set(steps.map((step) => step.get('path')!.stroke)).size).toBe(2);
  expect(new Set(steps.map((step) => (step.get('text') as { fontData?: object }).fontData)).size).toBe(2);
  expect(steps.map((step) => step.get('text'))).toMatchObject(
    states.slice(1).map((records) => records.find(({ id }) => id === 'text')),
  );
  // From the state before the fourth move back to the loaded one: four undos for five states.
  for (const state of states.slice(0, -1).reverse()) {
    canvas.undo();
    expect(driver.records()).toEqual(state);
  }
  for (const state of states.slice(1)) {
    canvas.redo();
    expect(driver.records()).toEqual(state);
  }
  uninstall();
});
