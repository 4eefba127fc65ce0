/*
 * Checks how presses, moves and releases are shared out among the view, the tools, the plugins and
 * the handles. Most inputs come from a driver that is made anew for each test; where a detail of
 * the event matters, a test calls the pointers' own handle method or emits on the stage instead.
 * Moves wait for the next frame, so a test calls frame before it looks at what a move has done.
 */
import { Container } from 'pixi.js';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { PointerInput } from '../core/pointer-input';
import { CanvasDriver } from '../testing/driver';

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
});
afterEach(() => driver.destroy());

const square = (id: string, x: number, more = {}) => ({
  id,
  type: 'RECT',
  x,
  y: 0,
  width: 10,
  height: 10,
  isFill: true,
  ...more,
});

test('fingers that join and leave: the view follows the others without a jump, and no tool hears of them', () => {
  const { canvas } = driver.load([square('a', 0)]);
  const before = driver.records();
  const finger = (pointerId: number) => driver.with({ pointerType: 'touch', pointerId });
  const place = () => [canvas.viewport.x, canvas.viewport.y, canvas.viewportScaled];
  // The move is far longer than the reach of a tap, so the first finger is really dragging the
  // square when the second one comes. The records can only equal the earlier ones if that drag is
  // taken back.
  finger(1).press(5, 5).move(50, 50).frame();
  const start = place();
  finger(2).press(100, 50);
  finger(3).press(300, 200);
  finger(1).release();
  expect(place()).toEqual(start);
  expect(driver.records()).toEqual(before);

  // Both fingers move within one frame: the view only moves.
  const [x, y, zoom] = start as [number, number, number];
  // If the view were asked after each move, it would see the fingers' distance shrink from 250 to
  // about 242 in between and could take that for a pinch. Asked once with both new places, it sees
  // 250 again and a shift of 10.
  finger(2).move(110, 50);
  finger(3).move(310, 200).frame();
  expect(canvas.viewportScaled).toBeCloseTo(zoom);
  expect(canvas.viewport.x).toBeCloseTo(x + 10 * zoom);
  expect(canvas.viewport.y).toBeCloseTo(y);
  finger(2).release();
  finger(3).release();
  // With no finger left, the claim of the view has ended, and a single finger leads the tools
  // again.
  finger(1).tap(5, 5);
  expect(canvas.selected).toHaveLength(1);
});

test('a finger that was lifted unnoticed while the phone slept does not count as a second finger', () => {
  const { canvas } = driver.load([square('a', 0), square('b', 50)]);
  driver.with({ pointerType: 'touch', pointerId: 1 }).press(5, 5).move(80, 80).frame();
  const zoom = canvas.viewportScaled;
  const press = (phase: PointerInput['phase'], x: number) => {
    // A primary pointer of the same type is what makes the old finger count as lost. It is
    // released with a cancel, so the square that it was dragging returns to 0.
    const source = { isPrimary: true, nativeEvent: {} } as PointerInput['source'];
    const keys = { shiftKey: false, ctrlKey: false, altKey: false, metaKey: false };
    const input = { phase, pointerId: 7, pointerType: 'touch', button: 0, source, ...keys } as const;
    canvas.pointers.handle(input, canvas.viewport.toScreen({ x, y: 5 }));
  };
  press('down', 55);
  press('up', 55);
  expect(canvas.selected.map(({ id }) => id)).toEqual(['b']);
  expect(canvas.viewportScaled).toBe(zoom);
  expect(driver.records()[0]).toMatchObject({ id: 'a', x: 0, y: 0 });
});

test('a mouse lights up what a press would select, with its group; a finger does not', () => {
  const { canvas } = driver.load([square('a', 0), square('b', 50), square('c', 100)]);
  canvas.createGroup(['a', 'b']);
  canvas.clearSelected();
  const hovered: number[] = [];
  canvas.on('DISPLAYS_HOVER_CHANGED', (items) => hovered.push(items.length));
  const over = () => canvas.currentPointerOverTargets.map(({ id }) => id).sort();
  driver.move(5, 5).frame();
  expect(over()).toEqual(['a', 'b']);
  driver.move(55, 5).frame().move(300, 200).frame();
  expect(over()).toEqual([]);
  // The group is merged into one item, hence 1 for two displays. The step from a to b adds no
  // entry, as b is already lit.
  expect(hovered).toEqual([1, 0]);
  driver.move(105, 5).frame().tap(105, 5).move(105, 6).frame();
  expect(over()).toEqual([]);
  driver.with({ pointerType: 'touch' }).move(5, 5).frame();
  expect(over()).toEqual([]);
});

test('plugins get the pointer’s events after the canvas; a double click opens nothing that is locked', () => {
  const { canvas } = driver.load([square('a', 0)]);
  const heard: string[] = [];
  canvas.registerPlugin({
    name: 'listener',
    onViewportPointerDown: () => heard.push(`down ${canvas.selected.length}`),
    onViewportPointerMove: ({ world }) => heard.push(`move ${Math.round(world.x)}`),
    onViewportPointerUp: () => heard.push('up'),
    onViewportPointerCancel: () => heard.push('cancel'),
    onViewportDoubleClick: () => heard.push('double'),
  });
  driver.press(5, 5).move(20, 5).move(30, 5).release().press(30, 5).cancel();
  canvas.viewport.emit('DOUBLE_CLICK', { global: { x: 0, y: 0 } }, { srcEvent: { shiftKey: false } });
  // Only the last of the two moves is heard, as one is kept for each pointer. The release delivers
  // it before its own event. The 1 after the first press shows that the canvas had already
  // selected the square.
  expect(heard).toEqual(['down 1', 'move 30', 'up', 'down 1', 'cancel', 'double']);
});

test('a handle that holds a finger lets go when a second one comes', () => {
  const { canvas } = driver;
  const handle = new Container();
  let isCancelled = false;
  handle.on('pointercancel', () => {
    isCancelled = true;
  });
  const keys = { shiftKey: false, ctrlKey: false, altKey: false, metaKey: false };
  const stage = canvas.viewport.parent!;
  const event = (pointerId: number, target: Container) =>
    ({ pointerId, pointerType: 'touch', target, global: { x: 9, y: 9 }, nativeEvent: {}, ...keys }) as never;
  // The handle stops the press, so that only its way down is seen.
  stage.emit('pointerdowncapture', event(1, handle));
  expect(canvas.input.path).toBe('root.select.idle');
  // The claim starts with this press, and a claimed press is stopped, so only this event needs the
  // method. The cancel goes to the finger that was there before, not to the new one.
  stage.emit('pointerdowncapture', Object.assign(event(2, handle), { stopPropagation() {} }));
  expect(isCancelled).toBe(true);
});
