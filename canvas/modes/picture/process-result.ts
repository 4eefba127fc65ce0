import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import {
  assertTakesPixels,
  createCanvas,
  releaseCanvas,
  writeDataURL,
} from '../../displays/bitmap/image-conversion';
import type { Display } from '../../displays/display';
import { getDisplayStyleRecord } from '../../displays/style-record';
import type { Point } from '../../geometry/types';
import { DrawEvent } from '../../vocab/events';
import { opaqueBox } from './pixel-tiles';

interface Place {
  /** The display that the result stands for. */
  display: Display;
  isBackground: boolean;
  /** Millimetres a pixel. */
  scale: Point;
  at: Point;
}

/** A picture of what is left on the surface, without transparent margins; nothing when nothing is left. */
export async function createResult(
  context: CanvasRenderingContext2D,
  { display, isBackground, scale, at }: Place,
): Promise<BitmapDisplay | undefined> {
  const { canvas } = context;
  // A blank one would pass for all erased, and the picture would go.
  assertTakesPixels(canvas);
  const pixels = context.getImageData(0, 0, canvas.width, canvas.height);
  const box = opaqueBox(pixels);
  if (!box) return undefined;
  const trimmed = createCanvas(box);
  trimmed.context.putImageData(pixels, -box.x, -box.y);
  const address = await writeDataURL(trimmed.canvas);
  releaseCanvas(trimmed.canvas);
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
