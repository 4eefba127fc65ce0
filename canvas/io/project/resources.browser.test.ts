/*
 * Runs a real KCanvas in the browser and checks what loading, replacing, separating and exporting
 * pictures and SVG drawings does to it. Each test starts with one rectangle, 'old', added before
 * `updateInitLog`, so that undo can go back to it but not past it. Most tests compare ids or whole
 * records before and after undo and redo, which shows that an operation is a single step. Others
 * start a load without awaiting it and change or destroy the canvas meanwhile, to settle what
 * happens to a late result.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { loadImageFile } from '../../displays/bitmap/load-image';
import { KCanvas } from '../../index';
import { limitCanvases } from '../../testing/canvas-memory';
import type { DisplayPatch } from '../../vocab/display-json';
import { parseSvg } from '../svg/outside-uses';

let canvas: KCanvas;

beforeEach(async () => {
  canvas = new KCanvas({
    appConfig: { view: document.createElement('canvas'), width: 300, height: 300, resolution: 1 },
    viewportConfig: { worldWidth: 200, worldHeight: 100, worldPadding: { left: 4, top: 3 } },
  });
  await canvas.ready;
  canvas.addDisplayToContainerByJSON([{ id: 'old', type: 'RECT', x: 10, y: 10, width: 20, height: 10 }]);
  canvas.updateInitLog();
});
afterEach(() => canvas.destroy());

const svg = (content: string) =>
  new DOMParser().parseFromString(`<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`, 'image/svg+xml')
    .documentElement;

/**
 * The shapes reach from 0 to 35 across (the circle ends at 30 + 5) and from 0 to 25 down (20 + 5),
 * which gives the bounds expected of the loaded group.
 */
const THREE = svg('<rect width="10" height="10"/><circle cx="30" cy="20" r="5"/><path d="M0 0H9V9Z"/>');

const RECTS = '<rect width="9" height="9"/>'.repeat(3);

/**
 * An opaque picture of 30 by 20. The 3:2 ratio matters below, where only a width is given and the
 * height has to follow.
 */
function picture(): HTMLCanvasElement {
  const image = document.createElement('canvas');
  Object.assign(image, { width: 30, height: 20 });
  const painter = image.getContext('2d')!;
  painter.fillStyle = '#0ff';
  painter.fillRect(0, 0, 30, 20);
  return image;
}

/**
 * Sorted, so that comparisons don't depend on the order in which displays are stacked.
 */
const ids = () =>
  canvas
    .getMultiDisplayJSON()
    .map(({ id }) => id)
    .sort();

test('a drawing comes as one selected group, in one step, and goes with it', async () => {
  const records = await canvas.loadResToViewport('svg', { source: THREE }, { resourceOrigin: 'library' });
  expect(records).toHaveLength(3);
  expect(records.every(({ resourceOrigin }) => resourceOrigin === 'library')).toBe(true);
  expect(canvas.isSelectGroup()).toBe(true);
  // Position 4, 3 is the world padding set in `beforeEach`.
  const { x, y, width, height } = canvas.getDisplaysBounds('selected');
  expect([x, y, width, height].map(Math.round)).toEqual([4, 3, 35, 25]);
  // Taken before the undo, so that redo is compared field by field and not just by ids.
  const loaded = canvas.getMultiDisplayJSON();
  canvas.undo();
  expect(ids()).toEqual(['old']);
  expect(canvas.canUndo).toBe(false);
  canvas.redo();
  expect(canvas.getMultiDisplayJSON()).toEqual(loaded);
});

test('a photo whose file lacks its end is refused, and not added blank, on a phone without canvas memory', async () => {
  const file = await (await fetch(picture().toDataURL('image/jpeg'))).blob();
  // The last two bytes of a JPEG are its end marker. Reading the cut file still succeeds; it is
  // the later load that must be refused.
  const source = await loadImageFile(file.slice(0, -2));
  // Set only now, because `picture()` above needs a working canvas itself.
  limitCanvases(0);
  await expect(canvas.loadResToViewport('bitmap', { source })).rejects.toThrow('too large');
});

