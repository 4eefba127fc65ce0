/*
 * Checks shots, thumbnails and SVG exports on a real canvas in the browser, by reading single
 * pixels, sizes and the images embedded in SVGs. Each test gets a fresh canvas with a world of 100
 * by 100. Colours and places are chosen so that a wrong order, frame or scale changes a probed
 * pixel. Several tests start an export or an edit without waiting first, because that timing is
 * what they examine.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { imageToDataURL } from '../../displays/bitmap/image-conversion';
import { createCanvas } from '../../displays/bitmap/plain-canvas';
import { KCanvas } from '../../index';

let canvas: KCanvas;

beforeEach(async () => {
  canvas = new KCanvas({
    appConfig: { view: document.createElement('canvas'), width: 300, height: 300, resolution: 1 },
    viewportConfig: { worldWidth: 100, worldHeight: 100 },
  });
  // Displays are added only after this, as the tests use the canvas right away.
  await canvas.ready;
});
afterEach(() => canvas.destroy());

// The blue path lies over the left half of the red rectangle. Its small second square only reaches
// down to 1, far above the row that is probed.
test('a shot shows the displays alone, tinted, mirrored and in the order that is asked for', async () => {
  canvas.addDisplayToContainerByJSON([
    { type: 'RECT', x: 0, y: 0, width: 100, height: 50, isFill: true, layerColor: '#ff0000', zOrder: 1 },
    {
      type: 'PATH',
      dPath: 'M0 0H50V50H0Z M60 0H61V1H60Z',
      x: 0,
      y: 0,
      isFill: true,
      layerColor: '#0000ff',
      zOrder: 2,
    },
  ]);
  // Options come last in the call, so a case can override the query or the size. The width of 200
  // for a design of 100 makes the scale 2.
  const shoot = async (options: object) => {
    const shot = await canvas.getSpecifiedDisplaysShotById({
      query: 'all',
      targetSize: { width: 200 },
      ...options,
    });
    // Row 50 is about 25 in the world, the middle of the design's height.
    const at = (x: number) => [...shot!.canvas.getContext('2d')!.getImageData(x, 50, 1, 1).data].join();
    // At scale 2, pixel 5 is about 2.5 in the world, where blue covers red. Pixel 195 is about
    // 97.5, where only the red rectangle lies.
    return { shot, left: at(5), right: at(195) };
  };
  const red = '255,0,0,255';
  const blue = '0,0,255,255';
  const { shot, ...plain } = await shoot({});
  expect(shot).toMatchObject({ x: 0, y: 0, width: 100, height: 50, scaleNum: 2 });
  expect(plain).toEqual({ left: blue, right: red });
  // In descending order the rectangle is painted last and hides the path, so both probes are red.
  expect(await shoot({ sortOrder: 'desc' })).toMatchObject({ left: red, right: red });
  expect(await shoot({ tintColor: 0x00ff00 })).toMatchObject({ left: '0,255,0,255' });
  // White is a tint like any other and must not be taken for a missing one.
  expect(await shoot({ tintColor: 0xffffff })).toMatchObject({ left: '255,255,255,255' });
  // Every way of painting has to agree with the default one, in colours as well as in the size in
  // pixels.
  for (const mode of ['svg', 'svg-canvas', 'svg-canvas-new']) {
    const other = await shoot({ mode });
    expect(other, mode).toMatchObject(plain);
    expect([other.shot!.oWidth, other.shot!.oHeight], mode).toEqual([shot!.oWidth, shot!.oHeight]);
  }
  expect(await shoot({ mode: 'svg-canvas', tintColor: 0x00ff00 })).toMatchObject({ left: '0,255,0,255' });
  // An id that matches nothing gives null, not an empty picture.
  expect(await canvas.getSpecifiedDisplaysShotById({ displayIds: ['nobody'] })).toBeNull();
});

// The last of the 1100 rectangles is red and only 5 wide, on top of 1099 blue ones that are 10
// wide. If the parts were put together in another order, blue would cover the red.
test('a shot of very many displays, which is painted in parts, keeps their order', async () => {
  const shape = { type: 'RECT', x: 0, y: 0, width: 10, height: 10, isFill: true };
  canvas.addDisplayToContainerByJSON(
    Array.from({ length: 1100 }, (_, zOrder) => ({
      ...shape,
      ...{ zOrder, layerColor: zOrder < 1099 ? '#0000ff' : '#ff0000', width: zOrder < 1099 ? 10 : 5 },
    })),
  );
  const shot = await canvas.getSpecifiedDisplaysShotById({ query: 'all', mode: 'svg-canvas', scaleNum: 2 });
  // At scale 2, pixel 5 is about 2.5 in the world and so red, while pixel 15 is about 7.5, beyond
  // the red one.
  const at = (x: number) => [...shot!.canvas.getContext('2d')!.getImageData(x, 10, 1, 1).data].join();
  expect([at(5), at(15)]).toEqual(['255,0,0,255', '0,0,255,255']);
});

test('a thumbnail of some kinds shows only these, in the place of all', async () => {
  canvas.addDisplayToContainerByJSON([
    { type: 'RECT', x: 10, y: 10, width: 10, height: 10, isFill: true },
    { type: 'CIRCLE', x: 40, y: 10, width: 20, height: 20, isFill: true },
  ]);
  const { canvas: picture, ...size } = await canvas.getAllDisplaysShot({ include: ['CIRCLE'], scaleNum: 2 });
  // Both shapes together reach from 10 to 60 across and from 10 to 30 down, so the frame is 50 by
  // 20 although only the circle is shown.
  expect(size).toEqual({ width: 50, height: 20, oWidth: 100, oHeight: 40 });
  const alphaAt = (x: number) => picture.getContext('2d')!.getImageData(x, 10, 1, 1).data[3];
  // Pixel 5 is 12.5 in the world, where the rectangle was left out. Pixel 80 is 50, inside the
  // circle.
  expect([alphaAt(5), alphaAt(80)]).toEqual([0, 255]);
  const layer = await canvas.getDisplayLayerShot({ onlyViewportArea: true, targetSize: { width: 50 } });
  // A target width of 50 for a design 50 wide gives the scale 1, so the canvas has the size of the
  // world and not of the design.
  expect(layer).toMatchObject({ scaleNum: 1, canvas: { width: 100, height: 100 } });
});

const part = { type: 'RECT', id: 'part', offsetX: 0, offsetY: 0, width: 20, height: 10 };

test.each([
  ['COMPOUND_PATH_EDIT', { type: 'PATH', dPath: 'M0,0H30V30H0ZM10,10V20H20V10Z' }],
  ['COMPONENT_EDIT', { type: 'COMPONENT', offsetX: 50, template: [part] }],
] as const)('thumbnails also show what is being edited, and the edit goes on: %s', async (mode, record) => {
  canvas.addDisplayToContainerByJSON([{ type: 'RECT', x: 0, y: 0, width: 10, height: 10 }]);
  canvas.addDisplayToContainerByJSON([{ id: 'edited', x: 50, y: 0, ...record }]);
  // Takes the width of the thumbnail and the number of shapes in the SVG. A shape that the edit
  // hides or doubles would change one of them.
  const look = async () => {
    const { data } = (await canvas.exportCanvasThumbnail({ outputType: 'svg-string' })) as { data: string };
    const shot = await canvas.getDisplayLayerShot({ scaleNum: 1 });
    return [shot.canvas!.width, data.match(/<(rect|path)/g)!.length];
  };
  const before = await look();
  canvas.updateSubEditMode(mode, { target: 'edited' });
  expect(await look()).toEqual(before);
  // Making the thumbnails must not end the edit, although they show the design as if it had ended.
  expect(canvas.modeManager.curSubEditModeName).toBe(mode);
});

// The black photo is added after the red path and lies over its corner. If it were missing or in
// the wrong place, the probe would find red or nothing.
test('a thumbnail during an edit shows the other photos where they lie, and does not load them anew', async () => {
  const photo = createCanvas({ width: 20, height: 10 });
  photo.context.fillRect(0, 0, 20, 10);
  const base64 = imageToDataURL(photo.canvas);
  const layerColor = '#ff0000';
  canvas.addDisplayToContainerByJSON([
    {
      type: 'PATH',
      id: 'edited',
      x: 0,
      y: 0,
      dPath: 'M0,0H30V30H0ZM10,10V20H20V10Z',
      isFill: true,
      layerColor,
    },
    { type: 'BITMAP', id: 'photo', base64, x: 0, y: 0 },
  ]);
  // The photo's first load has to be over before the spy is set, or it would be counted.
  await canvas.getViewportDisplayObjects(['photo'])[0]!.asyncRenderComputeTask();
  canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: 'edited' });
  // Setting `src` starts a load, so watching the setter reveals a photo that is loaded a second
  // time. The spy still calls the real setter.
  const loaded = vi.spyOn(HTMLImageElement.prototype, 'src', 'set');
  const { canvas: picture } = await canvas.getDisplayLayerShot({ scaleNum: 1 });
  expect(loaded).not.toHaveBeenCalled();
  loaded.mockRestore();
  expect([...picture!.getContext('2d')!.getImageData(5, 5, 1, 1).data]).toEqual([0, 0, 0, 255]);
  expect(canvas.modeManager.curSubEditModeName).toBe('COMPOUND_PATH_EDIT');
});

test('a thumbnail that waits for a photo is whole, though an edit begins meanwhile', async () => {
  const base64 = imageToDataURL(createCanvas({ width: 20, height: 10 }).canvas);
  canvas.addDisplayToContainerByJSON([
    { type: 'PATH', id: 'edited', x: 0, y: 0, dPath: 'M0,0H30V30H0Z', isFill: true, layerColor: '#ff0000' },
    { type: 'BITMAP', base64, x: 40, y: 0 },
  ]);
  // Deliberately not awaited: the edit begins on the next line, while the thumbnail is still
  // waiting for the photo. The path must then come from the finished design, as the edit has taken
  // it over.
  const thumbnail = canvas.getDisplayLayerShot({ scaleNum: 1 });
  canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: 'edited' });
  const { canvas: picture } = await thumbnail;
  expect([...picture!.getContext('2d')!.getImageData(5, 5, 1, 1).data]).toEqual([255, 0, 0, 255]);
});

/** The picture in an SVG. */
async function imageIn({ data }: { data: string }): Promise<HTMLImageElement> {
  const image = new Image();
  // Takes the first data URL only. Without one the match is null and the test fails here.
  image.src = /href="(data:[^"]*)"/.exec(data)![1]!;
  // The image has no width or height before it is decoded.
  await image.decode();
  return image;
}

