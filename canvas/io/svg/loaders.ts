import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { paintIfCutOff } from '../../displays/bitmap/cut-off-file';
import { writeDataURL } from '../../displays/bitmap/image-conversion';
import { type LoadedSvg, loadSvg, type SvgLoaderOptions } from './load-svg';

export interface BitmapLoaderOptions {
  source: HTMLImageElement | HTMLCanvasElement;
  width?: number;
  height?: number;
  format?: string;
  extraChannels?: unknown;
}

type LoadedBitmap = { result: BitmapDisplay };

export async function loadBitmapDisplay({
  source,
  width,
  height,
  ...record
}: BitmapLoaderOptions): Promise<LoadedBitmap> {
  const picture = source instanceof HTMLImageElement ? await paintIfCutOff(source) : source;
  const result = new BitmapDisplay(picture, record, await writeDataURL(picture, record));
  if (width) result.width = width;
  if (height) result.height = height;
  return { result };
}

/** What can be brought onto a canvas, by the name of its kind. */
export const svgLoaders = { svg: loadSvg, bitmap: loadBitmapDisplay } as const;

export type LoaderName = keyof typeof svgLoaders;
export type LoaderOptions = SvgLoaderOptions | BitmapLoaderOptions;
export type LoadedResource = LoadedSvg | LoadedBitmap;

/** Nothing for a name that isn't there. */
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
