import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { writeDataURL } from '../../displays/bitmap/image-conversion';
import { assertTakesPixels, createCanvas, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import { getDisplayStyleRecord } from '../../displays/style-record';
import type { Point, Rect } from '../../geometry/types';
import { DrawEvent } from '../../vocab/events';
import { findOpaqueBox } from './pixel-tiles';

interface Place {
  /** The display that the result replaces. */
  display: Display;
  isBackground: boolean;
  /** How many millimetres a pixel has. */
  scale: Point;
  at: Point;
}

/**
 * Writes a part of the canvas as a data URL. If the part is the whole canvas, which is usual, it isn't copied, as that would
 * take a photo's memory a second time.
 */
async function writePart(canvas: HTMLCanvasElement, { x, y, width, height }: Rect) {
  if (width === canvas.width && height === canvas.height) return writeDataURL(canvas);
  const part = createCanvas({ width, height });
  part.context.drawImage(canvas, -x, -y);
  assertTakesPixels(part.canvas);
  const address = await writeDataURL(part.canvas);
  releaseCanvas(part.canvas);
  return address;
}

/** Makes a picture of what remains on the surface, without transparent margins. Undefined if nothing remains. */
export async function createResult(
  context: CanvasRenderingContext2D,
  { display, isBackground, scale, at }: Place,
): Promise<BitmapDisplay | undefined> {
  const { canvas } = context;
  // A canvas that the device has left blank would look like "everything erased", and the picture would be removed.
  assertTakesPixels(canvas);
  const box = await findOpaqueBox(context);
  if (!box) return undefined;
  const address = await writePart(canvas, box);
  // The user has left the editor meanwhile, which released the surface.
  if (canvas.width === 0) return undefined;
  if (!address) throw new Error('The edited picture is too large to be written');
  const result = new BitmapDisplay(address, {
    ...getDisplayStyleRecord(display),
    ...(isBackground ? {} : { id: display.id }),
  });
  await result.ready;
  if (result.isPictureMissing) {
    result.destroy();
    throw new Error('The edited picture could not be written');
  }
  result.scale.copyFrom(scale);
  // The result begins where the picture began, even if it was cropped or erased at the edges.
  result.position.copyFrom(at);
  result.emit(DrawEvent.DRAW_DONE, result);
  return result;
}
