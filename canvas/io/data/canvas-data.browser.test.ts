/*
 * Reads designs as data for jobs and checks the places, pixels and failures that come out. Each
 * test has its own canvas with a world of 100 by 100, and its pictures are painted on plain
 * canvases and added as data URLs. The records are then compared with numbers that follow from the
 * size, scale and offset of what was added. Some tests change the design while it is read: they do
 * so right after the call, or inside an export function, which runs in the middle of the reading.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readPixels } from '../../displays/bitmap/image-conversion';
import { getMaxImageSize } from '../../displays/bitmap/texture-size';
import { KCanvas } from '../../index';

let canvas: KCanvas;

beforeEach(async () => {
  canvas = new KCanvas({
    appConfig: { view: document.createElement('canvas'), width: 300, height: 300, resolution: 1 },
    viewportConfig: { worldWidth: 100, worldHeight: 100 },
  });
  await canvas.ready;
});
afterEach(() => canvas.destroy());

/** 40 x 20 pixels, red from the 10th column to the 30th and from the 5th row to the 15th. */
function framedPicture(): string {
  const picture = document.createElement('canvas');
  Object.assign(picture, { width: 40, height: 20 });
  const painter = picture.getContext('2d')!;
  painter.fillStyle = '#f00';
  painter.fillRect(10, 5, 20, 10);
  return picture.toDataURL();
}

/**
 * Adds the framed picture, unless the record brings another one, and waits for its computing to
 * end. At a scale of 0.5, its 40 x 20 pixels cover 20 x 10 units of the world.
 */
async function addPicture(record = {}) {
  const scale = { x: 0.5, y: 0.5 };
  const base64 = framedPicture();
  const [display] = canvas.addDisplayToContainerByJSON([
    { type: 'BITMAP', base64, x: 10, y: 10, scale, ...record },
  ]);
  await display!.asyncRenderComputeTask();
  return display!;
}

/**
 * Rounded to three decimals, so that tiny errors of floating point don't fail an exact comparison.
 */
const place = ({ x, y, width, height }: { x: number; y: number; width: number; height: number }) =>
  [x, y, width, height].map((value) => Math.round(1000 * value) / 1000);

test('a picture loses its transparent borders, and its place says where the rest lies', async () => {
  const display = await addPicture();
  const [record] = await canvas.getCanvasData({ imageData: false });
  // The red part begins 10 columns and 5 rows into the picture. At a scale of 0.5 that is 5 and
  // 2.5 units beyond the corner at 10, 10, and its 20 x 10 pixels cover 10 x 5 units.
  expect(place(record!)).toEqual([15, 12.5, 10, 5]);
  // The right bound is the column after the last one, so the width is 30 - 10 = 20. The bottom
  // bound is the last row itself, so the height is 14 - 5 + 1 = 10.
  expect(record).toMatchObject({
    oWidth: 20,
    oHeight: 10,
    bound: { left: 10, top: 5, right: 30, bottom: 14 },
  });
  const pixels = record!.imageData!.data;
  // The first and the last pixel are opaque red, so no transparent border is left at either
  // corner.
  expect([...pixels.slice(0, 4), ...pixels.slice(-4)]).toEqual([255, 0, 0, 255, 255, 0, 0, 255]);
  // The picture was put back at its place after painting.
  expect(display.parent).toBe(canvas.viewport.displayLayer);

  const files: number[] = [];
  // push returns the new length, so the first stored file is called "file 1". That this name turns
  // up as extraPath shows that the result of the export is put into the record.
  const dataImageExport = async ({ length }: Uint8ClampedArray) => `file ${files.push(length)}`;
  const [whole] = await canvas.getCanvasData({ trimImage: false, dataImageExport });
  expect(place(whole!)).toEqual([10, 10, 20, 10]);
  expect(whole).toMatchObject({ oWidth: 40, oHeight: 20, extraPath: 'file 1' });
  expect(files).toEqual([4 * 40 * 20]);
});

