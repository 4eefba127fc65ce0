import type { Container } from 'pixi.js';
import { AsyncQueue } from '@/common/queue';
import type { CanvasContext } from '../../core/canvas-context';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { paintStraight, pictureScale } from '../../displays/bitmap/bitmap-image';
import { getMaskedBounds } from '../../displays/bitmap/bitmap-mask';
import { belongsAside, imageSize, imageToCanvas, isPhoto } from '../../displays/bitmap/image-conversion';
import { fileOf } from '../../displays/bitmap/picture-file';
import { copyAside } from '../../displays/bitmap/picture-thread';
import { assertTakesPixels, releaseCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import { getDisplaysBounds } from '../../displays/display-bounds';
import { extractDisplayToCanvas } from '../../displays/extract-display';
import { matrixIn } from '../../displays/transforms';
import { scaling } from '../../geometry/matrix';
import { boundsToRect, isNonEmptyRect, pointsRect, rectCorners } from '../../geometry/rects';
import type { Rect } from '../../geometry/types';

export interface WorkingCopy {
  surface: HTMLCanvasElement;
  /** Where the display lies in the world. */
  finalPosition: Rect;
  /** The surface is still blank: a photo is read beside the page first, which would be held up for seconds. */
  paint?(): Promise<void>;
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
  const box = cutOutBox(context, display);
  const finalPosition = box ?? boundsToRect(getDisplaysBounds([display], view));
  const later = display instanceof BitmapDisplay && paintLater(display, view, finalPosition);
  if (later) return { ...later, finalPosition };
  const straight = display instanceof BitmapDisplay && paintStraight(display, view, finalPosition);
  const copy = straight || paintedPixels(context, display, box);
  assertTakesPixels(copy);
  return { surface: copy, finalPosition };
}

/** One after the other: whoever opens and leaves a photo again and again would fill a phone's memory with it. */
const readings = new AsyncQueue();

/** Nothing where the page has to read it. */
async function readAside(picture: HTMLImageElement): Promise<ImageBitmap | undefined> {
  const size = imageSize(picture);
  if (!belongsAside(size)) return undefined;
  try {
    return await copyAside(await fileOf(picture), size);
  } catch {
    return undefined;
  }
}

/** Of a photo that lies straight and has no mask. */
function paintLater(display: BitmapDisplay, view: Container, area: Rect) {
  const picture = display.getTextureImageSource();
  if (!(picture instanceof HTMLImageElement && isPhoto(imageSize(picture))) || display.maskObject)
    return undefined;
  const { width, height } = display.getLocalBounds();
  let place: DOMMatrix | undefined;
  const surface = paintStraight(display, view, area, (context) => {
    place = context.getTransform();
  });
  if (!surface) return undefined;
  assertTakesPixels(surface);
  const paint = () =>
    readings.pushAsync(async () => {
      // Its owner may have released it: nobody needs the photo any more.
      const copy = surface.width > 0 ? await readAside(picture) : undefined;
      if (surface.width > 0) {
        const context = surface.getContext('2d')!;
        context.save();
        context.setTransform(place);
        context.imageSmoothingEnabled = false;
        context.drawImage(copy ?? picture, 0, 0, width, height);
        context.restore();
      }
      copy?.close();
    });
  return { surface, paint };
}

/** Of what a mask leaves. Its own box is turned with it: by the empty corners the result would move. */
function cutOutBox({ view }: CanvasContext, display: Display): Rect | undefined {
  if (!(display instanceof BitmapDisplay && display.maskObject)) return undefined;
  try {
    const box = getMaskedBounds(display, view);
    return isNonEmptyRect(box) ? box : undefined;
  } catch {
    // Without the path kit, and for some outlines with it.
    return undefined;
  }
}

function paintedPixels({ surface, view }: CanvasContext, display: Display, box?: Rect): HTMLCanvasElement {
  if (!surface.renderer) throw new Error('There is nothing to paint the picture with');
  const { a, b } = matrixIn(display, view);
  const scale = display instanceof BitmapDisplay ? pictureScale(display, view) : 1 / Math.hypot(a, b);
  const contentFrame = box && pointsRect(rectCorners(box, scaling(scale)));
  const { canvas } = extractDisplayToCanvas(surface.renderer, display, { scale, contentFrame });
  // Its pixels will be read at every step.
  const copy = imageToCanvas(canvas, imageSize(canvas));
  releaseCanvas(canvas);
  return copy;
}
