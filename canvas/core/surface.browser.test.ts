/*
 * Runs real canvases in a browser and checks what they paint, mostly by reading pixels back, while
 * contexts get lost, canvases are emptied or share a context, pages change size and bed photos
 * load. Before each test, a page element of 200 by 200 pixels gets a new canvas whose world of 100
 * by 100 holds one inverted red picture. The helpers read the module variables `canvas` and
 * `page`, so they act on the canvas of the current test. Further canvases are opened by the tests
 * themselves, which also destroy them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BitmapDisplay } from '../displays/bitmap/bitmap-display';
import { KCanvas } from '../index';
import { watchCanvases } from '../testing/canvas-memory';

const SIZE = 200;
/** Inverted red. The colour that an effect has painted has to be restored, too. */
const CYAN = [0, 255, 255];
/** The four bytes of a pixel. */
const RED = 0xff0000ff;
let canvas: KCanvas;
let page: HTMLElement;

/**
 * Takes a point of the world and gives its red, green and blue, without alpha. Rendering and
 * copying happen in one go, as a WebGL canvas need not keep its pixels once the browser has shown
 * them. At resolution 1, screen positions are also pixels of the copy: with the world fitted into
 * 200 pixels, (20, 20) is read at (40, 40).
 */
function colorAt(x: number, y: number): number[] {
  canvas.render();
  const copy = new OffscreenCanvas(SIZE, SIZE).getContext('2d')!;
  copy.drawImage(canvas.view!, 0, 0);
  const screen = canvas.viewport.toScreen({ x, y });
  return [...copy.getImageData(screen.x, screen.y, 1, 1).data.slice(0, 3)];
}

/**
 * Only the width is set, so the height stays at 150, the default of a canvas element. At the scale
 * 0.3 the standard picture covers 90 by 45 of the world, which leaves the part below y = 50 free
 * for other displays.
 */
function redPicture(width = 300): string {
  const picture = document.createElement('canvas');
  picture.width = width;
  const painter = picture.getContext('2d')!;
  painter.fillStyle = '#f00';
  painter.fillRect(0, 0, picture.width, picture.height);
  return picture.toDataURL();
}

/** The canvas restores the context after a while, unless the test does so sooner. */
function loseContext(view = canvas.view!) {
  // Fetched before the loss, because a lost context gives out no extensions. `getContext` returns
  // the context that the renderer already uses.
  const loss = (view.getContext('webgl2') as WebGL2RenderingContext).getExtension('WEBGL_lose_context')!;
  const when = (event: string) =>
    new Promise((resolve) => view.addEventListener(event, resolve, { once: true }));
  // Both promises listen before the context is lost, so neither event can be missed.
  const lost = when('webglcontextlost');
  const restored = when('webglcontextrestored');
  loss.loseContext();
  // The context can only be restored after the event has ended.
  return { restored, restore: () => lost.then(() => setTimeout(() => loss.restoreContext())) };
}

beforeEach(async () => {
  page = document.createElement('div');
  page.style.cssText = `width: ${SIZE}px; height: ${SIZE}px`;
  const view = document.createElement('canvas');
  page.append(view);
  // The page has to be in the document before the canvas is made: outside of it an element
  // measures 0, and the surface would fall back to 800 by 600.
  document.body.replaceChildren(page);
  canvas = new KCanvas({
    appConfig: { view, resizeTo: page, resolution: 1 },
    viewportConfig: { worldWidth: 100, worldHeight: 100, fitOffsetRatio: 0 },
  });
  await canvas.ready;
  canvas.start();
  const record = {
    type: 'BITMAP',
    base64: redPicture(),
    colorInverted: true,
    x: 0,
    y: 0,
    scale: { x: 0.3, y: 0.3 },
  };
  const [picture] = canvas.addDisplayToContainerByJSON([record]) as unknown as { ready: Promise<void> }[];
  // Until then the picture may not be painted, and the first colour read could be that of the
  // background.
  await picture!.ready;
});
afterEach(() => canvas.destroy());

