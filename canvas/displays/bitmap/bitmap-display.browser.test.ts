/*
 * Checks picture displays in a browser: loading, effects, masks, hits, painting off screen, and
 * what becomes of damaged or very large files. Many tests draw their source on a canvas, pass it
 * as a data URL through the factory or the SVG loader, wait for the display, and compare single
 * pixels or the JSON record. Limits of browsers, such as canvases that stay empty, decoding that
 * never ends or coarse smoothing, are imitated by spies on prototypes. Those spies act on the
 * whole page, so a test that needs the real behaviour again has to restore them first.
 */
import { autoDetectRenderer, Container, Rectangle } from 'pixi.js';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { loadBitmapDisplay } from '../../io/svg/loaders';
import { loadSvgAsImage } from '../../io/svg/svg-pictures';
import { loadPathGeometryKit } from '../../kit/path-kit';
import type { DisplayPatch } from '../../vocab/display-json';
import { createDisplayFn } from '../all-displays';
import { getWorldRect } from '../display-bounds';
import { extractDisplayToCanvas } from '../extract-display';
import { BitmapDisplay } from './bitmap-display';
import { canvasFit } from './canvas-fit';
import { drawWhole, imageToCanvas, readPixels } from './image-conversion';
import { loadImage, loadImageFile } from './load-image';
import { preparePicture } from './picture-texture';
import { createCanvas } from './plain-canvas';

// With `spy` the real function still runs, but a test can replace its answer for a while.
vi.mock('./canvas-fit', { spy: true });
// Without the path kit `getMaskedLocalBounds` falls back to the box of the whole picture, and the
// tests with masks would measure the wrong part.
beforeAll(loadPathGeometryKit);

/** Red, with a transparent left half. */
function picture(width: number, height: number): string {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d')!;
  context.fillStyle = 'rgb(200, 0, 0)';
  context.fillRect(width / 2, 0, width / 2, height);
  return canvas.toDataURL();
}

/**
 * Waits for the picture and for effects that are finished later. An unreadable picture doesn't
 * reject here: the display catches the error and sets `isPictureMissing`.
 */
async function load(record: DisplayPatch): Promise<BitmapDisplay> {
  const bitmap = createDisplayFn('BITMAP', record) as BitmapDisplay;
  await bitmap.asyncRenderComputeTask();
  return bitmap;
}

/**
 * The coordinates count stored pixels, which can be fewer than those of the original. The result
 * is red, green, blue and alpha, with the effects applied.
 */
function colorAt(bitmap: BitmapDisplay, x: number, y: number): number[] {
  const image = bitmap.getTextureImageSource()!;
  const canvas = new OffscreenCanvas(image.width, image.height);
  const context = canvas.getContext('2d')!;
  context.drawImage(image, 0, 0);
  return [...context.getImageData(x, y, 1, 1).data];
}

test('a picture comes back from its record with its place, its effects and its mask', async () => {
  const world = new Container();
  const mask = {
    type: 'CIRCLE',
    offsetX: 20,
    offsetY: 0,
    width: 20,
    height: 20,
    scale: { x: 0.01, y: 0.01 },
  };
  const attributes = { brightness: 10, filterList: ['binary'], grayValue: [10, 200] };
  const bitmap = world.addChild(
    await load({
      base64: picture(40, 20),
      offsetX: 3,
      x: 3,
      y: 4,
      scale: { x: 2, y: 2 },
      mask,
      ...attributes,
    }),
  );
  const record = bitmap.toJSON(world, { texture: true });
  // The width is the one in the world, 40 * 2 = 80, while `originWidth` stays in pixels. `isGray`
  // was not given: the constructor adds it, because the range [10, 200] differs from the full 0 to
  // 255.
  expect(record).toMatchObject({ ...attributes, x: 3, width: 80, height: 40, originWidth: 40, isGray: true });
  // The display fills the mask in order to cut with it, but the record has to carry the fill that
  // the mask had before.
  expect(record.mask).toMatchObject({ type: 'CIRCLE', offsetX: 20, isFill: false });
  // Only the masked part counts: it starts at 3 + 20 * 2 = 43 and is 20 * 2 = 40 wide.
  expect(getWorldRect(bitmap)).toMatchObject({ x: expect.closeTo(43, 1), width: expect.closeTo(40, 1) });
  const again = world.addChild(await load(record));
  expect(again.toJSON(world, { texture: true })).toEqual(record);
  expect(bitmap.toJSON(world).base64).toBe('');
});

