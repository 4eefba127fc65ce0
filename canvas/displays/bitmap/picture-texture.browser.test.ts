/*
 * Checks in a real browser that large pictures are shown, read and written without blocking the
 * page, and that the results equal those made on the page. The tests spy on canvas methods or on
 * the worker's messages to see where the work is done, then compare pixels or data URLs. Several
 * replace browser features for a while, and these must be restored before the next test or they
 * would distort it.
 */
import { autoDetectRenderer, Container, type WebGLRenderer } from 'pixi.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import { loadBitmapDisplay } from '../../io/svg/loaders';
import { createDisplayFn } from '../all-displays';
import { extractDisplayToCanvas } from '../extract-display';
import { imageToDataURL, readPixels, writeDataURL } from './image-conversion';
import { loadImage } from './load-image';
import { fileOf, openFile, readPicture } from './picture-file';
import { runEffectsAside } from './picture-thread';
import { createCanvas } from './plain-canvas';

/**
 * Wider than the small copy's 1024 pixels but below the 4096 of the largest screen copy, so a
 * sharp copy keeps the full width.
 */
const WIDTH = 3000;
const HEIGHT = 1500;

/** Every second column is black, which no smaller copy can show. */
function stripes(): string {
  const { canvas, context } = createCanvas({ width: WIDTH, height: HEIGHT });
  for (let x = 0; x < WIDTH; x++) {
    context.fillStyle = x % 2 ? 'black' : 'white';
    context.fillRect(x, 0, 1, HEIGHT);
  }
  return canvas.toDataURL();
}

test('the graphics card holds whole photos only while they are shown large, and painting always uses the whole photo', async () => {
  const renderer = (await autoDetectRenderer({
    preference: 'webgl',
    width: 400,
    height: 400,
  })) as WebGLRenderer;
  const photo = createDisplayFn('BITMAP', { base64: stripes() })!;
  await photo.asyncRenderComputeTask();
  const view = new Container({ children: [photo] });
  const stage = new Container({ children: [view] });
  // Renders one frame and returns the width of the widest texture that the renderer then manages,
  // which tells the copies apart.
  const frame = (x: number, scale: number) => {
    view.x = x;
    view.scale.set(scale);
    renderer.render(stage);
    return Math.max(...renderer.texture.managedTextures.map((texture) => texture?.pixelWidth ?? 0));
  };
  const small = 1024;
  expect(frame(0, 0.1)).toBe(small);
  // Not while fingers zoom.
  expect([frame(0, 0.9), frame(0, 1)]).toEqual([small, small]);
  // The place is now the same as in the last frame, so the sharp copy is requested. It is made
  // asynchronously, hence the polling.
  await expect.poll(() => frame(0, 1)).toBe(WIDTH);
  // The photo's right edge is at -3001 + 3000 = -1, just out of sight, so the sharp copy is
  // dropped.
  expect([frame(-WIDTH - 1, 1), frame(-WIDTH - 1, 1)]).toEqual([small, small]);

  const { canvas } = extractDisplayToCanvas(renderer, photo);
  // One row is enough, as the stripes are vertical. Each pixel has four bytes, so 4 * x is the red
  // value of column x.
  const { data } = canvas.getContext('2d')!.getImageData(0, HEIGHT - 1, WIDTH, 1);
  const columns = Array.from({ length: WIDTH }, (_, x) => data[4 * x]);
  expect(columns).toEqual(columns.map((_, x) => (x % 2 ? 0 : 255)));
  // The whole photo was needed only for painting and has to leave the card with the next frame.
  expect(frame(0, 0.1)).toBe(small);
  renderer.destroy();
});