test('pictures come back after a stop, and after the graphics context was lost', async () => {
  expect(colorAt(20, 20)).toEqual(CYAN);
  // Stopping unloads the sprites' textures, so the next frame has to upload them again.
  canvas.stop();
  canvas.start();
  expect(colorAt(20, 20)).toEqual(CYAN);

  // `restore` isn't called here: it is left to the surface's own timer to bring the context back,
  // 3 seconds after the loss.
  await loseContext().restored;
  expect(colorAt(20, 20)).toEqual(CYAN);
});

test('pictures, effects and gradients come back after a phone has emptied all canvases', async () => {
  const phone = watchCanvases();
  const [picture] = canvas.getViewportDisplayObjects() as BitmapDisplay[];
  picture!.setImageAttrs({ isGray: true });
  // Both stops have the same colour, so the gradient is 0xff8800, or 255, 136, 0, wherever it is
  // sampled.
  const stops = [0, 1].map((offset) => ({ offset, color: 0xff8800, alpha: 1 }));
  const fill = { visible: true, paintType: 'gradient', gradient: { type: 'linear', stops } } as const;
  // Of an animated picture, the first frame is kept on a canvas.
  const base64 = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAAAAAAALAAAAAABAAEAAAIBRAA7';
  canvas.updateDisplayConfig({ viewType: 'print' });
  canvas.addDisplayToContainerByJSON([
    { type: 'RECT', x: 0, y: 50, width: 40, height: 40, fill },
    { type: 'BITMAP', x: 50, y: 50, scale: { x: 40, y: 40 }, base64 },
  ]);
  const made = await canvas.getCanvasData();
  // One point in each display: the first picture, the rectangle (0 to 40 across, 50 to 90 down)
  // and the animated picture, whose single pixel is scaled to 40 by 40 from (50, 50).
  const shown = () => [colorAt(20, 20), colorAt(20, 70), colorAt(70, 70)];
  const before = shown();
  // The grey picture is left out here. Its colour only has to be the same again at the end.
  expect(before.slice(1)).toEqual([
    [255, 136, 0],
    [0, 0, 0],
  ]);
  // The first round keeps the context and compares the data of the job. The second one loses the
  // context as well, and compares what is on the screen.
  phone.empty();
  expect(await canvas.getCanvasData()).toEqual(made);

  phone.empty();
  const { restore, restored } = loseContext();
  await restore();
  await restored;
  // Polled, as the pictures may need some time after the context is back.
  await expect.poll(shown).toEqual(before);
});

test("phones' graphics cards find each pixel of a large photo, with and without effects", async () => {
  // Has to be in place before the canvas is made, because only shader sources handed over from now
  // on are recorded.
  const compile = vi.spyOn(WebGL2RenderingContext.prototype, 'shaderSource');
  const other = new KCanvas({ viewportConfig: { worldWidth: 100, worldHeight: 100 } });
  await other.ready;
  const [picture] = other.addDisplayToContainerByJSON([
    { type: 'BITMAP', base64: redPicture(), filterList: ['dot'] },
  ]);
  await picture!.asyncRenderComputeTask();
  // Starting draws a frame at once, which needs the batch shader. The shader of the dots is needed
  // for the effect.
  other.start();
  const sources = compile.mock.calls.map(([, source]) => source);
  for (const name of ['batch', 'dot-filter']) {
    // If no such shader was compiled, `fragment` is undefined and the expectation fails, too.
    const fragment = sources.find((source) => source.includes(`${name}-fragment`));
    expect(fragment).toContain('precision highp float');
  }
  other.destroy();
  compile.mockRestore();
});

