/*
 * Drives the canvas through simulated presses and compares the records of the shapes afterwards.
 * Places are given in the world, and the expected boxes are x, y, width and height. Distances that
 * belong to the screen, such as those to the handles, are therefore divided by the zoom first.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { GraphicRecord } from '../../displays/k-graphic';
import { CanvasDriver } from '../../testing/driver';

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
});
afterEach(() => driver.destroy());

const rect = (id: string, x: number, y: number, width: number, height: number, more = {}) => ({
  id,
  type: 'RECT',
  x,
  y,
  width,
  height,
  isFill: true,
  lockRatio: false,
  ...more,
});

const boxes = () =>
  (driver.records() as GraphicRecord[]).map(({ x, y, width, height }) => [x, y, width, height]);

/** Presses a handle, given by its place in the world, and drags it by the offset. */
function drag(x: number, y: number, dx: number, dy: number, end: 'release' | 'cancel' = 'release') {
  // The pointer stops halfway for a frame. A pull of 20 thus arrives as 10 and then 20, and must
  // widen the shape by 20, not by 30.
  driver
    .press(x, y)
    .move(x + dx / 2, y + dy / 2)
    .frame()
    .move(x + dx, y + dy)
    [end]();
}

test.each([
  ['a corner moves both sides', {}, [140, 80], [20, 10], [100, 50, 60, 40]],
  ['an edge moves one', {}, [140, 65], [20, 10], [100, 50, 60, 30]],
  ['with the ratio kept the larger pull counts', { lockRatio: true }, [140, 80], [20, 0], [100, 50, 60, 45]],
  ['an edge then scales about the centre', { lockRatio: true }, [140, 65], [10, 0], [90, 42.5, 60, 45]],
  ['across the opposite side a millimetre is left', {}, [140, 65], [-90, 0], [100, 50, 1, 30]],
])('resizing: %s', (_, more, from, by, expected) => {
  driver.load([rect('a', 100, 50, 40, 30, more)]).canvas.selectSpecDisplays(['a']);
  const before = driver.records();
  drag(from[0]!, from[1]!, by[0]!, by[1]!);
  expect(boxes()[0]!.map((value) => Number(Number(value).toFixed(6)))).toEqual(expected);
  const after = driver.records();
  driver.canvas.undo();
  expect(driver.records()).toEqual(before);
  driver.canvas.redo();
  expect(driver.records()).toEqual(after);
});

test.each([
  ['across', { flipX: true }, 0, 50],
  ['down', { flipY: true }, 0, 50],
  ['across and turned upside down', { flipX: true }, 180, 50],
])('the rotator stands above a shape that is mirrored %s', (_, axes, angle, top) => {
  const { canvas } = driver.load([rect('a', 100, 50, 40, 30)]);
  canvas.selectSpecDisplays(['a']);
  canvas.flipSelected(axes);
  canvas.transformer.rotateSelected(angle);
  // The shape's middle is at 100 + 40 / 2 = 120, and after a half turn its top is still at 50. The
  // rotator is looked for 32 screen pixels above that.
  const { x, y } = canvas.viewport.toScreen({ x: 120, y: top });
  const at = (screen: object) => canvas.transformer.handleAt({ screen, pointerType: 'mouse' } as never);
  expect(at({ x, y: y - 32 })).toBe('rotator');
});

test('a cancelled resize restores round corners that shrinking has reduced', () => {
  driver.load([rect('a', 100, 50, 40, 30, { radius: 12 })]).canvas.selectSpecDisplays(['a']);
  const before = driver.records();
  drag(140, 80, -35, -25, 'cancel');
  expect(driver.records()).toEqual(before);
  expect(driver.canvas.canUndo).toBe(false);
});

test('round corners are restored when a drag makes a shape small and then large again', () => {
  driver.load([rect('a', 100, 50, 40, 30, { radius: 12 })]).canvas.selectSpecDisplays(['a']);
  // The offset of (-35, -25) leaves 5 by 5, too small for a radius of 12. The last one of (10, 10)
  // gives 50 by 40.
  driver.press(140, 80).move(105, 55).frame().move(150, 90).release();
  expect(driver.records()).toMatchObject([{ width: 50, height: 40, radius: 12 }]);
});

