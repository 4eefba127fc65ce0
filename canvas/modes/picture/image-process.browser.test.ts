/*
 * Runs the picture editor in a real browser, through the public calls of a canvas, and judges it
 * by the pixels of the working picture and by the records of the design. A test opens a
 * two-coloured photo with open(), sends presses with drag(), waits with settled() until the editor
 * is unlocked, and then compares pixels() or records(). The variable canvas is shared: open() sets
 * it, the helpers read it, and it is destroyed after each test. Two histories are in play, that of
 * the editor while it is open and that of the design after a save.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PointerInput } from '../../core/pointer-input';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { KCanvas } from '../../k-canvas';
import { loadPathGeometryKit } from '../../kit/path-kit';
import { watchCanvases } from '../../testing/canvas-memory';
import '../../displays/all-displays';

/**
 * The photo has 400 × 300 pixels, so it fits this work area at a scale of 1. The coordinates in
 * the tests rest on that: with another size here, a world point would no longer be the picture's
 * pixel of the same numbers.
 */
const WORLD = { worldWidth: 400, worldHeight: 300 };
let canvas: KCanvas;

/** Blue on the left, red on the right. */
function photo(width = 400): string {
  // With a larger width only the first 400 columns are painted and the rest stays transparent. The
  // tests with 4000 columns need this, as a save trims the empty part away.
  const surface = Object.assign(document.createElement('canvas'), { width, height: 300 });
  const context = surface.getContext('2d')!;
  context.fillStyle = 'rgb(0, 0, 200)';
  context.fillRect(0, 0, 400, 300);
  context.fillStyle = 'rgb(200, 0, 0)';
  context.fillRect(200, 0, 200, 300);
  return surface.toDataURL();
}

/**
 * The photo is placed at half a millimetre per pixel (200 / 400), so sizes in the saved records
 * are half of those in pixels. The record is spread last and can override the place as well as the
 * base64 text. The canvas is assigned before anything can fail, so it is destroyed afterwards even
 * if opening is rejected.
 */
async function open(imageProcessConfig?: Record<string, unknown>, record = {}) {
  canvas = new KCanvas({ appConfig: { width: 800, height: 600 }, viewportConfig: WORLD, imageProcessConfig });
  const base64 = photo();
  const place = { x: 50, y: 60, width: 200, height: 150 };
  const displays = canvas.addDisplayToContainerByJSON([
    { type: 'BITMAP', id: 'photo', base64, ...place, ...record },
  ]);
  await (displays[0] as BitmapDisplay).ready;
  canvas.recordOperationLog(displays, { needRecord: false });
  canvas.selected = displays;
  await canvas.processImage();
}

const input = (x: number, y: number): PointerInput => {
  // The photo fills the work area: a pixel is a millimetre.
  const world = { x, y };
  const flags = { shiftKey: false, ctrlKey: false, altKey: false, metaKey: false };
  const hand = { phase: 'move', pointerId: 1, pointerType: 'mouse', button: 0 } as const;
  // The screen point follows from the viewport of the shared canvas at the time of the call, so an
  // input has to be made after a zoom, and not before it.
  return { ...hand, ...flags, world, screen: canvas.viewport.toScreen(world) };
};
/**
 * With one point there are no moves and the release happens where the press was, which makes it a
 * tap. The magic wand tests use it that way.
 */
function drag(...points: [number, number][]) {
  const [first, ...others] = points.map(([x, y]) => input(x, y));
  const send = (phase: PointerInput['phase'], at: PointerInput) =>
    canvas.input.handlePointer({ ...at, phase });
  send('down', first!);
  for (const at of others) send('move', at);
  send('up', others.at(-1) ?? first!);
}
/**
 * A press that comes while the editor is locked is ignored, and so are undo and redo. Without this
 * wait, the next action of a test could silently do nothing.
 */
