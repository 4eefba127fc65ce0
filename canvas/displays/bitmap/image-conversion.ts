import type { Size } from '../../geometry/types';
import { canvasFit } from './canvas-fit';
import type { PixelImage } from './effects/pixel-image';
import { fileOf, isHuge } from './picture-file';
import { writeAside } from './picture-thread';
import { assertTakesPixels, createCanvas, mixesAllPixels, releaseCanvas } from './plain-canvas';
import { fitsMaxImageSize, limitedSize } from './texture-size';

export type Picture = HTMLImageElement | HTMLCanvasElement | ImageBitmap;

export function imageSize(image: Picture): Size {
  if ('naturalWidth' in image) return { width: image.naturalWidth, height: image.naturalHeight };
  return { width: image.width, height: image.height };
}

/**
 * Paints a picture in the given size, in the context's units. Some browsers use only some of the pixels when they scale a
 * picture down, and thin lines would break into dots. There the picture is halved first, as often as needed.
 */
export function drawWhole(context: CanvasRenderingContext2D, image: Picture, { width, height }: Size): void {
  const { a, b, c, d } = context.getTransform();
  const halve = (pixels: number, wanted: number) => (pixels > 2 * wanted ? Math.ceil(pixels / 2) : pixels);
  let picture = image;
  while (context.imageSmoothingEnabled) {
    const size = imageSize(picture);
    const half = {
      width: halve(size.width, width * Math.hypot(a, b)),
      height: halve(size.height, height * Math.hypot(c, d)),
    };
    if (half.width === size.width && half.height === size.height) break;
    // If a photo is far too large for the device, half of it may be, too.
    if (picture === image && (mixesAllPixels() || canvasFit(half) < 1)) break;
    // In default quality: a higher one sharpens, and thin lines would get darker each time.
    const { canvas, context: halver } = createCanvas(half);
    halver.drawImage(picture, 0, 0, half.width, half.height);
    assertTakesPixels(canvas);
    if (picture !== image) releaseCanvas(picture as HTMLCanvasElement);
    picture = canvas;
  }
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, width, height);
  if (picture !== image) releaseCanvas(picture as HTMLCanvasElement);
}

/** The picture on a new canvas, perhaps in another size. */
export function imageToCanvas(image: Picture, size = imageSize(image)): HTMLCanvasElement {
  const { canvas, context } = createCanvas(size);
  if (size.width < imageSize(image).width) drawWhole(context, image, size);
  else context.drawImage(image, 0, 0, size.width, size.height);
  return canvas;
}

export function readPixels(image: Picture, size = imageSize(image)): ImageData {
  const { width, height } = size;
  if (width === 0 || height === 0) return new ImageData(1, 1);
  const canvas = imageToCanvas(image, size);
  assertTakesPixels(canvas);
  const pixels = canvas.getContext('2d')!.getImageData(0, 0, width, height);
  releaseCanvas(canvas);
  return pixels;
}

export function imageDataToCanvas(
  { data, width, height }: PixelImage,
  { canvasSize = { width, height }, offset = { x: 0, y: 0 } } = {},
): HTMLCanvasElement {
  const { canvas, context } = createCanvas(canvasSize);
  const pixels = new ImageData(data as Uint8ClampedArray<ArrayBuffer>, width, height);
  context.putImageData(pixels, offset.x, offset.y);
  assertTakesPixels(canvas);
  return canvas;
}

export function imageToDataURL(
  image: HTMLCanvasElement | HTMLImageElement,
  { format = '' }: { format?: string } = {},
): string {
  const canvas = image instanceof HTMLImageElement ? imageToCanvas(image) : image;
  return canvas.toDataURL(fileType(format), 1);
}

const fileType = (format = '') => (/jpe?g$/i.test(format) ? 'image/jpeg' : 'image/png');

/** Up to this many pixels, a picture is read and written faster on the page than on another thread. */
const FEW_PIXELS = 1_000_000;

export const isPhoto = ({ width, height }: Size): boolean => width * height > FEW_PIXELS;

/**
 * Whether another thread may read and write the picture. There Safari needs more memory for huge pictures, and an iPhone
 * might close the page.
 */
export const belongsAside = (size: Size): boolean => isPhoto(size) && (!isHuge(size) || mixesAllPixels());

/** Writes the picture on another thread, in the best quality. Undefined if the page has to do it. */
async function writeLarge<As extends 'file' | 'address'>(
  image: HTMLCanvasElement | HTMLImageElement,
  as: As,
  type: string,
) {
  const size = imageSize(image);
  // In a page that has been hidden for 10 s, Chromium waits a second before it writes a picture.
  const isHeldUp = globalThis.document?.hidden && mixesAllPixels();
  if (!isHeldUp && !belongsAside(size)) return undefined;
  try {
    const isCanvas = image instanceof HTMLCanvasElement;
    const picture = isCanvas ? await createImageBitmap(image) : { file: await fileOf(image), size };
    return await writeAside(picture, type, as);
  } catch {
    return undefined;
  }
}

const writeOnPage = (canvas: HTMLCanvasElement, type: string, quality = 1): Promise<Blob | null> =>
  new Promise((resolve) => canvas.toBlob(resolve, type, quality));

/** Writes on another thread if possible, as a photo takes seconds. Fails if the canvas is too large for the device. */
export async function writePicture(
  canvas: HTMLCanvasElement,
  { type = 'image/png', quality = 1 } = {},
): Promise<Blob> {
  const written = quality === 1 ? await writeLarge(canvas, 'file', type) : undefined;
  const picture = written ?? (await writeOnPage(canvas, type, quality));
  if (!picture) throw new Error(`The picture is too large: ${canvas.width} x ${canvas.height}`);
  return picture;
}

/** The picture as a data URL. Undefined if the canvas is too large for the device. */
export async function writeDataURL(
  image: HTMLCanvasElement | HTMLImageElement,
  { format }: { format?: string } = {},
): Promise<string | undefined> {
  const written = await writeLarge(image, 'address', fileType(format));
  if (written) return written;
  const canvas = image instanceof HTMLImageElement ? imageToCanvas(image) : image;
  const file = await writeOnPage(canvas, fileType(format));
  if (canvas !== image) releaseCanvas(canvas);
  if (!file) return undefined;
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** What `toDataURL` returns if the canvas is too large for the device. */
const NOTHING = 'data:,';

/**
 * The picture and its data URL. Phones show photos that are too large to be written, and a saved design would lack them. So
 * both are made smaller until the device can write them.
 */
export function toStoredPicture(
  source: HTMLCanvasElement | HTMLImageElement,
  options?: { format?: string },
): { picture: HTMLCanvasElement | HTMLImageElement; base64: string } {
  let picture = source;
  let base64 = imageToDataURL(source, options);
  for (let { width, height } = imageSize(source); base64 === NOTHING && width * height > 1; ) {
    [width, height] = [Math.round(width * 0.7), Math.round(height * 0.7)];
    picture = imageToCanvas(source, { width, height });
    base64 = imageToDataURL(picture, options);
  }
  return { picture, base64 };
}

export const imageDataToDataURL = (image: PixelImage): string => imageToDataURL(imageDataToCanvas(image));

export const isImageDataURL = (text: string): boolean => /^data:(img|image)\//.test(text.trim());

/** The picture itself, or a smaller copy if it is larger than the device can show. */
export function limitImageSize<P extends Picture>(image: P): P | HTMLCanvasElement {
  const size = imageSize(image);
  return fitsMaxImageSize(size) ? image : imageToCanvas(image, limitedSize(size));
}