test('only the visible part of a picture is hit', async () => {
  const bitmap = await load({ base64: picture(40, 20) });
  // 5 lies in the transparent half, 25 is opaque and inside the mask that follows, and 38 is
  // opaque but beyond the mask's right edge at 30.
  const hits = () => [5, 25, 38].map((x) => bitmap.containsPointExact({ x, y: 2 }));
  expect(hits()).toEqual([false, true, true]);
  bitmap.importMaskJSON({ type: 'RECT', offsetX: 0, offsetY: 0, width: 30, height: 20 });
  expect(hits()).toEqual([false, true, false]);
  bitmap.importMaskJSON(null);
  expect(hits()).toEqual([false, true, true]);
});

test('effects start from the picture itself and leave it as it was', async () => {
  const bitmap = await load({ base64: picture(40, 20), colorInverted: true });
  // Inverted red is 255 - 200 = 55. Had the second change started from this result instead of the
  // stored picture, the original colour could not simply come back by switching the effect off.
  expect(colorAt(bitmap, 30, 5)).toEqual([55, 255, 255, 255]);
  bitmap.parseJSON({ colorInverted: false, base64: '' });
  expect(colorAt(bitmap, 30, 5)).toEqual([200, 0, 0, 255]);
});

test('a large picture is adjusted at once in a small copy, and then exactly', async () => {
  const bitmap = await load({ base64: picture(2000, 1000) });
  bitmap.parseJSON({ colorInverted: true });
  // Read without waiting, while only the small copy has the effect. The next change arrives before
  // the full picture was awaited, and the pixels at the end must show that last change alone.
  expect(bitmap.getTextureImageSource()!.width).toBeLessThan(1000);
  bitmap.parseJSON({ colorInverted: false, brightness: 10 });
  await bitmap.asyncRenderComputeTask();
  expect(bitmap.getTextureImageSource()!.width).toBe(2000);
  // The browser can free the pixels of an image, but not those of a canvas.
  expect(bitmap.getTextureImageSource()).toBeInstanceOf(HTMLImageElement);
  expect(colorAt(bitmap, 1500, 5)).toEqual([240, 40, 40, 255]);
});

test('a photo that is too large for the phone’s canvases keeps its effects and its size', async () => {
  const huge = { width: 5000, height: 4000 };
  // The browser reports no error.
  const blank = vi.spyOn(CanvasRenderingContext2D.prototype, 'putImageData').mockReturnValue(undefined);
  // While writing pixels has no effect, the size doesn't fit. That answer must not be remembered,
  // as the same size fits once writing works again.
  expect(canvasFit(huge)).toBeLessThan(0.9);
  blank.mockRestore();
  expect(canvasFit(huge)).toBe(1);
  // A size that did fit is remembered, so asking again may not touch a canvas.
  const ask = vi.spyOn(CanvasRenderingContext2D.prototype, 'putImageData');
  expect(canvasFit(huge)).toBe(1);
  expect(ask, 'again').not.toHaveBeenCalled();
  ask.mockRestore();

  // Pretends that canvases hold at most 200 pixels in width: a picture of 400 gets the factor 0.5
  // and is stored with 200.
  vi.mocked(canvasFit).mockImplementation(({ width }) => Math.min(1, 200 / width));
  const bitmap = await load({ base64: picture(400, 200), colorInverted: true });
  const { result: added } = await loadBitmapDisplay({ source: await loadImage(picture(400, 200)) });
  vi.mocked(canvasFit).mockRestore();
  expect(bitmap.getTextureImageSource()!.width).toBe(200);
  // 150 is a stored pixel in the right half of 200. The bounds below still count the 400 pixels of
  // the original.
  expect(colorAt(bitmap, 150, 5)).toEqual([55, 255, 255, 255]);
  expect(bitmap.getLocalBounds()).toMatchObject({ width: 400, height: 200 });
  // Not a canvas, as those of eight photos would use up a phone's memory.
  expect(added.getTextureImageSource()).toBeInstanceOf(HTMLImageElement);
  expect(added.getTextureImageSource()!.width).toBe(200);
  expect(added.getLocalBounds()).toMatchObject({ width: 400, height: 200 });
});