test('a picture made of dots shows as many of them as the machine makes', async () => {
  canvas.removeElements('all');
  const grey = document.createElement('canvas');
  [grey.width, grey.height] = [100, 100];
  const painter = grey.getContext('2d')!;
  painter.fillStyle = '#808080';
  painter.fillRect(0, 0, 100, 100);
  const record = { type: 'BITMAP', base64: grey.toDataURL(), x: 0, y: 0, filterList: ['dot'] };
  const [picture] = canvas.addDisplayToContainerByJSON([record]);
  await picture!.asyncRenderComputeTask();
  // Counts how often a row changes between dark and light. The comparisons with 128 bind tighter
  // than `!==`: the levels 0, 255, 255, 0 give 2, one at the second and one at the last.
  const edgesOf = (levels: number[]) =>
    levels.filter((level, at) => at > 0 && level > 128 !== levels[at - 1]! > 128).length;
  const [job] = await canvas.getCanvasData();
  const { data } = job!.imageData!;
  // The red bytes of the first 90 pixels in row 20 of a picture that is 100 pixels wide.
  const made = edgesOf(Array.from({ length: 90 }, (_, x) => data[4 * (20 * 100 + x)]!));
  // The same 90 units of the world in steps of a half, which is one screen pixel each. At y = 20.5
  // the samples run through the middle of row 20.
  const shown = edgesOf(Array.from({ length: 180 }, (_, x) => colorAt(x / 2, 20.5)[0]!));
  // Without this, two blank rows with 0 edges each would pass the comparison below.
  expect(made).toBeGreaterThan(20);
  expect(Math.abs(shown - made)).toBeLessThan(3);
});

test('no job is made of blank pictures while the graphics context is lost', async () => {
  const { restore } = loseContext();
  // This call can't wait, so it gives nothing instead of a blank picture. `getCanvasData` does
  // wait for the context.
  expect(canvas.getDisplayRenderData(canvas.getViewportDisplayObjects()[0]!)).toBeUndefined();
  // Not awaited yet, so that the job is requested during the loss and the restoring happens while
  // it waits.
  const reading = canvas.getCanvasData();
  await restore();
  const [picture] = await reading;
  expect([...picture!.imageData!.data.slice(0, 4)]).toEqual([...CYAN, 255]);
});

test('canvases that share a graphics context give a job their own pictures, also if it was lost at first', async () => {
  const view = document.createElement('canvas');
  const viewportConfig = { worldWidth: 100, worldHeight: 100 };
  const red = { layerTag: '#ff0000', layerColor: '#ff0000', isFill: true };
  const openCanvas = async () => {
    const opened = new KCanvas({ appConfig: { view }, viewportConfig, shareContext: true });
    await opened.ready;
    opened.addDisplayToContainerByJSON([{ type: 'CIRCLE', width: 20, height: 20, ...red }]);
    return opened;
  };
  const first = await openCanvas();
  const cornerAndMiddle = async (one: KCanvas) => {
    // The circle doesn't reach the corner of its box, so the first pixel stays transparent, and
    // the middle one is red.
    const { imgData, oWidth = 0, oHeight = 0 } = (await one.getCanvasData())[0]!;
    // One number for each pixel. Little-endian machines read the bytes 255, 0, 0, 255 as
    // 0xff0000ff, which is `RED`.
    const pixels = new Uint32Array((imgData as Uint8ClampedArray).buffer);
    // Half the rows and then half a row: for 20 by 20 this is 20 * 21 / 2 = 210, so column 10 of
    // row 10. Both sizes have to be even for that.
    return [pixels[0], pixels[(oWidth * (oHeight + 1)) / 2]];
  };
  // Whatever is first painted without a context must not stay blank, and opening another canvas must not hang.
  const { restore, restored } = loseContext(view);
  first.start();
  // Must not be awaited before `restore`: the new surface waits for the restored event before it
  // makes its renderer.
  const opening = openCanvas();
  await restore();
  await restored;
  const second = await opening;
  // Goes back to the first canvas at the end, to show that the second one has not spoilt its state
  // in the shared context.
  for (const one of [first, second, first]) {
    first.render();
    expect(await cornerAndMiddle(one)).toEqual([0, RED]);
  }
  // The view and its context have to survive this, as the second canvas still uses them.
  first.destroy();
  expect(await cornerAndMiddle(second)).toEqual([0, RED]);
  second.destroy();
});

