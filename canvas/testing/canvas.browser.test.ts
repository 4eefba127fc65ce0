/*
 * Runs a whole `KCanvas` in a real browser, feeds it pointer and wheel events, and checks the
 * outcome through its public methods and the painted pixels. Every test starts with a fresh page
 * and canvas. The helpers `point` and `colorAt` take world coordinates and convert them with the
 * current view, so the same numbers still fit after a zoom.
 */
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import type { TextPicture } from '../commands/single-line-texts';
import { BitmapSizeLimit } from '../displays/bitmap/texture-size';
import type { Display } from '../displays/display';
import { PaintedMesh } from '../displays/painted-mesh';
import { KCanvas } from '../index';

const SIZE = 400;

let canvas: KCanvas;
let surface: HTMLCanvasElement;

beforeEach(async () => {
  surface = document.createElement('canvas');
  const page = document.createElement('div');
  page.style.cssText = `width: ${SIZE}px; height: ${SIZE}px`;
  page.append(surface);
  document.body.replaceChildren(page);
  // With a resolution of 1, a canvas pixel equals a CSS pixel. `colorAt` relies on this when it
  // reads at screen coordinates.
  canvas = new KCanvas({
    appConfig: { view: surface, width: SIZE, height: SIZE, resolution: 1 },
    viewportConfig: { worldWidth: 100, worldHeight: 100, fitOffsetRatio: 0 },
  });
  await canvas.ready;
  canvas.start();
});
afterEach(() => canvas.destroy());

/**
 * `toScreen` counts from the corner of the surface, but events count from the corner of the
 * window, hence the added offset. `more` is spread last, so a test can replace the pointer id or
 * make the finger a second one.
 */
function point(type: string, x: number, y: number, more: PointerEventInit = {}): void {
  const { left, top } = surface.getBoundingClientRect();
  const { x: clientX, y: clientY } = canvas.viewport.toScreen({ x, y });
  const at = { clientX: clientX + left, clientY: clientY + top };
  const init = { bubbles: true, pointerId: 1, pointerType: 'touch', isPrimary: true, ...at, ...more };
  surface.dispatchEvent(new PointerEvent(type, init));
}

function colorAt(x: number, y: number): number[] {
  // Rendering right before the copy shows the latest state. It also matters because a WebGL
  // drawing buffer may be emptied once the browser has presented it.
  canvas.render();
  const copy = new OffscreenCanvas(SIZE, SIZE).getContext('2d')!;
  copy.drawImage(surface, 0, 0);
  const screen = canvas.viewport.toScreen({ x, y });
  // Drops the alpha value and keeps red, green and blue.
  return [...copy.getImageData(screen.x, screen.y, 1, 1).data.slice(0, 3)];
}

test('a finger on the page draws a visible shape', () => {
  // An unusual colour, 254, 0, 2 in decimal, so that a match cannot come from some default red.
  canvas.updateDisplayConfig({ layerTag: '#fe0002', layerColor: '#fe0002' });
  canvas.updateEditMode('RECT');
  point('pointerdown', 20, 20);
  point('pointermove', 30, 35);
  point('pointermove', 60, 50);
  point('pointerup', 60, 50);
  const [drawn] = canvas.selected;
  // From 20, 20 to 60, 50 makes 40 by 30.
  expect(canvas.getDisplayJSON(drawn!)).toMatchObject({ type: 'RECT', width: 40, height: 30 });
  canvas.updateSelectedAttributes({ isFill: true });
  expect(colorAt(40, 35)).toEqual([254, 0, 2]);
  // One undo for the fill and one for the drawing.
  canvas.undo();
  canvas.undo();
  expect(colorAt(40, 35)).not.toEqual([254, 0, 2]);
});