test('the graphics card gets the first picture of an animated one, as jobs do', async () => {
  const base64 = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
  const { result } = await loadBitmapDisplay({ source: await loadImage(base64) });
  // Both ways into a design are checked: from a record, and from an image that is added.
  for (const bitmap of [await load({ base64 }), result])
    expect(bitmap.getTextureImageSource()).toBeInstanceOf(HTMLCanvasElement);
  const sticker =
    'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACGFjVEwAAAABAAAAALQt6aAAAAAKSURBVHicY2AAAAACAAFIr6RxAAAAAElFTkSuQmCC';
  expect((await load({ base64: sticker })).getTextureImageSource()).toBeInstanceOf(HTMLCanvasElement);
  // 1100 pixels wide. A canvas would keep a photo's memory.
  const large = await load({ base64: base64.replace('hAQAB', 'hTAQB') });
  expect((large.getTextureImageSource() as HTMLImageElement).src).toMatch(/^blob:/);
});

test('a page that may not open its own files shows all pixels of an adjusted picture', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const bitmap = await load({ base64: picture(2000, 1000) });
  // Replaced only after loading, so that just the adjusted picture is affected. Its blob address
  // leads nowhere, yet all 2000 pixels have to arrive.
  const refused = vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:nothing');
  bitmap.parseJSON({ colorInverted: true });
  await bitmap.asyncRenderComputeTask();
  refused.mockRestore();
  expect(bitmap.getTextureImageSource()!.width).toBe(2000);
  expect(colorAt(bitmap, 1500, 5)).toEqual([55, 255, 255, 255]);
});

test('a display is painted as it lies, and keeps its place among its neighbours', async () => {
  const renderer = await autoDetectRenderer({ preference: 'webgl' });
  const bitmap = await load({ base64: picture(40, 20), scale: { x: 2, y: 2 }, visible: false });
  // The scale of 7 belongs to the parent and must not show in the result.
  const world = new Container({ scale: 7, children: [new Container(), bitmap, new Container()] });
  const order = [...world.children];
  // The picture lies there with 80 by 40 units. Scale 2 would make this 160 by 80, and `maxSize`
  // halves it to 80 by 40, hence the 0.5.
  const { canvas, imageDataScale } = extractDisplayToCanvas(renderer, bitmap, { scale: 2, maxSize: 80 });
  expect([canvas.width, canvas.height, imageDataScale]).toEqual([80, 40, 0.5]);
  const { data } = canvas.getContext('2d')!.getImageData(0, 20, 80, 1);
  // There are four bytes for each pixel. The first value is the alpha of pixel 10, in the
  // transparent half; the others are the whole of pixel 60, in the red half.
  expect([data[4 * 10 + 3], ...data.slice(4 * 60, 4 * 61)]).toEqual([0, 200, 0, 0, 255]);
  expect(world.children).toEqual(order);
  expect(bitmap.visible).toBe(false);
  renderer.destroy();
});

test('what is half transparent keeps its colour when it is painted', async () => {
  const renderer = await autoDetectRenderer({ preference: 'webgl' });
  const bitmap = await load({ base64: picture(40, 20) });
  bitmap.alpha = 0.5;
  const { canvas } = extractDisplayToCanvas(renderer, bitmap);
  // The red has to stay near 200. If it were still multiplied by the alpha, it would be about 100.
  // The precision of -1 allows the alpha to differ from 128 by less than 5.
  const [red, , , alpha] = canvas.getContext('2d')!.getImageData(30, 5, 1, 1).data;
  expect(red).toBeGreaterThan(195);
  expect(alpha).toBeCloseTo(128, -1);
  renderer.destroy();
});