test('of several canvases in one element, only the visible one gets its size and its pointers', async () => {
  const view = document.createElement('canvas');
  page.replaceChildren(view);
  const square = { type: 'RECT', x: 10, y: 10, width: 50, height: 50, isFill: true };
  const openCanvas = async () => {
    const appConfig = { view, resizeTo: page, resolution: 1 };
    const opened = new KCanvas({
      appConfig,
      viewportConfig: { worldWidth: 100, worldHeight: 100 },
      shareContext: true,
    });
    await opened.ready;
    opened.addDisplayToContainerByJSON([square], { autoSelected: false });
    return opened;
  };
  const [first, second] = [await openCanvas(), await openCanvas()];
  first.start();
  first.stop();
  second.start();
  // Both canvases observe the page, but the first one only notes the change, because the second
  // one draws.
  page.style.width = '300px';
  await expect.poll(() => second.viewport.screenWidth).toBe(300);

  const { left, top } = view.getBoundingClientRect();
  // Taps at (30, 30) in the world of the given canvas, which is inside the square, and gives the
  // number of selected displays in both canvases.
  const tap = (one: KCanvas) => {
    const { x, y } = one.viewport.toScreen({ x: 30, y: 30 });
    const at = { clientX: left + x, clientY: top + y, pointerId: 1, isPrimary: true, bubbles: true };
    for (const type of ['pointerdown', 'pointerup']) view.dispatchEvent(new PointerEvent(type, at));
    return [first.selected.length, second.selected.length];
  };
  expect(tap(second)).toEqual([0, 1]);
  second.stop();
  first.start();
  // Not polled: `start` catches up on the missed change before it returns.
  expect(first.viewport.screenWidth).toBe(300);
  // The second canvas keeps its selection from before. Only the first one has reacted to this tap.
  expect(tap(first)).toEqual([1, 1]);

  // The size without the host's insets stays.
  first.resizeCanvas({ lw: 0, rw: 50, th: 0, bh: 0 });
  first.stop();
  first.start();
  // 300 less the inset of 50. Starting again follows only a missed change of the page, and there
  // was none.
  expect(first.viewport.screenWidth).toBe(250);
  first.destroy();
  second.destroy();
});

test('the view keeps its place when the canvas is hidden and shown, resized and turned', async () => {
  const { viewport } = canvas;
  const resizeTo = async (width: number, height: number) => {
    page.style.width = `${width}px`;
    page.style.height = `${height}px`;
    await expect.poll(() => [viewport.screenWidth, viewport.screenHeight]).toEqual([width, height]);
  };
  // The user hasn't moved the view, so the whole world fits.
  await resizeTo(100, 200);
  // The narrower side decides: 100 pixels for a world of 100.
  expect(viewport.zoom).toBe(1);

  canvas.setZoom(4);
  viewport.updatePosition(-100, -60);
  const seen = () => {
    const { x, y } = canvas.getViewCenter();
    return [viewport.zoom, Math.round(x), Math.round(y)];
  };
  const before = seen();
  await resizeTo(200, 100);
  expect(seen()).toEqual(before);
  page.style.display = 'none';
  // Gives the observer time to report the hidden element. There is nothing to poll for, as nothing
  // may change.
  await new Promise((resolve) => setTimeout(resolve, 50));
  page.style.display = '';
  await resizeTo(100, 200);
  expect(seen()).toEqual(before);
  // Back at the size where the view was moved, the exact position has to return, not just the
  // rounded centre.
  expect([viewport.x, viewport.y]).toEqual([-100, -60]);
});

