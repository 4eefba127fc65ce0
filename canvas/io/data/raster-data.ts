import type { CanvasContext } from '../../core/canvas-context';
import { opaqueArea } from '../../core/opaque-area';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { paintStraight, pictureScale } from '../../displays/bitmap/bitmap-image';
import { assertTakesPixels, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import type { Rect } from '../../geometry/types';
import { assertWhole } from '../output-displays';
import { limitScale } from '../shots/object-shot';
import { paintDisplays } from '../shots/paint-displays';
import type { CanvasDataOptions, ExtraData, TrimBound } from './canvas-data-options';

/** Small shapes are painted finer, as their edges matter more. */
const FINE = { area: 10_000, scale: 30 };
const COARSE_SCALE = 10;

function shapeScale({ width, height }: Rect): number {
  return width * height < FINE.area ? FINE.scale : COARSE_SCALE;
}

/** A picture with few pixels that is turned is painted up to this many times finer. Otherwise its details would be lost. */
const ACROSS_PIXELS = 3;

function jobScale(bitmap: BitmapDisplay, context: CanvasContext, area: Rect): number {
  const own = pictureScale(bitmap, context.view);
  // Dots are never finer than the picture's own pixels.
  if (bitmap.filterList.includes('dot')) return own;
  return Math.max(own, Math.min(ACROSS_PIXELS * own, shapeScale(area)));
}

/**
 * With a few more pixels, an iPhone's canvas stays blank. A large photo that is turned needs twice as many pixels as it has.
 */
const MOST_PIXELS = 16_000_000;

async function paintPixels(context: CanvasContext, display: Display, area: Rect, wanted: number) {
  const scale = Math.min(wanted, Math.sqrt(MOST_PIXELS / (area.width * area.height)));
  await display.asyncRenderComputeTask();
  const isPicture = display instanceof BitmapDisplay && !display.destroyed;
  const canvas =
    (isPicture && paintStraight(display, context.view, area)) ||
    (await paintDisplays(context, [display], {
      area,
      scale: limitScale(area, scale),
      rounding: Math.round,
      showHidden: true,
    }));
  assertWhole([display]);
  assertTakesPixels(canvas);
  const pixels = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
  releaseCanvas(canvas);
  return pixels;
}

/** The pixels of a whole display. */
export async function wholeRaster(
  context: CanvasContext,
  { dataImageExport }: Pick<CanvasDataOptions, 'dataImageExport'>,
  display: Display,
  area: Rect,
  isBitmap: boolean,
): Promise<ExtraData> {
  const scale = isBitmap ? jobScale(display as BitmapDisplay, context, area) : shapeScale(area);
  const { data, width: oWidth, height: oHeight } = await paintPixels(context, display, area, scale);
  if (!dataImageExport) return { imgData: data, oWidth, oHeight };
  return { oWidth, oHeight, extraPath: await dataImageExport(data) };
}

interface TrimmedRaster {
  noTrimData: { imageData: ImageData };
  trimData: ExtraData & { bound: TrimBound };
}

/** The pixels of a picture without its transparent borders. */
export async function trimmedRaster(
  context: CanvasContext,
  { dataImageExport }: Pick<CanvasDataOptions, 'dataImageExport'>,
  bitmap: BitmapDisplay,
  area: Rect,
): Promise<TrimmedRaster> {
  const whole = await paintPixels(context, bitmap, area, jobScale(bitmap, context, area));
  const noTrimData = { imageData: whole };
  const part = opaqueArea(whole);
  if (!part) {
    const bound = { top: null, left: null, right: null, bottom: null };
    return { noTrimData, trimData: { imageData: null, bound } };
  }
  const { x: left, y: top, width: oWidth, height: oHeight } = part;
  const bound = { top, left, right: left + oWidth, bottom: top + oHeight - 1 };
  const imageData = cut(whole, part);
  const size = { oWidth, oHeight, bound };
  if (!dataImageExport) return { noTrimData, trimData: { ...size, imageData } };
  return { noTrimData, trimData: { ...size, extraPath: await dataImageExport(imageData.data) } };
}

function cut(source: ImageData, { x, y, width, height }: Rect): ImageData {
  if (width === source.width && height === source.height) return source;
  const part = new ImageData(width, height);
  for (let row = 0; row < height; row++) {
    const from = 4 * ((y + row) * source.width + x);
    part.data.set(source.data.subarray(from, from + 4 * width), 4 * row * width);
  }
  return part;
}