const settled = (editor = canvas) => vi.waitFor(() => expect(editor.imageProcess!.locking).toBe(false));
const dataOf = () => {
  const { context, surface } = canvas.imageProcess!.picture;
  return context.getImageData(0, 0, surface.width, surface.height);
};
/** Comparing them one by one takes seconds. */
const pixels = () => {
  const { width, height, data } = dataOf();
  // Folds the pixels, each read as one 32-bit number, into a single sum. The factor makes the
  // order count, so the same pixels in other places give another sum, and the bitwise OR keeps the
  // result within 32 bits.
  const sum = new Uint32Array(data.buffer).reduce((hash, pixel) => (Math.imul(hash, 31) + pixel) | 0, 0);
  // The picture's x belongs to the state, since a crop moves the picture and an undo has to move
  // it back.
  return { width, height, x: canvas.imageProcess!.picture.x, sum };
};
const pixelAt = (x: number, y: number) => {
  const { width, data } = dataOf();
  return [...data.slice(4 * (y * width + x), 4 * (y * width + x + 1))];
};
const alphaAt = (x: number, y: number) => pixelAt(x, y)[3];
const records = () => canvas.getMultiDisplayJSON('all', { texture: true });
/** A step that leaves the whole picture. */
const cropNothing = async (editor = canvas) => {
  // The confirmed crop counts as a step, so the picture is no longer untouched and a save has to
  // build a result from its pixels.
  editor.updateImageProcessTool('cutter');
  editor.updateImageProcessRadio('free');
  editor.confirmImageProcessTool();
  await settled(editor);
};
/**
 * Looks the display up at each call instead of keeping a reference, as an undo or redo of the
 * design may put another object in its place.
 */
const photoIsThere = () => (canvas.getViewportDisplayObjects()[0] as BitmapDisplay).ready;

