import type { Size } from '../../geometry/types';
import { isCanvasAside } from './picture-thread';
import { createCanvas, mixesAllPixels, releaseCanvas, takesPixels } from './plain-canvas';

/** Every device has a canvas with so many. */
const SURE_PIXELS = 16_000_000;

/** As many as this one is known to take: to ask takes a quarter of a second. */
let takenPixels = SURE_PIXELS;

/** By how much a picture has to be smaller to be painted: phones leave a canvas blank that is too large for them. */
export function canvasFit(size: Size): number {
  // Scales that were limited before meet the limit but for noise in the last digits.
  const pixels = Math.floor(size.width * size.height);
  if (!(pixels > takenPixels)) return 1;
  const { canvas } = createCanvas(size);
  const isTaken = takesPixels(canvas);
  releaseCanvas(canvas);
  if (!isTaken) return Math.sqrt(SURE_PIXELS / pixels);
  takenPixels = pixels;
  return 1;
}

/**
 * Finds out the same beside the page, which would be held up for a moment. Browsers that leave out pixels are those of phones
 * that count each page's canvases.
 */
export async function tryAside(size: Size): Promise<void> {
  const pixels = Math.floor(size.width * size.height);
  if (!(pixels > takenPixels) || !mixesAllPixels()) return;
  if (await isCanvasAside(size)) takenPixels = Math.max(takenPixels, pixels);
}

/** In whole pixels, as large as the device can paint it. */
export function fittedSize({ width, height }: Size): Size {
  const fit = canvasFit({ width, height });
  return { width: Math.max(1, Math.round(fit * width)), height: Math.max(1, Math.round(fit * height)) };
}