test('of a masked picture only the visible part is painted and copied', async () => {
  const renderer = await autoDetectRenderer({ preference: 'webgl' });
  const mask = { type: 'RECT', offsetX: 25, offsetY: 5, width: 10, height: 10 };
  const bitmap = await load({ base64: picture(40, 20), scale: { x: 4, y: 2 }, mask });
  // The clone is measured in the parent. Without one the bitmap itself would be used, where its
  // scale doesn't count, and the clone would be 40 by 20.
  new Container().addChild(bitmap);
  for (const withStroke of [false, true]) {
    const { canvas } = extractDisplayToCanvas(renderer, bitmap, { padding: 1, withStroke });
    // The mask leaves 10 * 4 = 40 by 10 * 2 = 20, and the padding adds 1 on each side.
    expect([canvas.width, canvas.height]).toEqual([42, 22]);
  }
  const clone = bitmap.cloneWithoutCompress();
  // As high as its pixels, and twice as wide, as it lies there.
  expect([clone.width, clone.height]).toEqual([80, 20]);
  // The frame is in the clone's own units, one for each stored pixel, so the mask reaches from 25
  // to 35 there, whatever the clone's scale. The index below picks the alpha of row 10.
  const { pixels } = renderer.extract.pixels({ target: clone, frame: new Rectangle(0, 0, 40, 20) });
  expect([22, 27, 33, 38].map((x) => pixels[4 * (10 * 40 + x) + 3])).toEqual([0, 255, 255, 0]);
  clone.destroy({ children: true, texture: true });
  renderer.destroy();
});

test('the SVG of a picture shows its effects and only the part that the mask leaves', async () => {
  const bitmap = await load({ base64: picture(40, 20) });
  // The address can be an object that encodes the picture only when it is turned into text, which
  // `String` does.
  const inSvg = () => String(bitmap.getSVGShape().attrs['xlink:href']);
  // Without effects and mask the original data is passed on and not encoded again.
  expect(inSvg()).toBe(bitmap.originBase64);
  bitmap.parseJSON({ colorInverted: true });
  expect(colorAt(await load({ base64: inSvg() }), 30, 10)).toEqual([55, 255, 255, 255]);
  bitmap.parseJSON({ colorInverted: false });
  bitmap.importMaskJSON({ type: 'RECT', offsetX: 25, offsetY: 5, width: 10, height: 10 });
  const { attrs } = bitmap.getSVGShape();
  expect(attrs).toMatchObject({ x: 25, y: 5, width: 10, height: 10 });
  const shown = await load({ base64: String(attrs['xlink:href']) });
  // The image now holds only the masked part, so its point (5, 5) is (30, 10) in the whole
  // picture.
  expect(colorAt(shown, 5, 5)).toEqual([200, 0, 0, 255]);
});

test.each([40, 2000])(
  'a photo of %i pixels whose file lacks its end is painted all the same',
  async (side) => {
    const renderer = await autoDetectRenderer({ preference: 'webgl' });
    const { canvas: photo, context } = createCanvas({ width: side, height: side });
    context.fillStyle = 'rgb(200, 0, 0)';
    context.fillRect(0, 0, side, side);
    const [head, content] = photo.toDataURL('image/jpeg').split(',');
    // The last two bytes of a JPEG file are its end marker. Everything before them stays intact.
    const base64 = `${head},${btoa(atob(content!).slice(0, -2))}`;
    const { result } = await loadBitmapDisplay({ source: await loadImage(base64) });
    for (const bitmap of [await load({ base64 }), result]) {
      const { canvas } = extractDisplayToCanvas(renderer, bitmap);
      // JPEG doesn't keep colours exactly, so the red of 200 is only compared with a lower limit.
      expect(canvas.getContext('2d')!.getImageData(5, 5, 1, 1).data[0]).toBeGreaterThan(190);
    }
    renderer.destroy();
  },
);

test('a picture that cannot be read keeps its place and its record', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const base64 = 'data:image/png;base64,AAAA';
  // With no image to measure, the stated original size is what gives the display its box and the
  // record its width and height.
  const bitmap = await load({ base64, originWidth: 30, originHeight: 10 });
  expect(bitmap.isPictureMissing).toBe(true);
  expect(bitmap.isVaild()).toBe(true);
  expect(bitmap.toJSON(new Container(), { texture: true })).toMatchObject({ base64, width: 30, height: 10 });
});