beforeAll(loadPathGeometryKit);
beforeEach(() => {
  // Some tests make a step or a load fail on purpose. Unexpected errors are silenced too, so
  // remove this line when you look for the cause of a failure.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
// One test ends the canvas itself, so destroying it a second time must do no harm.
afterEach(() => canvas.destroy());

/**
 * Plays the store of a host. The first image gets key 1, and that key takes the place of the
 * pixels in the history record. It is not emptied between tests, so keys are not used twice.
 */
const kept = new Map<number, ImageData>();
const save = (image: ImageData) => {
  kept.set(kept.size + 1, image);
  return kept.size;
};
// The third host rejects each save and returns nothing on a load. The steps must still come back
// with the same pixels, so the expectations are the same in the three cases.
test.each([
  ['here', undefined],
  ['by the host', { enabled: true, saveImageData: save, loadImageData: (key: number) => kept.get(key) }],
  ['by a host that fails', { enabled: true, saveImageData: () => Promise.reject(), loadImageData: () => {} }],
])('a photo is erased, cleared and cropped; steps kept %s come back and forth', async (_, asyncMode) => {
  await open({ asyncMode });
  const before = records();
  const states = [pixels()];
  const step = async (work: () => void) => {
    work();
    await settled();
    states.push(pixels());
  };
  canvas.updateImageProcessTool('eraser', { size: 20 });
  await step(() => drag([50, 50], [80, 50], [110, 50], [150, 50]));
  // The stroke has a radius of 10 around y = 50, so it clears down to about y = 60: the pixel at
  // 50 is gone and the one at 65 is untouched.
  expect([alphaAt(100, 50), alphaAt(100, 65)]).toEqual([0, 255]);
  canvas.updateImageProcessTool('magicWand', { aberration: 30 });
  await step(() => drag([300, 100]));
  // The tap at (300, 100) clears the red half down to its last row. Blue differs from red by 200
  // in two channels, far more than 30, so it stays.
  expect([alphaAt(300, 299), alphaAt(100, 200)]).toEqual([0, 255]);
  canvas.updateImageProcessTool('cutter');
  // Drawn from the bottom right to the top left, to check that the corners are put in order. The
  // box spans 60 to 160 and 30 to 250; the next drag pulls its top edge up to 20, which gives 100
  // × 230 pixels.
  drag([160, 250], [60, 30]);
  // Dragging an edge of the box by its handle is no step of the design.
  drag([110, 30], [110, 25], [110, 20]);
  // This is the stack of the design. The two steps made so far are in the editor's own stack.
  expect(canvas.operationStack.undoStack).toEqual([]);
  await step(() => canvas.confirmImageProcessTool());
  expect(pixels()).toMatchObject({ width: 100, height: 230, x: 60 });

  // There are four states and three steps. The last state is on the screen already, so the way
  // back starts with the one before it.
  for (const state of states.slice(0, -1).reverse()) {
    canvas.undo();
    await settled();
    expect(pixels()).toEqual(state);
  }
  expect(canvas.canUndo).toBe(false);
  for (const state of states.slice(1)) {
    canvas.redo();
    await settled();
    expect(pixels()).toEqual(state);
  }

  await canvas.saveImageProcess();
  const after = records();
  // 100 × 230 pixels at half a millimetre give 50 × 115. The result takes the photo's old corner:
  // had the crop kept its place in the design, x would be 50 + 60 × 0.5 = 80.
  expect(after).toMatchObject([{ id: 'photo', x: 50, y: 60, width: 50, height: 115 }]);
  // The editor is closed now, so this undo belongs to the design and takes back the whole edit at
  // once.
  canvas.undo();
  await photoIsThere();
  expect(records()).toEqual(before);
  canvas.redo();
  await photoIsThere();
  expect(records()).toEqual(after);
});

test('a photo stays as it was edited when a phone empties its canvas meanwhile', async () => {
  await open();
  canvas.updateImageProcessTool('eraser', { size: 20 });
  drag([50, 50], [80, 50], [110, 50], [150, 50]);
  const edited = pixels();
  const { surface, context } = canvas.imageProcess!.picture;
  const empty = () => context.clearRect(0, 0, surface.width, surface.height);
  empty();
  // The pixels are compared right after the event, with no wait. That works as the step is kept in
  // memory here and is drawn back at once; a locked editor would skip the repaint.
  canvas.view!.dispatchEvent(new Event('webglcontextrestored'));
  expect(pixels()).toEqual(edited);
  // Saved before the graphics context is back.
  empty();
  // A blank surface would count as fully erased and give no display. The save has to repaint it
  // from the last step by itself, as no event comes this time.
  expect((await canvas.saveImageProcess())?.display).toBeDefined();
});

test.each([0.37, 0.675, 1.1, 1.37])(
  'a square crop is as large as the photo allows, at any zoom: %d',
  async (zoom) => {
    await open();
    canvas.setZoom(zoom);
    canvas.updateImageProcessTool('cutter');
    canvas.updateImageProcessRadio('1:1');
    canvas.confirmImageProcessTool();
    // The height of 300 limits the square, and centring leaves (400 - 300) / 2 = 50 on the left.
    // The odd zooms are there because a box measured on the screen could lose a pixel to rounding
    // on its way back.
    expect(pixels()).toMatchObject({ width: 300, height: 300, x: 50 });
  },
);

test.each([1, 2, 3])(
  'whatever a user does, each undo and redo leads to the pixels that were there (%i)',
  async (seed) => {
    await open();
    let state = seed;
    // A small generator with a fixed seed instead of Math.random, so a failing run can be
    // repeated. It returns whole numbers from 0 to sides - 1. Adding, removing or reordering steps
    // changes what each seed does.
    const roll = (sides: number) => {
      state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
      return Math.floor((state / 2 ** 32) * sides);
    };
    const point = (): [number, number] => [roll(400), roll(300)];
    const steps = {
      erase: () => canvas.updateImageProcessTool('eraser', { size: 5 + roll(60) }),
      clear: () => canvas.updateImageProcessTool('magicWand', { aberration: roll(90) }),
      crop: () => canvas.updateImageProcessTool('cutter'),
      ratio: () => canvas.updateImageProcessRadio(['free', '1:1', '4:3'][roll(3)]),
      // Confirms in one case of three, so that crop boxes are often still open when the next step
      // comes.
      confirm: () => roll(3) === 0 && canvas.confirmImageProcessTool(),
      drag: () => drag(point(), point(), point(), point()),
      'drag again': () => drag(point(), point(), point(), point()),
      'drag, undone under way': () => {
        // The undo cancels the press before it steps back, so the release that follows finds no
        // press and must not record a stroke.
        canvas.input.handlePointer({ ...input(...point()), phase: 'down' });
        canvas.undo();
        canvas.input.handlePointer({ ...input(...point()), phase: 'up' });
      },
      delete: () => canvas.removeSelected(),
      undo: () => canvas.undo(),
      'undo again': () => canvas.undo(),
      redo: () => canvas.redo(),
    };
    // The keys are the history records themselves, compared by identity. Two steps with equal
    // pixels are still separate entries.
    const states = new Map<unknown, unknown>();
    const done: string[] = [];
    for (let count = 0; count < 80; count++) {
      const [name, run] = Object.entries(steps)[roll(Object.keys(steps).length)]!;
      done.push(name);
      run();
      await settled();
      const { top } = canvas.imageProcess!.operationStack;
      // The first visit to a record only stores its pixels. The check has an effect when an undo
      // or redo returns to it, or when an action changes pixels without making a step.
      if (!states.has(top)) states.set(top, pixels());
      // The message lists the last nine actions, which is often enough to see what led to the
      // difference.
      expect(pixels(), done.slice(-9).join()).toEqual(states.get(top));
    }
  },
);

test('a stroke that a second finger ends leaves nothing', async () => {
  await open();
  canvas.updateImageProcessTool('eraser', { size: 20 });
  const before = pixels();
  canvas.input.handlePointer({ ...input(50, 50), phase: 'down' });
  // The press alone already paints a dot. Without this check the test would also pass if the
  // eraser did nothing until the first move.
  expect(pixels()).not.toEqual(before);
  canvas.input.handlePointer({ ...input(50, 50), phase: 'cancel' });
  expect(pixels()).toEqual(before);
  expect(canvas.canUndo).toBe(false);
});

test('a photo that was only looked at keeps its place, its angle and its effects', async () => {
  await open({}, { colorInverted: true, angle: 30 });
  const before = records();
  canvas.updateImageProcessTool('eraser', { size: 20 });
  drag([200, 150]);
  canvas.undo();
  await settled();
  const [display] = canvas.getViewportDisplayObjects();
  // After the undo there is no step left, so the very same display is returned and the original
  // must not be removed. A result built from the pixels would have lost the angle and the effect
  // as settings.
  expect(await canvas.saveImageProcess()).toEqual({ display, canDestoryOriginal: false });
  expect([records(), canvas.canUndo]).toEqual([before, false]);
});

test('with everything erased the photo goes, and comes back', async () => {
  await open();
  const before = records();
  // A radius of 1000 around the middle reaches far beyond the corners, which are 250 away (200 and
  // 150 along the sides), so one tap erases everything.
  canvas.updateImageProcessTool('eraser', { size: 2000 });
  drag([200, 150]);
  const result = await canvas.saveImageProcess(true, { autoDestroyOriginal: true });
  expect(result).toEqual({ display: undefined, canDestoryOriginal: true });
  expect(records()).toEqual([]);
  canvas.undo();
  await photoIsThere();
  expect(records()).toEqual(before);
});

test('a photo that was deleted meanwhile comes back as it was edited', async () => {
  await open();
  await cropNothing();
  // The editor works on its own copy of the pixels, so it can finish although its display has left
  // the design.
  canvas.removeElements(canvas.getViewportDisplayObjects(), true);
  await canvas.saveImageProcess();
  expect(records()).toMatchObject([{ id: 'photo', width: 200, height: 150 }]);
});

test.each([
  ['of which there is only a small copy, since its effects failed', () => photo(1000), 'no memory'],
  ['that cannot be read', () => 'data:image/png;base64,AAAA', undefined],
])('a photo %s is not opened for editing, so it can’t be replaced by its rest', async (_, base64, error) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Answers in place of the worker threads, with the job's own id so that the answer finds its
  // request. A plain function is used because its this is the worker that was called.
  const worker = vi.spyOn(Worker.prototype, 'postMessage').mockImplementation(function (this: Worker, job) {
    // Answers in a microtask, as a real worker also never answers before postMessage has returned.
    queueMicrotask(() => this.onmessage!({ data: { id: job.id, image: job.image, error } } as MessageEvent));
  });
  await expect(open({}, { base64: base64(), colorInverted: true })).rejects.toThrow('whole');
  expect(canvas.imageProcess).toBeUndefined();
  // The prototype is shared with the tests that follow, so the real method has to be put back.
  worker.mockRestore();
});

test('a photo with fewer pixels than its record says has its size again after an edit and an undo', async () => {
  // The record's 800 pixels at a scale of 0.25 make 200 mm. The photo really has 400, and the same
  // scale on those would give only 100 mm, so an undo must not pair the old scale with the real
  // size.
  await open({}, { originWidth: 800, originHeight: 600, scale: { x: 0.25, y: 0.25 } });
  const before = records();
  await cropNothing();
  await canvas.saveImageProcess();
  canvas.undo();
  expect(records()).toEqual(before);
});

test('a photo that an undo restores while it is edited on another canvas is there only once', async () => {
  await open();
  canvas.closeImageProcess();
  const toolCanvas = new KCanvas({ appConfig: { width: 800, height: 600 }, viewportConfig: WORLD });
  await canvas.processImageNew(toolCanvas);
  await cropNothing(toolCanvas);
  // Deleting and undoing puts the photo back into the design while its copy is open on the other
  // canvas. The save has to replace this restored photo and not add a second one.
  canvas.removeSelected();
  canvas.undo();
  await canvas.saveImageProcessNew(toolCanvas);
  // Only the shared canvas is destroyed after a test, so a test that makes another one must
  // destroy it itself.
  toolCanvas.destroy();
  expect(records().map(({ id }) => id)).toEqual(['photo']);
});

test('a photo that is edited on another canvas does not come into a project that was opened meanwhile', async () => {
  await open();
  canvas.closeImageProcess();
  const toolCanvas = new KCanvas({ appConfig: { width: 800, height: 600 }, viewportConfig: WORLD });
  await canvas.processImageNew(toolCanvas);
  // A copied project has displays with the same ids.
  const project = canvas.exportCanvasProjectJSON();
  canvas.removeElements('all');
  canvas.importCanvasProjectJSON(project);
  const before = records();
  await cropNothing(toolCanvas);
  // The imported photo has the id of the edited one, so the id alone can't tell that the project
  // has changed. The save gives up and still closes the editor on the other canvas.
  expect(await canvas.saveImageProcessNew(toolCanvas)).toBeUndefined();
  expect(toolCanvas.imageProcess).toBeUndefined();
  toolCanvas.destroy();
  expect(records()).toEqual(before);
  expect(canvas.canUndo).toBe(false);
});

test.each([
  ['Escape', () => canvas.onEsc()],
  ['a tool', () => canvas.updateEditMode('RECT')],
  ['the end of the canvas', () => canvas.destroy()],
])('%s ends the process while a picture is written, and nothing of it stays', async (_, leave) => {
  await open();
  const before = records();
  canvas.updateImageProcessTool('eraser', { size: 20 });
  drag([100, 100]);
  // Not awaited, so that the next line leaves the editor while the result is still being made. The
  // promise must then resolve with undefined instead of failing.
  const saving = canvas.saveImageProcess();
  leave();
  expect(await saving).toBeUndefined();
  // A destroyed canvas has no records left to compare.
  if (_ === 'the end of the canvas') return;
  expect(records()).toEqual(before);
  expect([canvas.canUndo, canvas.imageProcess]).toEqual([false, undefined]);
});

test('the crop box holds the same part of a photo when the phone is turned, also while a finger drags it', async () => {
  await open();
  canvas.closeImageProcess();
  const screen = document.createElement('div');
  document.body.append(screen);
  const turn = (width: number, height: number) =>
    Object.assign(screen.style, { width: `${width}px`, height: `${height}px` });
  turn(800, 600);
  const toolCanvas = new KCanvas({ appConfig: { resizeTo: screen }, viewportConfig: WORLD });
  await canvas.processImageNew(toolCanvas);
  toolCanvas.updateImageProcessTool('cutter');
  toolCanvas.updateCropperSize(100, 75);
  const { cutter } = toolCanvas.imageProcess!;
  // Measures the box in pixels of the picture, which do not depend on the screen's size. Rounding
  // removes the small errors of converting there and back.
  const kept = () => cutter.getSelectorAreaByBitmap()!.flat().map(Math.round);
  const before = kept();
  const { minX: x, minY: y } = cutter.stageBounds;
  // The press is on the top left corner of the box, given in screen pixels. The world point of
  // this input plays no part in where the box is.
  const pointer = { ...input(0, 0), screen: { x, y } };
  toolCanvas.input.handlePointer({ ...pointer, phase: 'down' });
  toolCanvas.input.handlePointer({ ...pointer, screen: { x: x + 50, y: y + 50 } });
  turn(300, 700);
  // The canvas follows its element with a delay, so the release is sent only once the new width
  // has arrived. The turn thus falls in the middle of the drag.
  await vi.waitFor(() => expect(toolCanvas.viewport.screenWidth).toBe(300));
  toolCanvas.input.handlePointer({ ...pointer, phase: 'up' });
  // The box is the one from before the press: the 50 pixels dragged until the turn are dropped.
  expect(kept()).toEqual(before);
  const { minX, maxX } = cutter.stageBounds;
  expect([minX > 0, maxX < 300]).toEqual([true, true]);
  toolCanvas.closeImageProcess();
  expect(toolCanvas.viewport.toScreen({ x: WORLD.worldWidth, y: 0 }).x, 'the view behind it').toBeLessThan(
    300,
  );
  toolCanvas.destroy();
  screen.remove();
});

test('after an edit the view is at its old place, though the screen got lower, as with a keyboard', async () => {
  await open();
  canvas.closeImageProcess();
  const { viewport } = canvas;
  canvas.setZoom(4);
  viewport.updatePosition(-100, -60);
  // Takes the centre of the view and not its corner, since a lower screen with the same centre has
  // its corner elsewhere.
  const seen = () => {
    const { x, y } = viewport.getViewCenter();
    return [viewport.zoom, Math.round(x), Math.round(y)];
  };
  const before = seen();
  await canvas.processImage();
  canvas.resizeCanvas({ lw: 0, rw: 0, th: 0, bh: 250 });
  // Makes sure that editing did change the view. Otherwise the last check would pass without
  // anything being restored.
  expect(seen()).not.toEqual(before);
  canvas.closeImageProcess();
  expect(seen()).toEqual(before);
});

test('only the visible part of a turned and masked photo is edited', async () => {
  const mask = { type: 'RECT', offsetX: 0, offsetY: 0, width: 200, height: 300 };
  await open({}, { angle: 90, mask });
  // The mask keeps the left 200 × 300 pixels, and a turn by 90 degrees swaps the sides. What is
  // left is the blue half, so the middle is blue.
  expect(pixels()).toMatchObject({ width: 300, height: 200 });
  expect(pixelAt(150, 100)).toEqual([0, 0, 200, 255]);
});

test('a crop box that a host has taken away can be drawn anew', async () => {
  await open();
  canvas.updateImageProcessTool('cutter');
  const { cutter } = canvas.imageProcess!;
  drag([50, 50], [150, 150]);
  // The crop box is the canvas's selection while it is shown, so a host that deletes the selection
  // takes the box and not the photo.
  canvas.removeElements('selected', true);
  expect(cutter.selector).toBeUndefined();
  drag([100, 50], [200, 150]);
  expect(cutter.getSelectorAreaByBitmap()!.flat().map(Math.round)).toEqual([100, 50, 200, 150]);
});

test('a photo that is stretched along one side is edited as it is seen', async () => {
  await open({}, { width: 400, height: 75 });
  canvas.updateImageProcessTool('eraser', { size: 40 });
  drag([200, 150]);
  // Round, and so four times as high in pixels as wide.
  expect([alphaAt(218, 150), alphaAt(222, 150)]).toEqual([0, 255]);
  expect([alphaAt(200, 225), alphaAt(200, 235)]).toEqual([0, 255]);
  canvas.updateImageProcessTool('cutter');
  canvas.updateImageProcessRadio('1:1');
  canvas.confirmImageProcessTool();
  await settled();
  await canvas.saveImageProcess();
  // The square is one of millimetres: 75 mm are 75 pixels across and 300 down.
  expect(records()).toMatchObject([{ width: expect.closeTo(75, 0), height: expect.closeTo(75, 0) }]);
});

test('a photo that is turned and squeezed keeps its pixels along both sides', async () => {
  await open({}, { width: 200, height: 75, angle: 45 });
  // Four a millimetre.
  expect(pixels().width).toBeCloseTo((4 * (200 + 75)) / Math.SQRT2, -1);
});

test('a turned photo is as large after an edit as before', async () => {
  await open({}, { x: 200, y: 200, width: 48, height: 36, angle: 90 });
  // Uses the bounds in the design, because a photo of 48 × 36 that is turned by 90 degrees takes
  // up 36 × 48 there.
  const size = () => {
    const { width, height } = canvas.getDisplaysBounds('all');
    return [width, height];
  };
  const before = size();
  await cropNothing();
  await canvas.saveImageProcess();
  expect(size()).toEqual(before.map((side) => expect.closeTo(side, 3)));
});

test('a turned photo that a circle cuts out stays where it is', async () => {
  await open({}, { x: 200, y: 50, angle: 45, mask: { type: 'CIRCLE', width: 300, height: 300 } });
  await cropNothing();
  await canvas.saveImageProcess();
  // The circle has a diameter of 150 mm, and its middle lies right below the corner.
  const [x, y] = [200 - 75, 50 + 75 * (Math.SQRT2 - 1)];
  // The middle of the circle is 75 × √2 ≈ 106 below the corner, at about (200, 156). Less the
  // radius of 75, the result begins at about (125, 81).
  expect(records()).toMatchObject([{ x: expect.closeTo(x, 0), y: expect.closeTo(y, 0) }]);
});

test('a photo whose cut-out the path kit can not work out is edited all the same', async () => {
  const dPath = 'M103 15C73 -10 54 -15 77 1C67 17 107 38 71 31Z';
  await open({}, { mask: { type: 'PATH', dPath } });
  await cropNothing();
  await canvas.saveImageProcess();
  // The cut-out is part of the pixels after the edit, so the result has no mask; a second one
  // would cut it again.
  expect(records()).toMatchObject([{ mask: null, width: expect.closeTo(16, 0) }]);
});

test('photos that are edited one after the other leave no canvases', async () => {
  // Has to start before the photo is opened, so that the canvases made for it are counted.
  const memory = watchCanvases();
  await open({}, { angle: 45 });
  canvas.updateImageProcessTool('cutter');
  canvas.confirmImageProcessTool();
  await canvas.saveImageProcess();
  // Except for the canvas on which this test has drawn its photo.
  expect(memory.held() / (400 * 300)).toBeLessThan(1.1);
});

/**
 * Listens only from the moment of the call and misses earlier events. Call it right after
 * processImage has begun, with no other await in between.
 */
const isShown = () => new Promise((resolve) => canvas.on('UPDATE_IMAGE_PROCESS_VISIBLE', resolve));

test('a large photo, read and written beside the page, can be left before it is there', async () => {
  await open({}, { base64: photo(4000) });
  canvas.closeImageProcess();
  const before = records();
  const opening = canvas.processImage();
  await isShown();
  expect(canvas.imageProcess!.locking).toBe(true);
  canvas.updateImageProcessTool('eraser', { size: 50 });
  // The editor is shown but still locked, so this press is ignored and leaves no step behind.
  drag([10, 150], [20, 150]);
  canvas.onEsc();
  // Leaving early must let the pending opening end normally. If it were rejected, the test would
  // fail here.
  await opening;
  expect([records(), canvas.imageProcess, canvas.canUndo]).toEqual([before, undefined, false]);

  await canvas.processImage();
  // Reads both sides of the border between blue and red, and the first empty column. A picture
  // that was reduced in size while loading would have them elsewhere.
  expect([199, 200, 400].map((x) => pixelAt(x, 299))).toEqual([
    [0, 0, 200, 255],
    [200, 0, 0, 255],
    [0, 0, 0, 0],
  ]);
  await cropNothing();
  await canvas.saveImageProcess();
  // The 400 painted columns of 4000 are a tenth of the width, so 200 mm shrink to 20. The empty
  // rest is trimmed away.
  expect(records()).toMatchObject([{ x: 50, y: 60, width: expect.closeTo(20), height: expect.closeTo(150) }]);
  const { data } = (canvas.getViewportDisplayObjects()[0] as BitmapDisplay).originTextureData;
  // The first pixel is the top left and the last one the bottom right, so a trim that is off by a
  // column or a row would show here.
  expect([...data.slice(0, 4), ...data.slice(-4)]).toEqual([0, 0, 200, 255, 200, 0, 0, 255]);
});

test('a large photo that a host crops and saves before it has loaded is saved in full quality', async () => {
  await open({}, { base64: photo(4000) });
  canvas.closeImageProcess();
  const opening = canvas.processImage();
  await isShown();
  // The area is given in pixels of the picture, which is not read yet. The crop and the save are
  // called without waiting, and they have to take effect on the full picture once it is there.
  canvas.updateImageProcessTool('cutter', {
    defaultArea: [
      [100, 0],
      [300, 300],
    ],
  });
  canvas.confirmImageProcessTool();
  await canvas.saveImageProcess();
  await opening;
  // The area from 100 to 300 has 200 columns, with blue first and red last. A smaller preview
  // would have given fewer pixels.
  const { data, width, height } = (canvas.getViewportDisplayObjects()[0] as BitmapDisplay).originTextureData;
  expect([width, height, ...data.slice(0, 4), ...data.slice(-4)]).toEqual([
    ...[200, 300],
    ...[0, 0, 200, 255],
    ...[200, 0, 0, 255],
  ]);
});

test('what is left of a photo begins at its old top left corner', async () => {
  await open();
  canvas.updateImageProcessTool('eraser', { size: 100 });
  drag([0, 0], [0, 150], [0, 300]);
  await canvas.saveImageProcess();
  // The stroke clears 50 columns on the left, and the 350 that remain are 175 mm wide. They begin
  // at x = 50 like the old photo, and not at 75, where they were seen before.
  expect(records()).toMatchObject([{ x: 50, width: expect.closeTo(175, 0), y: 60 }]);
});