test('drawings and thumbnails wait for photos, and have pixels enough for fine screens', async () => {
  const picture = Object.assign(document.createElement('canvas'), { width: 400, height: 200 });
  picture.getContext('2d')!.fillRect(0, 0, 400, 200);
  const mask = { type: 'RECT', offsetX: 0, offsetY: 0, width: 300, height: 200 };
  const base64 = picture.toDataURL();
  canvas.addDisplayToContainerByJSON([{ type: 'BITMAP', id: 'masked', base64, mask }]);
  // The export follows right after adding the photo, so it has to do the waiting itself. The mask
  // leaves 300 of the 400 pixels.
  expect((await imageIn(await canvas.exportSVGString({ query: 'all' }))).width).toBe(300);
  // Hides the masked photo, so that the thumbnail of the whole design contains just the second
  // one.
  canvas.updateDisplayObjectsAttributes({ visible: false }, { displayObjectsQuery: 'all' });
  const [display] = canvas.addDisplayToContainerByJSON([{ type: 'BITMAP', base64 }]);
  const whole = await imageIn((await canvas.exportCanvasThumbnail()) as { data: string });
  expect(whole.width).toBeGreaterThan(1);
  const { width, height } = await imageIn(
    (await canvas.exportObjThumbnail({ query: [display!.id] })) as { data: string },
  );
  // The reduced size keeps the photo's ratio of 2 to 1.
  expect([width, height]).toEqual([64, 32]);
});

test('the thumbnail of a photo whose effects are run again for another material shows it anew', async () => {
  const { canvas: black, context } = createCanvas({ width: 40, height: 20 });
  context.fillRect(0, 0, 40, 20);
  const [photo] = canvas.addDisplayToContainerByJSON([
    { type: 'BITMAP', base64: black.toDataURL(), autoStrength: 50 },
  ]);
  const thumbnailOn = async (materialColor: string) => {
    canvas.updateGlobalConfig({ autoImageAdjust: { materialColor } });
    // Not awaited, so the export below has to wait for the new effects. A thumbnail made from the
    // old pixels could be the same for both materials.
    canvas.updateDisplayEffect({ forceUpdate: true }, [photo!.id]);
    return ((await canvas.exportObjThumbnail({ query: [photo!.id] })) as { data: string }).data;
  };
  // The first thumbnail is finished before the second material is set, so the two runs don't mix
  // on the shared photo.
  expect(await thumbnailOn('dark')).not.toBe(await thumbnailOn('light'));
});