test('an added photo is read and written outside of the page’s thread, with the same result', async () => {
  // With 1.5 million pixels it is above the limit of one million up to which the page does the
  // work itself.
  const size = { width: 1500, height: 1000 };
  const { canvas, context } = createCanvas(size);
  const noise = context.createImageData(size.width, size.height);
  // Scatters values from 0 to 250 over all channels, alpha included: the first pixel is 0, 138, 25
  // with alpha 163.
  for (let at = 0; at < noise.data.length; at++) noise.data[at] = (at * 7919) % 251;
  context.putImageData(noise, 0, 0);
  const image = await loadImage(canvas.toDataURL());
  const jpeg = await loadImage(canvas.toDataURL('image/jpeg'));

  // Records the page's own painting and writing, which should not touch a large canvas.
  const work = [
    vi.spyOn(CanvasRenderingContext2D.prototype, 'drawImage'),
    vi.spyOn(HTMLCanvasElement.prototype, 'toBlob'),
  ];
  const { result } = await loadBitmapDisplay({ source: jpeg, format: 'jpg' });
  const png = await writeDataURL(image);
  const painted = work.flatMap(({ mock }) => mock.instances as (HTMLCanvasElement | typeof context)[]);
  // `drawImage` is called on a context and `toBlob` on a canvas, so both are reduced to the
  // canvas. Small canvases are allowed.
  const large = painted.filter((one) => ('canvas' in one ? one.canvas : one).width > 100);
  for (const spy of work) spy.mockRestore();
  expect(large).toEqual([]);
  expect(result.originBase64 === imageToDataURL(jpeg, { format: 'jpg' })).toBe(true);
  expect(png === imageToDataURL(image)).toBe(true);

  const stored = { file: await fileOf(image), size };
  const read = vi.fn(() => readPixels(image));
  const operations = [{ name: 'brightness', value: 20 }] as const;
  const aside = await runEffectsAside(read, operations, { stored });
  // Must come before the next call, which has no stored file and therefore does read the pixels on
  // the page.
  expect(read).not.toHaveBeenCalled();
  const { image: expected } = await runEffectsAside(read, operations);
  expect(aside.image.data.every((value, at) => value === expected.data[at])).toBe(true);
});

test('the page writes a photo itself when the browser has silently ended the other thread', async () => {
  const { canvas, context } = createCanvas({ width: 1500, height: 1000 });
  context.fillRect(100, 100, 900, 500);
  // Messages vanish without an error or an answer, so only a time limit can end the wait.
  const ended = vi.spyOn(Worker.prototype, 'postMessage').mockImplementation(() => {});
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
  // Not awaited yet, as it can't finish before the fake clock is moved on.
  const writing = writeDataURL(canvas);
  // The picture is first copied to a bitmap, which takes real time. Moving the clock before the
  // message is sent could miss the timer.
  await vi.waitFor(() => expect(ended).toHaveBeenCalled());
  await vi.advanceTimersByTimeAsync(200_000);
  expect((await writing) === imageToDataURL(canvas)).toBe(true);

  // With messages working again, the next picture must go to another thread, so one failure
  // doesn't rule that out for good.
  ended.mockRestore();
  const toBlob = vi.spyOn(HTMLCanvasElement.prototype, 'toBlob');
  expect((await writeDataURL(canvas)) === imageToDataURL(canvas)).toBe(true);
  expect(toBlob).not.toHaveBeenCalled();
});

test('a hidden page, which Chromium keeps waiting before it writes, has even small pictures written outside of it', async () => {
  // Only 600 pixels, so the page would write it itself if it weren't hidden.
  const { canvas, context } = createCanvas({ width: 30, height: 20 });
  context.fillStyle = 'rgb(200 40 10 / 30%)';
  context.fillRect(5, 5, 20, 10);
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  const toBlob = vi.spyOn(canvas, 'toBlob');
  onTestFinished(() => void vi.restoreAllMocks());
  expect(await writeDataURL(canvas)).toBe(imageToDataURL(canvas));
  expect(toBlob).not.toHaveBeenCalled();
});

test('a huge print, too large to copy in memory, is written outside of the page’s thread with the same result', async () => {
  // 16.4 million pixels, just above the 16 million from which a picture counts as huge.
  const { canvas, context } = createCanvas({ width: 4100, height: 4000 });
  context.fillStyle = 'rgb(200 40 10 / 30%)';
  context.fillRect(100, 100, 3000, 2000);
  const toBlob = vi.spyOn(canvas, 'toBlob');
  expect((await writeDataURL(canvas)) === imageToDataURL(canvas)).toBe(true);
  expect(toBlob).not.toHaveBeenCalled();
});

test('a photo is also read where the web view is too old to be told how to turn it, if it needs no turn', async () => {
  // Kept before the stub takes its place, as the stub passes the other calls on to it.
  const create = createImageBitmap;
  vi.stubGlobal('createImageBitmap', async (blob: Blob, options?: ImageBitmapOptions) => {
    if (options?.imageOrientation === 'from-image') throw new TypeError('not a valid enum value');
    return create(blob, options);
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const photo = createCanvas({ width: 3, height: 2 }).canvas.toDataURL('image/jpeg');
  expect((await readPicture(photo)).width).toBe(3);
  // The photo is tiny, so the mark at its end still lies within the first 65,536 bytes that are
  // searched. It may need a turn, so the error is passed on instead of a second try.
  const marked = new Blob([await openFile(photo), 'Exif\0\0']);
  await expect(readPicture(marked)).rejects.toThrow(TypeError);
});