test('new triangles are drawn also when they are as many as before', () => {
  const mesh = canvas.viewport.displayLayer.addChild(new PaintedMesh());
  mesh.setColor('#f00');
  // The four corners of a square as pairs of x and y, clockwise from the top left.
  const vertices = new Float32Array([0, 0, 60, 0, 60, 60, 0, 60]);
  const isRed = (x: number, y: number) => colorAt(x, y).join() === '255,0,0';
  // Both lists have three indices, so comparing lengths would miss the change. The first triangle
  // covers the upper right half with 45, 15; the second covers the lower left half with 15, 45.
  for (const [elements, isUpper] of [[[0, 1, 2], true] as const, [[0, 2, 3], false] as const]) {
    mesh.setShape({ vertices, elements: new Uint32Array(elements) });
    expect([isRed(45, 15), isRed(15, 45)]).toEqual([isUpper, !isUpper]);
  }
});

test('two fingers zoom and leave the selection alone; what the first one had begun is taken back', () => {
  const record = { type: 'RECT', x: 10, y: 10, width: 30, height: 30, isFill: true };
  const [display] = canvas.addDisplayToContainerByJSON([record]);
  const before = canvas.viewportScaled;
  const second = { pointerId: 2, isPrimary: false };
  point('pointerdown', 20, 20);
  point('pointerdown', 60, 60, second);
  expect(canvas.selected).toEqual([display]);
  point('pointermove', 80, 80, second);
  point('pointerup', 80, 80, second);
  point('pointerup', 20, 20);
  // The distance between the fingers grows from 40 to 60 along each axis, a factor of 1.5. The
  // limit of 1.4 leaves some room.
  expect(canvas.viewportScaled).toBeGreaterThan(before * 1.4);
  expect(canvas.getDisplayJSON(display!)).toMatchObject({ x: 10, y: 10 });
  // The display was added without being recorded, so any undo step here would stem from the first
  // finger.
  expect(canvas.canUndo).toBe(false);
});

test('a tap with two fingers works also after a finger was lifted unnoticed while the phone slept', () => {
  const heard: string[] = [];
  canvas.viewport.on('TWO_FINGER_TAP' as never, () => heard.push('tap'));
  // This finger never gets a `pointerup`.
  point('pointerdown', 20, 20);
  // Both fingers go down before either is lifted. Pointer 2 is primary, which for touch means that
  // no other finger was down, so pointer 1 must be gone.
  for (const type of ['pointerdown', 'pointerup']) {
    point(type, 50, 50, { pointerId: 2 });
    point(type, 70, 50, { pointerId: 3, isPrimary: false });
  }
  expect(heard).toEqual(['tap']);
});

test('the nodes of a path are visible, and a finger moves them', () => {
  const record = { type: 'PATH', x: 20, y: 20, dPath: 'M0,0H40V40H0Z' };
  const [display] = canvas.addDisplayToContainerByJSON([record]);
  canvas.updateSubEditMode('VECTOR_EDITOR', { display: display!.id });
  const NODE = [38, 97, 241];
  // The corner of the path lies at 20 + 40 = 60 on both axes, and its node is white before it is
  // touched.
  expect(colorAt(60, 60)).toEqual([255, 255, 255]);
  point('pointerdown', 60, 60);
  point('pointermove', 70, 70);
  point('pointermove', 80, 75);
  point('pointerup', 80, 75);
  expect(colorAt(80, 75)).toEqual(NODE);
  // The white node has left its old place.
  expect(colorAt(60, 60)).not.toEqual([255, 255, 255]);
  canvas.onEsc();
  expect(colorAt(80, 75)).not.toEqual(NODE);
  // The corner moved to 80, 75 while the path still starts at 20, 20, which leaves 60 by 55.
  expect(canvas.exportSelectedJSON()).toMatchObject([{ type: 'PATH', width: 60, height: 55 }]);
});

test('the lines of a text that is too long for one picture are as long as the text', () => {
  BitmapSizeLimit.maxSize = 400;
  // The limit is static and would reach into later tests, so it is reset even if this one fails.
  onTestFinished(() => {
    BitmapSizeLimit.maxSize = undefined;
  });
  const [text] = canvas.addDisplayToContainerByJSON([{ type: 'TEXT', text: 'HELLO', x: 10, y: 10 }]);
  canvas.selected = [text!];
  const [{ imageData, ...picture }] = canvas.textScreenShotToSingleLine() as [TextPicture];
  const { width, height } = imageData!;
  // A diagonal through the picture, inset by the padding at both ends.
  const path = `M${picture.padding},${picture.padding}L${width - picture.padding},${height - picture.padding}`;
  const [line] = canvas.addSingleLineTextToVp([{ ...picture, path }]);
  const rightOf = (display: Display) => canvas.getDisplayRealBounds(display).bottomRight.x;
  // The picture is exactly as wide as the limit, so the limit did take effect.
  expect(width).toBe(400);
  // With 0 digits, the two right edges may differ by less than half a unit.
  expect(rightOf(line!)).toBeCloseTo(rightOf(text!), 0);
});