test('a photo whose effects failed is tried once more, and then the job fails', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const photo = Object.assign(document.createElement('canvas'), { width: 1000, height: 10 });
  photo.getContext('2d')!.fillRect(0, 0, 1000, 10);
  let failures = 1;
  // Kept before the spy replaces it, as the spy itself has to reach the real worker.
  const { postMessage } = Worker.prototype;
  // An ordinary function, as it needs the worker on which it is called as its this.
  const worker = vi.spyOn(Worker.prototype, 'postMessage').mockImplementation(function (this: Worker, job) {
    const answer = { data: { id: job.id, image: job.image, error: 'no memory' } } as MessageEvent;
    // While failures are left, the job never reaches the worker and an answer with an error comes
    // back. The microtask lets postMessage return first, as with a real worker. With one failure,
    // the second try gets through.
    if (failures-- > 0) queueMicrotask(() => this.onmessage!(answer));
    else postMessage.call(this, job, { transfer: [job.image.data.buffer] });
  });
  const scale = { x: 0.05, y: 0.05 };
  canvas.addDisplayToContainerByJSON([
    { type: 'BITMAP', base64: photo.toDataURL(), scale, colorInverted: true },
  ]);
  const [record] = await canvas.getCanvasData();
  // The photo is black, so 255 shows that its colours were inverted, and that the job didn't fall
  // back on the photo without effects.
  expect([record!.oWidth, record!.imageData!.data[0]]).toEqual([1000, 255]);

  // More failures than the tries of both jobs use up. The new brightness calls for the effects
  // again, so the earlier good result can't be used.
  failures = 9;
  canvas.updateDisplayObjectsAttributes({ brightness: -10 }, { displayObjectsQuery: 'all' });
  await expect(canvas.getCanvasData()).rejects.toThrow('effects');
  await expect(canvas.exportPrintImg()).rejects.toThrow('effects');
  worker.mockRestore();
});

test('a job with a photo that can’t be read fails', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await addPicture({ base64: 'data:image/png;base64,AAAA', originWidth: 30, originHeight: 10 });
  await expect(canvas.getCanvasData()).rejects.toThrow('could not be read');
  await expect(canvas.exportPrintImg()).rejects.toThrow('could not be read');
});

test('a large photo is made of dots without joints', async () => {
  const [width, height, wave] = [600, 900, 66];
  const photo = Object.assign(document.createElement('canvas'), { width, height });
  const painter = photo.getContext('2d')!;
  painter.fillStyle = 'rgb(130, 130, 130)';
  painter.fillRect(0, 0, width, height);
  await addPicture({ base64: photo.toDataURL(), filterList: ['dot'] });
  const [record] = await canvas.getCanvasData();
  const { data } = record!.imageData!;
  // Reads the red channel. Counting rows by the photo's width works because the photo is opaque,
  // so no border is cut off.
  const levelAt = (row: number, column: number) => data[4 * (row * width + column)]!;
  // Compares each row with the one that lies 66 rows below, over the first 66 columns. The photo
  // is an even grey, so its dots should repeat. Where two separately made parts met with shifted
  // dots, the average difference of a row would jump.
  const differences = Array.from({ length: height - wave }, (_, row) => {
    let sum = 0;
    for (let at = 0; at < wave; at++) sum += Math.abs(levelAt(row, at) - levelAt(row + wave, at));
    return sum / wave;
  });
  expect(Math.max(...differences)).toBeLessThan(100);
});

test.each([
  ['turned', { angle: 30 }, 0.12],
  // A job gets the picture with its own pixels: finer ones would mix black and white to grey.
  ['cut out', { mask: { type: 'CIRCLE', offsetX: 0, offsetY: 0, width: 10, height: 10 } }, 1],
])('a coarse picture has sharp edges when it is %s', async (_name, record, jobBlur) => {
  const picture = Object.assign(document.createElement('canvas'), { width: 10, height: 10 });
  picture.getContext('2d')!.fillRect(0, 0, 10, 10);
  await addPicture({ base64: picture.toDataURL(), x: 40, y: 40, scale: { x: 4, y: 4 }, ...record });
  // The share of half-transparent pixels among those that show anything. Each fourth value is the
  // alpha; 0 lies outside of the picture and is left out, and 250 or more counts as solid. A sharp
  // edge gives a share near 0.
  const blurOf = ({ data }: ImageData) => {
    const levels = data.filter((level, at) => at % 4 === 3 && level > 0);
    return levels.filter((level) => level < 250).length / levels.length;
  };
  const [element] = await canvas.getCanvasData();
  expect(blurOf(element!.imageData as ImageData)).toBeLessThan(jobBlur);
  const { canvas: print } = await canvas.exportPrintImg({ objShot: { mode: 'svg-canvas', scaleNum: 10 } });
  expect(blurOf(print.getContext('2d')!.getImageData(0, 0, print.width, print.height))).toBeLessThan(0.02);
});