test('a second canvas on the page has its own pointers, and outlives the first one', async () => {
  const view = document.createElement('canvas');
  document.body.append(view);
  const other = new KCanvas({
    appConfig: { view, width: SIZE, height: SIZE, resolution: 1 },
    viewportConfig: { worldWidth: 100, worldHeight: 100, fitOffsetRatio: 0 },
  });
  await other.ready;
  other.start();
  const drag = (surface: HTMLCanvasElement) => {
    const { left, top } = surface.getBoundingClientRect();
    for (const [type, at] of [
      ['down', 20],
      ['move', 60],
      ['move', 120],
      ['up', 120],
    ] as const) {
      const point = { clientX: left + at, clientY: top + at, pointerId: 1, pointerType: 'mouse' };
      surface.dispatchEvent(new PointerEvent(`pointer${type}`, { bubbles: true, isPrimary: true, ...point }));
    }
  };
  const count = (of: KCanvas) => of.getViewportDisplayObjects().length;
  canvas.updateEditMode('RECT');
  other.updateEditMode('RECT');
  drag(view);
  // Both are in the mode for drawing rectangles, but the first one still has only its picture. The
  // other one has its first rectangle.
  expect([count(canvas), count(other)]).toEqual([1, 1]);
  canvas.destroy();
  drag(view);
  expect(count(other)).toBe(2);
  other.destroy();
});

test('a photo of the bed shows that is larger than the graphics card takes', async () => {
  const photo = new Image();
  photo.src = redPicture(20_000);
  await photo.decode();
  canvas.removeElements('all');
  // Grid lines could otherwise run through the sampled point.
  canvas.gridVisible = false;
  canvas.updateBackdrop({ width: 100, height: 100 }, photo);
  expect(colorAt(50, 50)).toEqual([255, 0, 0]);
  canvas.destroyBackdrop();
});

test('a photo of the bed lies in its corner of the work area, below the design', async () => {
  const photo = new Image();
  photo.src = redPicture();
  await photo.decode();
  canvas.removeElements('all');
  const shown: boolean[] = [];
  canvas.on('UPDATE_BACKDROP_RESULT', (isShown) => shown.push(isShown));
  canvas.gridVisible = false;
  // Turned by 90 degrees, 60 by 40 takes up 40 by 60. In the bottom right corner this is 60 to 100
  // across and 40 to 100 down, so (70, 50) is inside, (50, 50) is left of it and (70, 30) above.
  canvas.updateBackdrop({ align: 'bottomRight', width: 60, height: 40, angle: 90 }, photo);
  expect(colorAt(70, 50)).toEqual([255, 0, 0]);
  expect(colorAt(50, 50)).toEqual([255, 255, 255]);
  expect(colorAt(70, 30)).toEqual([255, 255, 255]);
  // The size is the one before turning.
  expect(canvas.viewport.backgroundImageData).toMatchObject({ width: 60, height: 40 });

  const area = canvas.getSelectAreaViewport({ start: { x: 0, y: 0 }, end: { x: 100, y: 100 } });
  expect(area?.width).toBe(100);
  canvas.hideBackground();
  expect(colorAt(70, 50)).toEqual([255, 255, 255]);
  canvas.updateBackdrop();
  canvas.destroyBackdrop();
  canvas.updateBackdrop();
  // One entry for each update: with a photo, again after hiding, and false once the photo is
  // destroyed. Hiding and destroying report nothing themselves.
  expect(shown).toEqual([true, true, false]);
});

test('a photo of the bed that is still loading takes its own size and its corner later', async () => {
  const photo = new Image();
  photo.src = redPicture(51);
  canvas.removeElements('all');
  canvas.gridVisible = false;
  canvas.updateBackdrop({ align: 'bottomRight' }, photo);
  // The photo is 51 wide, so at the right edge it begins at 49: 60 is inside and 40 is not.
  await expect.poll(() => colorAt(60, 60)).toEqual([255, 0, 0]);
  expect(colorAt(40, 60)).toEqual([255, 255, 255]);

  const next = new Image();
  next.src = redPicture(52);
  canvas.updateBackdrop({ align: 'bottomRight' }, next);
  // Changes the placement without naming a photo while the next one may still be loading. The
  // later placement has to win: at its own width of 52 in the bottom right corner, the photo would
  // never reach (10, 10).
  canvas.updateBackdrop({ align: 'topLeft', width: 20, height: 20 });
  await next.decode();
  await expect.poll(() => colorAt(10, 10)).toEqual([255, 0, 0]);
  canvas.destroyBackdrop();
});
