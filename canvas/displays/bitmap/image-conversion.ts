import type { Size } from '../../geometry/types';
import type { PixelImage } from './effects/pixel-image';
import { fitsMaxImageSize, limitedSize } from './texture-size';

export type Picture = HTMLImageElement | HTMLCanvasElement | ImageBitmap;

export function imageSize(image: Picture): Size {
  if ('naturalWidth' in image) return { width: image.naturalWidth, height: image.naturalHeight };
  return { width: image.width, height: image.height };
}

/** A new canvas; its pixels will be read. */
export function createCanvas({ width, height }: Size): {
  canvas: HTMLCanvasElement;
  context: CanvasRenderingContext2D;
} {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('There is no canvas to paint on');
  return { canvas, context };
}

/** One that is too large for the device takes none, and says nothing. */
export function takesPixels(canvas: HTMLCanvasElement): boolean {
  const context = canvas.getContext('2d')!;
  const before = context.getImageData(0, 0, 1, 1);
  context.putImageData(new ImageData(Uint8ClampedArray.of(0, 0, 0, 255), 1), 0, 0);
  const isTaken = context.getImageData(0, 0, 1, 1).data[3] === 255;
  context.putImageData(before, 0, 0);
  return isTaken;
}

/** Else a blank picture would be made. */
export function assertTakesPixels(canvas: HTMLCanvasElement): void {
  if (!takesPixels(canvas)) throw new Error(`The picture is too large: ${canvas.width} x ${canvas.height}`);
}

/** The picture in a canvas of its own or of another size. */
export function imageToCanvas(image: Picture, size = imageSize(image)): HTMLCanvasElement {
  const { canvas, context } = createCanvas(size);
  // Else thin lines of a large picture break into dots.
  if (size.width < imageSize(image).width) context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, 0, size.width, size.height);
  return canvas;
}

/** Gives a picture's memory back. The garbage collector may come too late for a phone. */
export function releaseCanvas(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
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

/** The same beside the page: a photo takes seconds. Nothing for a canvas that is too large for the device. */
export async function writeDataURL(
  image: HTMLCanvasElement | HTMLImageElement,
  { format }: { format?: string } = {},
): Promise<string | undefined> {
  const canvas = image instanceof HTMLImageElement ? imageToCanvas(image) : image;
  const file = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, fileType(format), 1));
  if (canvas !== image) releaseCanvas(canvas);
  if (!file) return undefined;
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** A canvas that is too large for the device writes only this. */
const NOTHING = 'data:,';

/**
 * The picture and its data URL, both smaller where the device has no canvas of its size: phones show photos that they can't
 * write, and a saved design would lack them.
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

/** The picture itself, or a smaller one where it is larger than the device can show. */
export function limitImageSize<P extends Picture>(image: P): P | HTMLCanvasElement {
  const size = imageSize(image);
  return fitsMaxImageSize(size) ? image : imageToCanvas(image, limitedSize(size));
}

/** Fails for what is no picture. */
export async function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  // Pixels of other origins can only be read when their server allows it.
  image.crossOrigin = 'anonymous';
  image.src = address;
  await image.decode();
  return image;
}