test.each([
  ['by a circle', { type: 'CIRCLE', offsetX: 0, offsetY: 0, width: 40, height: 40 }, 0.08],
  ['by a circle, with larger dots', { type: 'CIRCLE', offsetX: 5, offsetY: 5, width: 30, height: 30 }, 0.2],
  ['by the frame of a drawing', { type: 'PATH', offsetX: 0, offsetY: 0, dPath: 'M0 0H40V40H0Z' }, 0.2],
  ['between its dots', { type: 'RECT', offsetX: 5.4, offsetY: 5.7, width: 20.3, height: 20.3 }, 0.1],
])('a dithered photo keeps its black and white when it is cut out %s', async (_name, mask, side) => {
  const picture = Object.assign(document.createElement('canvas'), { width: 40, height: 40 });
  const painter = picture.getContext('2d')!;
  for (let at = 0; at < 1600; at++) {
    // Adding the row number shifts each row by one, which makes a chessboard: pixel 0 is black and
    // pixel 40, right below it, gives 41 and is white. As a row has an even 40 pixels, the index
    // alone would give upright stripes.
    painter.fillStyle = (at + Math.floor(at / 40)) % 2 ? '#fff' : '#000';
    painter.fillRect(at % 40, Math.floor(at / 40), 1, 1);
  }
  const photo = await addPicture({ base64: picture.toDataURL(), scale: { x: side, y: side }, mask });
  // Collects the red levels of fully opaque pixels only, as a soft edge of the mask is allowed.
  // Any mixing of neighbouring dots would add a grey level to the set.
  const levelsOf = ({ data }: ImageData) =>
    new Set(data.filter((_, at) => at % 4 === 0 && data[at + 3] === 255));
  const [element] = await canvas.getCanvasData();
  expect(levelsOf(element!.imageData as ImageData)).toEqual(new Set([0, 255]));
  // The same after it was erased or cropped.
  const { surface } = await canvas.cloneImageProcessDisplay(photo);
  expect(levelsOf(readPixels(surface))).toEqual(new Set([0, 255]));
  surface.getContext('2d')!.clearRect(0, 0, surface.width, surface.height);
  expect(levelsOf(readPixels(surface))).toEqual(new Set());
});

test('an area far beyond a photo gets no more pixels than a picture may have', async () => {
  const photo = await addPicture();
  // At 0.5 units for each pixel, this width would need two million pixels.
  const area = { x: 10, y: 10, width: 1e6, height: 10 };
  const { oWidth, imgData } = await canvas.configDisplayBitMap({}, photo, area);
  // Four bytes for each pixel of the greatest width, so the picture is a single row high.
  expect([oWidth, imgData!.length]).toEqual([getMaxImageSize(), 4 * getMaxImageSize()]);
});

test('a turned photo gets no more pixels than a canvas of the phone can hold', async () => {
  const photo = await addPicture({ angle: 40 });
  const area = { x: 0, y: 0, width: 1000, height: 1000 };
  const { oWidth = 0, oHeight = 0 } = await canvas.configDisplayBitMap({}, photo, area);
  // The lower limit catches a picture that is made much coarser than it needs to be: the result
  // has to lie between about 8.4 and 16.8 million pixels. A record without a size counts as 0 and
  // fails here.
  expect(oWidth * oHeight).toBeGreaterThan(2 ** 23);
  expect(oWidth * oHeight).toBeLessThanOrEqual(2 ** 24);
});

test('a photo is part of the job while its copies are tried out', async () => {
  const photo = await addPicture();
  canvas.selectSpecDisplays([photo.id]);
  canvas.batchCreateOnTemp('createLinerArrays', { colNum: 2, colSpace: 5, rowNum: 1, rowSpace: 0 });
  const [record] = await canvas.getCanvasData({ clearSelected: false });
  expect(record).toMatchObject({ oWidth: 20, oHeight: 10 });
  // The photo itself is not drawn during the trial, yet it was delivered above. Reading must also
  // leave it undrawn, or it would appear among its copies.
  expect(photo.renderable).toBe(false);
});

test('in the print view, too, a photo is cut by the area of its mask, not by the mask’s colours', async () => {
  canvas.updateDisplayConfig({ viewType: 'print' });
  const photo = await addPicture();
  const [shape] = canvas.addDisplayToContainerByJSON([{ type: 'RECT', x: 16, y: 13, width: 5, height: 4 }]);
  const placeOfShape = async () => place((await canvas.getCanvasData({ ids: [shape!.id] }))[0]!);
  const before = await placeOfShape();
  canvas.selectSpecDisplays([photo.id, shape!.id]);
  canvas.selectedBuildAndStartEditMaskAction();
  canvas.endEditMaskAction();
  const [record] = await canvas.getCanvasData();
  const opaque = record!.imageData!.data.filter((level, at) => at % 4 === 3 && level > 0);
  // The shape lies wholly within the red part, which reaches from 15 to 25 and from 12.5 to 17.5.
  // Its 5 x 4 units are 10 x 8 pixels at a scale of 0.5.
  expect(opaque).toHaveLength(10 * 8);
  canvas.selectSpecDisplays([photo.id]);
  canvas.selectedReleaseMaskAction();
  expect(shape!.viewType).toBe('print');
  // The shape has been a mask in between and must come back at the place it had.
  expect(await placeOfShape()).toEqual(before);
});

