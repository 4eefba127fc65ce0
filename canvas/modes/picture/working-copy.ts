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
  /** The display's box in the world. */
  finalPosition: Rect;
  /**
   * Paints the picture onto the surface, which is still blank. A photo is first read on another thread, as that would block
   * the page for seconds.
   */
  paint?(): Promise<void>;
}

/** The display's pixels as they are shown, upright and in full resolution. They include its effects, mask and rotation. */
export async function cloneImageProcessDisplay(
  context: CanvasContext,
  display: Display,
): Promise<WorkingCopy> {
  const { surface, view } = context;
  await display.asyncRenderComputeTask();
  // The result replaces the picture, so anything missing now would be lost.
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

/** One at a time: a user who opens and leaves a photo again and again would fill the phone's memory. */
const readings = new AsyncQueue();

/** Undefined if the page has to read the picture itself. */
async function readAside(picture: HTMLImageElement): Promise<ImageBitmap | undefined> {
  const size = imageSize(picture);
  if (!belongsAside(size)) return undefined;
  try {
    return await copyAside(await fileOf(picture), size);
  } catch {
    return undefined;
  }
}

/** For photos that aren't turned and have no mask. */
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
      // The user has already left the editor, so the photo isn't needed any more.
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

/**
 * The box of the part that a mask leaves visible. The picture's own box is turned with it, and its empty corners would shift
 * the result.
 */
function cutOutBox({ view }: CanvasContext, display: Display): Rect | undefined {
  if (!(display instanceof BitmapDisplay && display.maskObject)) return undefined;
  try {
    const box = getMaskedBounds(display, view);
    return isNonEmptyRect(box) ? box : undefined;
  } catch {
    // The path kit isn't loaded, or can't handle the outline.
    return undefined;
  }
}

function paintedPixels({ surface, view }: CanvasContext, display: Display, box?: Rect): HTMLCanvasElement {
  if (!surface.renderer) throw new Error('There is nothing to paint the picture with');
  const { a, b } = matrixIn(display, view);
  const scale = display instanceof BitmapDisplay ? pictureScale(display, view) : 1 / Math.hypot(a, b);
  const contentFrame = box && pointsRect(rectCorners(box, scaling(scale)));
  const { canvas } = extractDisplayToCanvas(surface.renderer, display, { scale, contentFrame });
  // Copied to a canvas that is made for reading pixels, as every step does that.
  const copy = imageToCanvas(canvas, imageSize(canvas));
  releaseCanvas(canvas);
  return copy;
}