test.each(['image/png', 'image/jpeg'])(
  'a picture named "logo.jpg" is stored as what it is: %s',
  async (type) => {
    const source = await loadImageFile(await (await fetch(picture().toDataURL(type))).blob());
    // The name claims JPEG in both runs, so the PNG run shows that the stored type doesn't follow
    // the name.
    await canvas.loadResToViewport('bitmap', { source, format: 'logo.jpg' });
    const base64 = expect.stringContaining(type);
    expect(canvas.exportSelectedJSON({ texture: true })).toMatchObject([{ base64 }]);
  },
);

test('what cannot be loaded replaces nothing', async () => {
  // A drawing without shapes is the only replacement here, so the whole request fails. Among
  // usable resources, as in the next test, it merely yields an empty list.
  const request = { originIds: ['old'], resArr: [{ sourceData: svg('') }] };
  await expect(canvas.replaceDisplayWithNewRes(request)).rejects.toThrow();
  await expect(canvas.loadResToViewport('pdf', { source: THREE })).rejects.toThrow(
    'load res error, loader name: pdf.',
  );
  expect(ids()).toEqual(['old']);
});

test('displays are replaced in one step', async () => {
  const resArr = [
    { sourceData: picture(), options: { width: 60 } },
    { sourceData: svg('') },
    { sourceData: THREE },
  ];
  const replace = () => canvas.replaceDisplayWithNewRes({ originIds: ['old'], resArr });
  // The user taps twice.
  const answers = await Promise.all([replace(), replace()]);
  // Both calls start before either has finished. One of them has to return the records; the four
  // displays counted at the end show that the other added nothing.
  const records = answers.find(({ length }) => length > 0)!;
  expect(records.map(({ length }) => length)).toEqual([1, 0, 3]);
  // Width 60 doubles the 30 by 20 picture, so the height becomes 40.
  expect(records[0]![0]).toMatchObject({ type: 'BITMAP', width: 60, height: 40 });
  expect(ids()).not.toContain('old');
  canvas.undo();
  expect(ids()).toEqual(['old']);
  canvas.redo();
  expect(ids()).toHaveLength(4);
});

test('a picture or drawing that was still loading when another project was opened is not added to that', async () => {
  // Counted as well as the ids, to notice a container left in the viewport that belongs to no
  // listed display.
  const layers = canvas.viewport.children.length;
  const loading = [
    canvas.loadResToViewport('bitmap', { source: picture() }),
    canvas.loadMultiResToViewport([{ sourceData: picture() }, { sourceData: svg(RECTS) }]),
    // Stored projects may share the ids of their displays.
    canvas.replaceDisplayWithNewRes({ originIds: ['old'], resArr: [{ sourceData: svg(RECTS) }] }),
  ];
  // There is no await between starting the loads and importing, so the project changes while all
  // three are still pending.
  const project = canvas.exportCanvasProjectJSON();
  canvas.removeElements('all');
  canvas.importCanvasProjectJSON(project);
  expect(await Promise.all(loading)).toEqual([[], [], []]);
  expect(ids()).toEqual(['old']);
  expect(canvas.viewport.children).toHaveLength(layers);

  const stillWanted = canvas.loadResToViewport('bitmap', { source: picture() });
  // Unlike the import above, this one doesn't follow a clearing of the canvas and gives the
  // displays new ids, so a pending load still belongs to the open design.
  canvas.importCanvasProjectJSON(project, { createNewID: true });
  expect(await stillWanted, 'added to the design that is there').toHaveLength(1);

  canvas.removeElements('all');
  const besideTemplate = canvas.loadResToViewport('bitmap', { source: picture() });
  canvas.importCanvasProjectJSON(project, { fromProjectInit: false });
  expect(await besideTemplate, 'added to a template').toHaveLength(1);
});