test('a picture that shows nothing keeps its box and writes no file', async () => {
  const empty = document.createElement('canvas');
  await addPicture({ base64: empty.toDataURL(), scale: { x: 0.1, y: 0.1 } });
  // Would make the whole job fail if it were called, so a job that succeeds proves that nothing
  // was exported.
  const dataImageExport = () => Promise.reject(new Error('nothing to write'));
  const [record] = await canvas.getCanvasData({ dataImageExport });
  // A new canvas element has 300 x 150 pixels, which a scale of 0.1 turns into 30 x 15 units.
  expect(place(record!)).toEqual([10, 10, 30, 15]);
  expect(record).toMatchObject({ imageData: null, bound: { top: null, left: null } });
});

test('a filled shape is painted, and its pixels lie where it was drawn', async () => {
  // A square of 20 x 20 without its lower right quarter, so that a wrong turn can be told from the
  // right one.
  const dPath = 'M0 0H20V10H10V20H0Z';
  canvas.addDisplayToContainerByJSON([
    { type: 'PATH', dPath, x: 30, y: 40, angle: 90, isFill: true, layerColor: '#2366ff' },
  ]);
  const [record] = await canvas.getCanvasData();
  const { imgData, oWidth, oHeight } = record!;
  // 600 pixels for 20 units are 30 for each unit, the factor that colorAt uses to get from a place
  // in the world to a pixel.
  expect([oWidth, oHeight, record!.path]).toEqual([600, 600, undefined]);
  const colorAt = (x: number, y: number) => {
    const at = 4 * (Math.round((y - record!.y) * 30) * oWidth! + Math.round((x - record!.x) * 30));
    return [...imgData!.slice(at, at + 4)];
  };
  // Turned by a quarter about its corner, the missing part has come to the lower left.
  const { x, y } = record!;
  expect([colorAt(x + 15, y + 15), colorAt(x + 5, y + 15)]).toEqual([
    [35, 102, 255, 255],
    [0, 0, 0, 0],
  ]);
});

test('a matrix moves the data, not the design', async () => {
  canvas.addDisplayToContainerByJSON([{ type: 'RECT', x: 10, y: 10, width: 20, height: 10 }]);
  await addPicture({ x: 50 });
  const before = canvas.getMultiDisplayJSON();
  const prependMatrix = { a: 2, b: 0, c: 0, d: 2, tx: 5, ty: 0 };
  const [rect, picture] = await canvas.getCanvasData({ prependMatrix });
  // Each place is doubled and then moved by 5 to the right: x becomes 2 * 10 + 5 = 25. The picture
  // is cut to its red part first, so it starts from 55, 12.5 and arrives at 115, 25.
  expect(place(rect!)).toEqual([25, 20, 40, 20]);
  expect(place(picture!)).toEqual([115, 25, 20, 10]);
  expect(canvas.getMultiDisplayJSON()).toEqual(before);
});

test('a design that changes while it is read gives no half job', async () => {
  await addPicture();
  const [other] = canvas.addDisplayToContainerByJSON([{ type: 'RECT', width: 10, height: 10 }]);
  // Not awaited, so that the removal below falls into the time of the reading.
  const data = canvas.getCanvasData();
  canvas.removeElements([other!.id]);
  await expect(data).rejects.toThrow('changed while it was read');

  // Otherwise the job would contain the picture in its old state, and the other shape in its new one.
  canvas.addDisplayToContainerByJSON([{ type: 'RECT', width: 10, height: 10 }]);
  canvas.selectAll();
  for (const change of [{ x: 40 }, { layerTag: '#fe0002', layerColor: '#fe0002' }, { brightness: 20 }]) {
    const dataImageExport = async () => {
      canvas.updateSelectedAttributes(change);
      return '';
    };
    // The change is made to the selected displays, so the selection has to survive the start of
    // the reading. If it were cleared, nothing would change and the job would succeed.
    const changed = canvas.getCanvasData({ dataImageExport, clearSelected: false });
    await expect(changed).rejects.toThrow('changed while it was read');
  }
});