test('a picture that still loads is saved, and comes back with undo and redo, as large as it will be', async () => {
  const picture = (width: number, height: number) =>
    Object.assign(document.createElement('canvas'), { width, height }).toDataURL();
  // Looks the display up on each call, since undo and import may put another object in its place.
  const settledSize = async () => {
    const [display] = canvas.getViewportDisplayObjects();
    await display!.asyncRenderComputeTask();
    const { width, height } = canvas.getDisplayJSON(display!) as unknown as { width: number; height: number };
    return [width, height];
  };
  const record = { type: 'BITMAP', id: 'photo', base64: picture(20, 10), width: 40, height: 30 };
  canvas.recordOperationLog(canvas.addDisplayToContainerByJSON([record]));
  // Exported before the picture is awaited, so the project has to hold the right size already.
  const added = { project: canvas.exportCanvasProjectJSON(), size: [40, 30] };
  expect(await settledSize()).toEqual(added.size);
  canvas.updateSelectedAttributes({ base64: picture(10, 50) }, ['photo']);
  // The scale of the first picture is kept: 40 / 20 = 2 and 30 / 10 = 3. The new one of 10 by 50
  // therefore becomes 20 by 150.
  const replaced = { project: canvas.exportCanvasProjectJSON(), size: [20, 150] };
  expect(await settledSize()).toEqual(replaced.size);

  canvas.undo();
  expect(await settledSize()).toEqual(added.size);
  // Undoing an unrelated change must not bring back a size from the time of loading.
  canvas.updateSelectedAttributes({ x: 5 }, ['photo']);
  canvas.undo();
  expect(await settledSize()).toEqual(added.size);
  for (const { project, size } of [added, replaced]) {
    canvas.removeElements('all');
    canvas.importCanvasProjectJSON(project);
    expect(await settledSize()).toEqual(size);
  }
});

test.each([
  [undefined, true],
  [true, false],
])(
  'with wheelOnView %s the wheel moves the view over a button above the surface: %s',
  (wheelOnView, isMoved) => {
    // The button is a sibling of the surface, not a child, so its wheel events do not bubble
    // through the surface.
    const view = document.createElement('canvas');
    const button = document.createElement('button');
    const list = document.createElement('ul');
    // Too low for its two entries, so the list can scroll and keeps the wheel for itself.
    list.style.cssText = 'height: 10px; overflow: auto';
    list.innerHTML = '<li>1</li><li>2</li>';
    const page = document.createElement('div');
    page.append(view, button, list);
    document.body.replaceChildren(page);
    const viewportConfig = { worldWidth: 100, worldHeight: 100, wheelOnView };
    const other = new KCanvas({ appConfig: { view, width: SIZE, height: SIZE }, viewportConfig });
    onTestFinished(() => other.destroy());
    const { left, top } = view.getBoundingClientRect();
    const turnWheel = (target: Element) => {
      const before = other.viewport.toScreen({ x: 0, y: 0 }).y;
      // All targets get the same position over the surface, so only the element that receives the
      // event makes the difference.
      const at = { clientX: left + 5, clientY: top + 5 };
      target.dispatchEvent(new WheelEvent('wheel', { bubbles: true, cancelable: true, deltaY: 30, ...at }));
      return before !== other.viewport.toScreen({ x: 0, y: 0 }).y;
    };
    // Each call compares the view with its own starting point, so an earlier move does not affect
    // the later results.
    expect([view, button, list.firstElementChild!, document.body].map(turnWheel)).toEqual([
      true,
      isMoved,
      false,
      false,
    ]);
  },
);
