import { afterEach, beforeEach, expect, test } from 'vitest';
import { CanvasDriver } from '../testing/driver';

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
  canvas.undo();
  expect(driver.records()).toEqual(before);
  canvas.redo();
  expect(ids()).toEqual(['drawn']);
  canvas.undo();

  // Others know by now that it is there, but not what it is like.
  canvas.importDisplayJSON([square('later', 40)]);
  canvas.removeElements(['quiet'], true);
  canvas.undo();
  expect(ids()).toEqual(['drawn', 'quiet', 'later']);
});

test('a new beginning that tells of one display forgets nothing of the others', () => {
  const { canvas } = driver.load([square('a', 0), square('b', 20)]);
  const before = driver.records();
  canvas.recordOperationLog(canvas.getViewportDisplayObjects(['b']), { needRecord: false });
  driver.press(5, 0).move(5, 50).release();
  expect(driver.records()).not.toEqual(before);
  canvas.undo();
  expect(driver.records()).toEqual(before);
});