test.each([
  ['alone', 0, { width: 20, height: 10 }],
  ['inside of another one', 1, { width: 20, height: 10 }],
  ['one of them the first photo itself', 0, { width: 20, height: 10, id: 'photo' }],
  ['as large as the picture is', 0, {}],
])('copies of a photo in a component are burnt: %s', async (_, depth, own) => {
  const photo = { type: 'BITMAP', base64: framedPicture(), offsetX: 0, offsetY: 0, ...own };
  const operations = [{ key: 'linearArray', params: { colNum: 2, rowNum: 1, colSpace: 5 } }];
  const component = { type: 'COMPONENT', offsetX: 10, offsetY: 10 };
  const copies = { ...component, id: 'copies', template: [photo], operations };
  canvas.addDisplayToContainerByJSON([depth ? { ...component, template: [copies] } : copies]);
  // If each copy's arrival caused all of them to be made anew, no job could read them.
  const records = await canvas.getCanvasData({ trimImage: false });
  // Each component adds its offset of 10, so the nested copies start at 20. The second copy
  // follows after the width of the first and a gap of 5: 20 + 20 + 5 = 45.
  const first = 10 + 10 * depth;
  const { width, height } = { width: 40, height: 20, ...own };
  expect(records.map(place)).toEqual([
    [first, first, width, height],
    [first + width + 5, first, width, height],
  ]);
});

test('a job fails, and burns no hidden part, when an edit of a photo’s mask begins while it is read', async () => {
  await addPicture();
  // Leaves columns 10 to 20 of the picture, which are all red. The record is therefore 10 pixels
  // wide at the end, where the whole red part would give 20.
  const mask = { type: 'RECT', offsetX: 10, offsetY: 0, width: 10, height: 20 };
  await addPicture({ id: 'masked', mask });
  const dataImageExport = async () => {
    canvas.selectSpecDisplays(['masked']);
    canvas.selectedStartEditMaskAction();
  };
  await expect(canvas.getCanvasData({ dataImageExport })).rejects.toThrow('changed while it was read');
  // The failed job leaves nothing behind that would stop the next one, which delivers both photos,
  // the second still cut by its mask.
  expect(await canvas.getCanvasData()).toMatchObject([{}, { oWidth: 10 }]);
});

test('a path whose contours are edited keeps its place in the job, and hidden parts are no part of it', async () => {
  canvas.removeElements('all');
  const square = { type: 'PATH', dPath: 'M0,0H9V9H0Z', y: 10 };
  canvas.addDisplayToContainerByJSON([
    { ...square, id: 'low', x: 10, zOrder: 1 },
    { ...square, id: 'middle', x: 30, zOrder: 2 },
    { ...square, id: 'top', x: 50, zOrder: 3 },
  ]);
  // The lowest path is the one being edited, so it would show up in another position if the edit
  // changed its place in the order.
  canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: 'low' });
  const ids = async () => (await canvas.getCanvasData()).map(({ id }) => id);
  expect(await ids()).toEqual(['low', 'middle', 'top']);
  canvas.removeElements('all');
  const template = [
    { type: 'RECT', id: 'shown', offsetX: 0, offsetY: 0, width: 9, height: 9 },
    { type: 'RECT', id: 'hidden', offsetX: 20, offsetY: 0, width: 9, height: 9, visible: false },
  ];
  canvas.addDisplayToContainerByJSON([{ type: 'COMPONENT', offsetX: 10, offsetY: 10, template }]);
  expect(await canvas.getCanvasData({ excludeHidden: true })).toHaveLength(1);
});

test.each([
  ['a design that is read quickly is read in one piece', 0, ['design', 'page']],
  ['the page goes on while a large design is read', 300, ['page', 'design']],
])('%s', async (_, timeOfShape, order) => {
  const shape = { type: 'RECT', width: 10, height: 10 };
  canvas.addDisplayToContainerByJSON([shape, shape]);
  let now = 0;
  // The clock moves only when it is read. With 0 no time ever seems to pass, so the reading has no
  // reason to pause; with 300 each look at the clock finds it 300 ms later.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += timeOfShape));
  const ends: string[] = [];
  // A message arrives as a task of its own, which has to wait until the running code and all its
  // microtasks are done. "page" can therefore come first only if the reading really gives way to
  // the browser, and not if it merely awaits promises that are already settled.
  const { port1, port2 } = new MessageChannel();
  const page = new Promise((resolve) => (port1.onmessage = resolve)).then(() => ends.push('page'));
  port2.postMessage('');
  await Promise.all([page, canvas.getCanvasData().then(() => ends.push('design'))]);
  // Restored before the check, so that a failing one doesn't leave the false clock to the
  // following code.
  clock.mockRestore();
  expect(ends).toEqual(order);
});
