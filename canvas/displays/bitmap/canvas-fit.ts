import type { Size } from '../../geometry/types';
import { isCanvasAside } from './picture-thread';
import { createCanvas, mixesAllPixels, releaseCanvas, takesPixels } from './plain-canvas';

/** Every device can paint a canvas with this many pixels. */
const SURE_PIXELS = 16_000_000;

/** The most pixels that this device is known to paint. Each test takes a quarter of a second. */
let takenPixels = SURE_PIXELS;

/**
 * The factor by which a picture has to be scaled down to be painted. Phones leave a canvas blank if it is too large for
 * them.
 */
export function canvasFit(size: Size): number {
  // Rounded, as the size of a picture that was reduced to the limit may be slightly above it.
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
 * Tests on another thread whether the device can paint this size, as the page would stall for a moment. Browsers that leave
 * out pixels are skipped: they run on phones that limit the memory of all canvases of a page.
 */
export async function tryAside(size: Size): Promise<void> {
  const pixels = Math.floor(size.width * size.height);
  if (!(pixels > takenPixels) || !mixesAllPixels()) return;
  if (await isCanvasAside(size)) takenPixels = Math.max(takenPixels, pixels);
}

/** The size in whole pixels, reduced to what the device can paint. */
export function fittedSize({ width, height }: Size): Size {
  const fit = canvasFit({ width, height });
  return { width: Math.max(1, Math.round(fit * width)), height: Math.max(1, Math.round(fit * height)) };
}
