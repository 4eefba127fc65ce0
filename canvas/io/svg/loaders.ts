import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { canvasFit, tryAside } from '../../displays/bitmap/canvas-fit';
import { paintIfCutOff } from '../../displays/bitmap/cut-off-file';
import { isKnownAsNoJpeg } from '../../displays/bitmap/file-ends';
import { imageSize, imageToCanvas, writeDataURL } from '../../displays/bitmap/image-conversion';
import { loadImage } from '../../displays/bitmap/load-image';
import { prepareSmallCopy } from '../../displays/bitmap/picture-texture';
import { releaseCanvas } from '../../displays/bitmap/plain-canvas';
import { type LoadedSvg, loadSvg, type SvgLoaderOptions } from './load-svg';

export interface BitmapLoaderOptions {
  source: HTMLImageElement | HTMLCanvasElement;
  width?: number;
  height?: number;
  format?: string;
  extraChannels?: unknown;
}

type LoadedBitmap = { result: BitmapDisplay };

/**
 * Stores a photo with fewer pixels if the device has no canvas for its size. The result is a file again, as eight canvases
 * with such photos would take all the memory that a phone allows. Undefined if the photo can be stored as it is.
 */
async function storeSmaller(
  source: BitmapLoaderOptions['source'],
  record: Partial<BitmapLoaderOptions>,
): Promise<BitmapDisplay | undefined> {
  const { width: originWidth, height: originHeight } = imageSize(source);
  await tryAside(imageSize(source));
  const fit = canvasFit(imageSize(source));
  if (fit === 1) return undefined;
  const canvas = imageToCanvas(source, {
    width: Math.max(1, Math.floor(fit * originWidth)),
    height: Math.max(1, Math.floor(fit * originHeight)),
  });
  const written = await writeDataURL(canvas, record);
  releaseCanvas(canvas);
  if (!written) return undefined;
  return new BitmapDisplay(await loadImage(written), { ...record, originWidth, originHeight }, written);
}

export async function loadBitmapDisplay({
  source,
  width,
  height,
  ...record
}: BitmapLoaderOptions): Promise<LoadedBitmap> {
  // Many transparent logos have a name that ends in ".jpg". If they were saved as real JPEG files, their background would be
  // black.
  if (record.format && source instanceof HTMLImageElement && (await isKnownAsNoJpeg(source)))
    record.format = undefined;
  let result = await storeSmaller(source, record);
  if (!result) {
    const picture = source instanceof HTMLImageElement ? await paintIfCutOff(source) : source;
    const written = await writeDataURL(picture, record);
    const small = picture instanceof HTMLImageElement ? await prepareSmallCopy(picture) : undefined;
    result = new BitmapDisplay(picture, record, written, small);
  }
  if (width) result.width = width;
  if (height) result.height = height;
  return { result };
}

/** Loaders for everything that can be added to a canvas, by name. */
export const svgLoaders = { svg: loadSvg, bitmap: loadBitmapDisplay } as const;

export type LoaderName = keyof typeof svgLoaders;
export type LoaderOptions = SvgLoaderOptions | BitmapLoaderOptions;
export type LoadedResource = LoadedSvg | LoadedBitmap;

/** Undefined for an unknown name. */
export async function loadResourceByType(
  name: string,
  options: LoaderOptions,
): Promise<LoadedResource | undefined> {
  return Object.hasOwn(svgLoaders, name) ? svgLoaders[name as LoaderName](options as never) : undefined;
}

export function loadResourceBySource(options: LoaderOptions): Promise<LoadedResource | undefined> {
  const { source } = options;
  const isPicture = source instanceof HTMLImageElement || source instanceof HTMLCanvasElement;
  return loadResourceByType(isPicture ? 'bitmap' : 'svg', options);
}