test('the rotator turns the selection and snaps to eighths of a turn, with Shift to steps of 15 degrees', () => {
  const { canvas } = driver.load([rect('a', 100, 100, 40, 40)]);
  canvas.selectSpecDisplays(['a']);
  const centre = { x: 120, y: 120 };
  const distance = 20 + 32 / canvas.viewportScaled;
  const turnTo = (from: number, to: number) => {
    const at = (degrees: number) => {
      // Zero degrees stands for the place straight above the centre, hence the 90.
      const angle = ((degrees - 90) * Math.PI) / 180;
      return [centre.x + distance * Math.cos(angle), centre.y + distance * Math.sin(angle)] as const;
    };
    driver
      .press(...at(from))
      .move(...at((from + to) / 2))
      .frame()
      .move(...at(to))
      .release();
    return driver.records()[0]!.angle;
  };
  // `from` must be the shape's present angle, or the press misses the rotator. 46.5 is 1.5 away
  // from 45 and snaps, while 70 is 20 away from 90, the nearest eighth, and stays.
  expect(turnTo(0, 46.5)).toBeCloseTo(45);
  expect(turnTo(45, 70)).toBeCloseTo(70);
  driver.with({ shiftKey: true });
  // The steps of 15 degrees apply to the angle itself, not to the turn: 97 lies between 90 and 105
  // and is nearer to 90.
  expect(turnTo(70, 97)).toBeCloseTo(90);
});

test('a moved selection snaps to its neighbours and the work area; Control moves it freely', () => {
  const { canvas } = driver.load([rect('a', 100, 100, 20, 20), rect('b', 200, 150, 31, 33)]);
  canvas.selectSpecDisplays(['a']);
  // The left side would come to 199 and snaps to that of b at 200.
  drag(110, 110, 99, 20);
  expect(boxes()[0]!.slice(0, 2)).toEqual([200, 120]);
  driver.with({ ctrlKey: true });
  // A pull of 1 is too short to be taken for a drag. The pull of 3 below ends at 197 and isn't
  // drawn back to b.
  drag(210, 130, -1, 0);
  expect(boxes()[0]!.slice(0, 2)).toEqual([200, 120]);
  drag(210, 130, -3, 0);
  expect(boxes()[0]!.slice(0, 2)).toEqual([197, 120]);
});

test('a finger moves a small shape by its middle and resizes it beside', () => {
  const { canvas } = driver.load([rect('a', 100, 100, 6, 6)]);
  driver.with({ pointerType: 'touch' });
  canvas.selectSpecDisplays(['a']);
  drag(103, 103, 40, 5);
  expect(boxes()[0]!.slice(2)).toEqual([6, 6]);
  const [x, y] = boxes()[0] as [number, number];
  // On so small a shape the handle for a finger is kept off the corner, 18 screen pixels from the
  // middle in both directions.
  const handle = 18 / canvas.viewportScaled;
  drag(x + 3 + handle, y + 3 + handle, 10, 10);
  expect(boxes()[0]!.slice(2).map(Math.round)).toEqual([16, 16]);
});

test('a finger that rolls a little on its tap moves nothing', () => {
  driver.load([rect('a', 100, 50, 80, 60)]).with({ pointerType: 'touch' });
  const { viewportScaled: zoom } = driver.canvas;
  // Screen pixels turned into world units, so that the roll is equally long at any zoom.
  drag(140, 80, 5 / zoom, 6 / zoom);
  expect(driver.canvas.selected.map(({ id }) => id)).toEqual(['a']);
  expect(boxes()[0]).toEqual([100, 50, 80, 60]);
});

test('what is locked has no handles and stays; a view that moved takes the handles along', () => {
  const { canvas } = driver.load([rect('a', 100, 50, 40, 30, { enableTransform: false, lockState: true })]);
  canvas.selectSpecDisplays(['a']);
  drag(140, 80, 20, 10);
  expect(boxes()[0]).toEqual([100, 50, 40, 30]);

  driver.load([rect('b', 200, 50, 40, 30)]).canvas.selectSpecDisplays(['b']);
  // Done after selecting, so the handles have to follow the view for the press at b's corner to
  // hit.
  canvas.viewport.panBy(-120, 40);
  drag(240, 80, 20, 10);
  expect(boxes().at(-1)).toEqual([200, 50, 60, 40]);
});