test.each([
  ['http://192.0.2.1:8080/cnc/cmd?cmd=M3', 'https://192.0.2.1:8080/cnc/cmd?cmd=M3'],
  ['//192.0.2.1/processing/stop', 'https://192.0.2.1/processing/stop'],
  [`${location.origin}/picture`, undefined],
])(
  'a design with the picture address %s can’t give a machine an order, and still shows the picture',
  async (base64, asked) => {
    // Fetched before `fetch` is replaced, as the data URL needs the real one.
    const file = await (await fetch(picture(30, 10))).blob();
    // Each call gets a new response, because the body of a response can be read only once.
    const ask = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response(file));
    const open = vi.spyOn(HTMLImageElement.prototype, 'src', 'set');
    expect((await load({ base64 })).isPictureMissing).toBe(false);
    // Setting `src` would already send the request, so an address of another origin may never
    // reach an image element. One of the page's own origin is opened directly.
    expect(open.mock.calls.flat().includes(base64)).toBe(!asked);
    // The request has to go out once, over https, and fail on a redirect instead of following it.
    if (asked)
      expect(ask).toHaveBeenCalledExactlyOnceWith(asked, expect.objectContaining({ redirect: 'error' }));
    vi.restoreAllMocks();
  },
);

test('a picture that is too large to be written is saved with fewer pixels', async () => {
  const image = new Image();
  // Wider than the canvases that common browsers allow, so the saved picture needs fewer pixels.
  // Its record still states the original size, which the last check reads.
  const drawing =
    '<svg xmlns="http://www.w3.org/2000/svg" width="70000" height="10"><path d="M0 0H9V9"/></svg>';
  image.src = `data:image/svg+xml,${encodeURIComponent(drawing)}`;
  await image.decode();
  const saved = new BitmapDisplay(image).toJSON(new Container(), { texture: true });
  const opened = await load(saved);
  expect(opened.isPictureMissing).toBe(false);
  expect([opened.width, opened.height]).toEqual([70_000, 10]);
});

test('a large picture keeps its thin lines, also where the browser mixes only four of its pixels', () => {
  // The setter does nothing now, so the canvas keeps its default smoothing, as in a browser
  // without the better one.
  const quality = vi.spyOn(CanvasRenderingContext2D.prototype, 'imageSmoothingQuality', 'set');
  quality.mockImplementation(() => {});
  const { canvas: photo, context } = createCanvas({ width: 3000, height: 3000 });
  // Ten pixels become one along each side, so a line of 4 can fall between the few pixels that are
  // mixed.
  context.lineWidth = 4;
  context.moveTo(100, 0);
  context.lineTo(1700, 3000);
  context.stroke();
  const side = 300;
  const { context: painter } = createCanvas({ width: side, height: side });
  drawWhole(painter, photo, { width: side, height: side });
  const copy = imageToCanvas(photo, { width: side, height: side }).getContext('2d')!;
  quality.mockRestore();
  for (const painted of [painter, copy]) {
    const { data } = painted.getImageData(0, 0, side, side);
    // Collects the rows in which something is painted. Entry 1203 is an alpha value, as 1203 % 4
    // is 3, and belongs to pixel 300, the first of row 1. All 300 rows must occur, or the line has
    // gaps.
    const rows = [...data].flatMap((level, at) =>
      at % 4 === 3 && level > 0 ? Math.floor(at / 4 / side) : [],
    );
    expect(new Set(rows).size).toBe(side);
  }
});

test('thin lines of a photo survive in a browser that mixes only four pixels when it makes a picture smaller', async () => {
  const { canvas: photo, context } = createCanvas({ width: 4096, height: 16 });
  // One opaque column in every four, which mixing too few pixels could miss altogether.
  for (let x = 0; x < photo.width; x += 4) context.fillRect(x, 0, 1, 16);
  const image = await loadImage(photo.toDataURL());
  vi.spyOn(CanvasRenderingContext2D.prototype, 'imageSmoothingQuality', 'set').mockImplementation(() => {});
  const { small } = await preparePicture(image);
  vi.mocked(canvasFit).mockReturnValueOnce(0.5);
  vi.spyOn(CanvasRenderingContext2D.prototype, 'putImageData').mockReturnValue(undefined);
  const painted = imageToCanvas(image, { width: 1000, height: 16 });
  vi.restoreAllMocks();
  // No pixel of the small copy may be fully transparent, as that would be a place where the lines
  // were lost.
  expect(readPixels(small!).data.filter((_, at) => at % 4 === 3)).not.toContain(0);
  // Here half the size fits and writing pixels has no effect, yet something must have been
  // painted.
  expect(readPixels(painted).data.some((level) => level > 0)).toBe(true);
});

