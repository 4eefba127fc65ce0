import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { writeDataURL } from '../../displays/bitmap/image-conversion';
import { assertTakesPixels, createCanvas, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import { getDisplayStyleRecord } from '../../displays/style-record';
import type { Point, Rect } from '../../geometry/types';
import { DrawEvent } from '../../vocab/events';
import { findOpaqueBox } from './pixel-tiles';

interface Place {
  /** The display that the result stands for. */
  display: Display;
  isBackground: boolean;
  /** Millimetres a pixel. */
  scale: Point;
  at: Point;
}

/** As a data URL. Mostly the part is all of the surface: a copy would take a photo's memory once more. */
async function writePart(canvas: HTMLCanvasElement, { x, y, width, height }: Rect) {
  if (width === canvas.width && height === canvas.height) return writeDataURL(canvas);
  const part = createCanvas({ width, height });
  part.context.drawImage(canvas, -x, -y);
  assertTakesPixels(part.canvas);
  const address = await writeDataURL(part.canvas);
  releaseCanvas(part.canvas);
  return address;
}

/** A picture of what is left on the surface, without transparent margins; nothing when nothing is left. */
export async function createResult(
  context: CanvasRenderingContext2D,
  { display, isBackground, scale, at }: Place,
): Promise<BitmapDisplay | undefined> {
  const { canvas } = context;
  // A blank one would pass for all erased, and the picture would go.
  assertTakesPixels(canvas);
  const box = await findOpaqueBox(context);
  if (!box) return undefined;
  const address = await writePart(canvas, box);
  // The process was left meanwhile, and its surface with it.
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
  // Cropped or erased, what is left begins where the picture began.
  result.position.copyFrom(at);
  result.emit(DrawEvent.DRAW_DONE, result);
  return result;
}