test('a picture becomes four inks, each with a mask of its own, and undo brings it back', async () => {
  const [loaded] = await canvas.loadResToViewport('bitmap', { source: picture() });
  const { id } = loaded!;
  // The circle lies within the picture, which is loaded at 4, 3 with a size of 30 by 20.
  canvas.addDisplayToContainerByJSON([{ id: 'mask', type: 'CIRCLE', x: 5, y: 4, width: 9, height: 9 }]);
  canvas.selectSpecDisplays([id, 'mask']);
  canvas.selectedBuildAndStartEditMaskAction();
  canvas.endEditMaskAction();
  const colors = ['#00befe', '#a958ff', '#e1c000', '#000000'];
  await canvas.separateKSprite(id, 'cmyk', { colors, names: ['C', 'M', 'Y', 'K'] });
  const inks: DisplayPatch[] = canvas.exportSelectedJSON();
  expect(inks.map(({ name }) => name).sort()).toEqual(['C', 'K', 'M', 'Y']);
  expect(inks.every(({ sourceId, x, y }) => sourceId === id && x === 4 && y === 3)).toBe(true);
  // Released masks of the same id could not be undone.
  expect(new Set(inks.map(({ mask }) => (mask as DisplayPatch).id)).size).toBe(4);
  canvas.undo();
  // The picture returns under its old id, and one undo is enough to remove all four inks.
  expect(ids()).toEqual([id, 'old'].sort());
});

test('a turned display is exported upright, and stays turned', async () => {
  const [display] = canvas.addDisplayToContainerByJSON([
    { type: 'RECT', x: 100, y: 50, width: 40, height: 20, angle: 30 },
  ]);
  const before = canvas.getDisplayJSON(display!);
  const [upright] = canvas.exportDisplayNonRotationData({ query: [display!] });
  expect(upright).toMatchObject({ type: 'svg', data: expect.stringContaining('viewBox') });
  expect(canvas.getDisplayJSON(display!)).toEqual(before);
  const [info] = canvas.getDisplayCenterRotateBoundsInfo({ query: [display!] });
  // The rectangle is measured without its rotation: 40 by 20 with the angle apart. The upright box
  // around the turned shape would be about 45 by 37.
  expect([info!.rect.width, info!.rect.height, info!.angle].map(Math.round)).toEqual([40, 20, 30]);
});

/**
 * Lays small open curves on a grid of 90 columns, 3 units apart: number 91 starts at 3, 3. With
 * 3000 of them the last row starts at y 99, well inside the view box.
 */
const drawing = (count: number) =>
  parseSvg(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 300">${Array.from(
      { length: count },
      (_, at) => {
        const [x, y] = [3 * (at % 90), 3 * Math.floor(at / 90)];
        return `<path stroke="red" fill="none" d="M${x} ${y}c1 0 2 1 2 2s-1 2-2 2"/>`;
      },
    ).join('')}</svg>`,
  );

test('the user goes on while a large drawing is opened, and one undo takes it back', async () => {
  const before = canvas.getViewportDisplayObjects().length;
  let isOpen = false;
  // Counts the timer turns the page gets while the drawing is loading and none of it has been
  // added. A load that blocked the page would leave this near zero.
  let turns = 0;
  const opening = canvas.loadResToViewport('svg', { source: drawing(3000) }).then(() => {
    isOpen = true;
  });
  while (!isOpen) {
    await new Promise((resolve) => setTimeout(resolve));
    // Nothing is visible until everything is loaded.
    if (!isOpen && canvas.getViewportDisplayObjects().length === before) turns++;
    if (turns === 3) canvas.updateEditMode('PEN');
  }
  await opening;
  expect(turns).toBeGreaterThan(5);
  // No sub edit mode may be left once the drawing is there, although 'PEN' was asked for during
  // the load.
  expect(canvas.modeManager.curSubEditMode).toBeNull();
  expect(canvas.getViewportDisplayObjects()).toHaveLength(before + 3000);
  canvas.undo();
  expect(canvas.getViewportDisplayObjects()).toHaveLength(before);
});

test('a drawing that arrives when its canvas is gone is dropped', async () => {
  // A separate canvas, because `afterEach` destroys the shared one.
  const gone = new KCanvas({ viewportConfig: { worldWidth: 100, worldHeight: 100 } });
  const opening = gone.loadResToViewport('svg', { source: drawing(3000) });
  await new Promise((resolve) => setTimeout(resolve, 30));
  gone.destroy();
  // The promise resolves to an empty list instead of rejecting, so callers need no special
  // handling for a closed canvas.
  expect(await opening).toEqual([]);
});
