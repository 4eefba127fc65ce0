/*
 * Gives a display's data without its rotation, under the display's own id. An unrotated bitmap
 * hands out the data it already holds, and a rotated one is painted again on a plain canvas.
 * Anything else is turned back on the live canvas while an SVG is written. Nothing here awaits, so
 * that change is undone before other code can see it.
 */
import { createTaggedLogger } from '@/common/log';
import type { CanvasContext } from '../../core/canvas-context';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { pictureScale } from '../../displays/bitmap/bitmap-image';
import { imageToDataURL } from '../../displays/bitmap/image-conversion';
import { createCanvas } from '../../displays/bitmap/plain-canvas';
import type { Display } from '../../displays/display';
import { matrixIn, setTransformFromMatrix } from '../../displays/transforms';
import { matrixOf, matrixToArray, rotation, scaling, translation } from '../../geometry/matrix';
import { degToRad } from '../../geometry/points';
import { pointsRect, rectCorners } from '../../geometry/rects';
import { generateSvgText } from '../svg/svg-generation';

const log = createTaggedLogger('[canvas]');

/** A display without its rotation: a picture as a data URL, anything else as SVG. */
export interface UprightData {
  id: string;
  type: 'base64' | 'svg';
  data: string;
}

export function uprightData(context: CanvasContext, display: Display): UprightData {
  const { id } = display;
  // A record without an angle counts as upright, so its bitmap isn't painted again.
  const { angle = 0 } = context.scene.record(display);
  return display instanceof BitmapDisplay
    ? {
        id,
        type: 'base64',
        data: angle === 0 ? display.originBase64 : uprightPicture(context, display, angle),
      }
    : { id, type: 'svg', data: uprightSvg(context, display, angle) };
}

/** The picture with all its effects, but without its mask. */
function uprightPicture(context: CanvasContext, bitmap: BitmapDisplay, angle: number): string {
  const image = bitmap.getTextureImageSource();
  // Without an image source the data is an empty string, not an error.
  if (!image) return '';
  // The matrices apply from left to right: to the world, back by the angle, then up to the
  // picture's own pixels.
  const turned = matrixOf(
    matrixIn(bitmap, context.view),
    rotation(-degToRad(angle)),
    scaling(pictureScale(bitmap, context.view)),
  );
  const { width, height } = bitmap.getLocalBounds();
  // Turning about the world's origin can move the picture anywhere, even to negative coordinates.
  // The box of its turned corners tells how far to shift it back to 0, 0.
  const box = pointsRect(rectCorners({ x: 0, y: 0, width, height }, turned));
  const { canvas, context: painter } = createCanvas({
    width: Math.max(1, Math.round(box.width)),
    height: Math.max(1, Math.round(box.height)),
  });
  painter.transform(...matrixToArray(matrixOf(turned, translation(-box.x, -box.y))));
  painter.drawImage(image, 0, 0, width, height);
  return imageToDataURL(canvas);
}

/** Turns the display back while the SVG is written, and restores it before the next frame. */
function uprightSvg(context: CanvasContext, display: Display, angle: number): string {
  const { x, y } = display.position;
  const { rotation: turn } = display;
  // These have to be clones. Otherwise copyFrom would later copy each point onto itself and
  // restore nothing.
  const [scale, skew] = [display.scale.clone(), display.skew.clone()];
  try {
    display.updateLocalTransform();
    // The turn comes after the local transform, so it goes about the parent's origin and also
    // moves the display. That is why the position is saved as well.
    setTransformFromMatrix(display, matrixOf(display.localTransform, rotation(-degToRad(angle))));
    const options = { fillStrokeExportMode: 'as-is' } as const;
    return generateSvgText(context, { query: [display], frame: { padding: 0.5 }, getDataOptions: options })
      .data;
  } catch (error) {
    log.error('A display could not be written:', display.id, error);
    return '';
  } finally {
    display.position.set(x, y);
    display.scale.copyFrom(scale);
    display.skew.copyFrom(skew);
    display.rotation = turn;
  }
}
