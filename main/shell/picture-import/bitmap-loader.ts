import { assertCanBeShown } from '@/canvas/displays/bitmap/cut-off-file';
import { loadImageFile } from '@/canvas/displays/bitmap/load-image';
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import { readFileContent } from '@/main/services/file/page-files';

const logger = createLogger('[BitmapLoader]');

/** In dots per inch, for pictures without their own density. The physical size depends on it. */
const DEFAULT_DENSITY = 72;
const MM_PER_INCH = 25.4;

export interface LoadedBitmap {
  source: HTMLImageElement;
  /** In millimetres. */
  width: number;
  height: number;
}

type BitmapSource = string | Blob;

/** The native side's answer for an optimised picture. */
interface OptimizedPicture {
  tmpPath: string;
  meta?: { width?: number; height?: number; density?: number } | null;
}

export async function loadImageElement(source: BitmapSource): Promise<HTMLImageElement> {
  const isPath = typeof source === 'string';
  const image = await loadImageFile(
    isPath ? new Blob([await readFileContent(source, 'arraybuffer')]) : source,
  );
  await assertCanBeShown(image);
  return image;
}

async function loadOptimized(path: string) {
  const { tmpPath, meta } = (await QoApi.imageOptimize(path)) as OptimizedPicture;
  const source = await loadImageElement(tmpPath);
  const { naturalWidth, naturalHeight } = source;
  const { width = 0, height = 0, density } = meta ?? {};
  const sides = [width || naturalWidth, height || naturalHeight] as const;
  // The native side may return the sides as the camera was held, and not as the picture is shown.
  const isTurned = (sides[0] - sides[1]) * (naturalWidth - naturalHeight) < 0;
  return { source, density, width: sides[isTurned ? 1 : 0], height: sides[isTurned ? 0 : 1] };
}

async function loadPlain(from: BitmapSource) {
  const source = await loadImageElement(from);
  return { source, width: source.naturalWidth, height: source.naturalHeight, density: undefined };
}

/** Loads a picture with its physical size. Undefined if it can't be read. */
export async function loadBitmapFile(
  source: BitmapSource,
  shouldOptimize = true,
): Promise<LoadedBitmap | undefined> {
  const from = (source as { path?: string }).path || source;
  const plain = () => loadPlain(from);
  try {
    const isOptimized = typeof from === 'string' && shouldOptimize;
    const picture = await (isOptimized ? loadOptimized(from).catch(plain) : plain());
    const density = picture.density || DEFAULT_DENSITY;
    const inMm = (pixels: number) => (pixels / density) * MM_PER_INCH;
    return { source: picture.source, width: inMm(picture.width), height: inMm(picture.height) };
  } catch (error) {
    logger.error('loadBitmapFile', error);
    return undefined;
  }
}

const optimized = { name: 'bitmap', loader: loadBitmapFile, shouldOptimize: true };
const plain = { ...optimized, shouldOptimize: false };

/** By file extension. Only these pictures can be imported. */
export const imageImportTable: Record<string, typeof optimized | undefined> = {
  png: optimized,
  jpg: optimized,
  jpeg: optimized,
  tiff: optimized,
  ico: plain,
  webp: plain,
  bmp: plain,
  gif: plain,
};
