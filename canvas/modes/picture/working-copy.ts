import type { CanvasContext } from '../../core/canvas-context';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { paintStraight, pictureScale } from '../../displays/bitmap/bitmap-image';
import {
  assertTakesPixels,
  imageSize,
  imageToCanvas,
  releaseCanvas,
} from '../../displays/bitmap/image-conversion';
import type { Display } from '../../displays/display';
import { getDisplaysBounds } from '../../displays/display-bounds';
import { extractDisplayToCanvas } from '../../displays/extract-display';
import { matrixIn } from '../../displays/transforms';
import { boundsToRect } from '../../geometry/rects';
import type { Rect } from '../../geometry/types';

export interface WorkingCopy {
  surface: HTMLCanvasElement;
  /** Where the display lies in the world. */
  finalPosition: Rect;
}

/** The display's pixels as one sees them, upright, in full resolution: effects, mask and rotation are part of them. */
export async function cloneImageProcessDisplay(
  context: CanvasContext,
  display: Display,
): Promise<WorkingCopy> {
  const { surface, view } = context;
  await display.asyncRenderComputeTask();
  // The result takes the picture's place: what isn't there now would be lost for good.
  if (display instanceof BitmapDisplay && (display.isCoarse || display.isPictureMissing))
    throw new Error('The picture is not there as a whole');
  await surface.whenPaintable();
  const finalPosition = boundsToRect(getDisplaysBounds([display], view));
  const straight = display instanceof BitmapDisplay && paintStraight(display, view, finalPosition);
  const copy = straight || paintedPixels(context, display);
  assertTakesPixels(copy);
  return { surface: copy, finalPosition };
}

function paintedPixels({ surface, view }: CanvasContext, display: Display): HTMLCanvasElement {
  if (!surface.renderer) throw new Error('There is nothing to paint the picture with');
  const { a, b } = matrixIn(display, view);
  const scale = display instanceof BitmapDisplay ? pictureScale(display, view) : 1 / Math.hypot(a, b);
  const { canvas } = extractDisplayToCanvas(surface.renderer, display, { scale });
  // Its pixels will be read at every step.
  const copy = imageToCanvas(canvas, imageSize(canvas));
  releaseCanvas(canvas);
  return copy;
}