test('a photo without the end of its file is painted, also where the browser drops it after decoding', async () => {
  const { canvas, context } = createCanvas({ width: 40, height: 40 });
  context.fillRect(0, 0, 40, 40);
  const [head, content] = canvas.toDataURL('image/jpeg').split(',');
  const damaged = `${head},${btoa(atob(content!).slice(0, -2))}`;
  // Holds the address whose pixels the imitated browser has dropped. The first decoding of the
  // damaged file works and enters it here; after that, decoding it fails and drawing it paints
  // nothing.
  const dropped = new Set<unknown>();
  // The real methods are taken before the spies replace them, since the spies call them.
  const { decode } = HTMLImageElement.prototype;
  const { drawImage } = CanvasRenderingContext2D.prototype;
  vi.spyOn(HTMLImageElement.prototype, 'decode').mockImplementation(async function (this: HTMLImageElement) {
    if (dropped.has(this.src)) throw new DOMException('Decoding error.', 'EncodingError');
    if (this.src === damaged) dropped.add(damaged);
    await decode.call(this);
  });
  vi.spyOn(CanvasRenderingContext2D.prototype, 'drawImage').mockImplementation(function (
    this: CanvasRenderingContext2D,
    ...args: unknown[]
  ) {
    if (!dropped.has((args[0] as HTMLImageElement).src)) drawImage.apply(this, args as never);
  });
  // A second time, as for another job.
  const pictures = [await loadImage(damaged), await loadImage(damaged)];
  // Also in a page in the background. Such a browser mixes only four pixels.
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  vi.spyOn(CanvasRenderingContext2D.prototype, 'imageSmoothingQuality', 'set').mockImplementation(() => {});
  pictures.push(await loadImage(damaged));
  // Read while the spies still act: an image that pointed to the damaged file would give an alpha
  // of 0 instead of 255.
  const levels = pictures.map((picture) => readPixels(picture).data[3]);
  vi.restoreAllMocks();
  expect(levels).toEqual([255, 255, 255]);
});

test('a damaged photo of which the browser paints nothing counts as missing', async () => {
  const { canvas, context } = createCanvas({ width: 40, height: 40 });
  context.fillRect(0, 0, 40, 40);
  const damaged = canvas.toDataURL();
  // The first decoding claims success and the second fails. As drawing leaves the canvas empty,
  // loading has to reject with the error of the second.
  vi.spyOn(HTMLImageElement.prototype, 'decode').mockResolvedValueOnce().mockRejectedValueOnce('damaged');
  vi.spyOn(CanvasRenderingContext2D.prototype, 'drawImage').mockReturnValue(undefined);
  await expect(loadImage(damaged)).rejects.toBe('damaged');
  vi.restoreAllMocks();
});

test('a page that was opened in the background, where the browser decodes nothing, reads photos and drawings', async () => {
  const whole = picture(400, 400);
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  // A promise that never settles: a loader that waited for decoding alone would hang.
  vi.spyOn(HTMLImageElement.prototype, 'decode').mockReturnValue(new Promise(() => {}));
  // Restores the spies even if a check fails, so that the tests after it don't run in a page that
  // seems hidden.
  onTestFinished(() => void vi.restoreAllMocks());
  // The last byte is the alpha of the bottom right pixel, in the opaque half.
  expect(readPixels(await loadImage(whole)).data.at(-1)).toBe(255);
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>';
  expect(await loadSvgAsImage(drawing)).toMatchObject({ width: 30 });
  await expect(loadImage('data:image/png;base64,AAAA')).rejects.toThrow('can not be read');
}, 10_000);

test('half a WebP file is refused, as every job with it would fail', async () => {
  const { canvas, context } = createCanvas({ width: 400, height: 300 });
  context.fillStyle = 'white';
  context.fillRect(0, 0, 400, 300);
  for (let x = 0; x < 400; x += 8) {
    context.fillStyle = `rgb(${x % 255}, 9, ${(x * 7) % 255})`;
    context.fillRect(x, 0, 5, x);
  }
  const whole = await (await fetch(canvas.toDataURL('image/webp'))).blob();
  // Reading half of the file still succeeds at this point; the refusal is expected from the two
  // steps that follow.
  const source = await loadImageFile(whole.slice(0, whole.size / 2));
  // Functions instead of promises, so that the second attempt starts only after the first was
  // awaited, and no rejection is left unhandled.
  for (const add of [() => loadBitmapDisplay({ source }), () => preparePicture(source)])
    await expect(add()).rejects.toThrow('Nothing of the picture can be read');
});
