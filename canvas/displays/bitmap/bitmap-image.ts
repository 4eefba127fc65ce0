import { matrixIn } from '../transforms';
import type { BitmapDisplay } from './bitmap-display';
import { applyDotScreen } from './effects/dot-screen';
import { createCanvas } from './image-conversion';

/** Leaves what the picture's mask shows, in the picture's own coordinates. */
export function clipToMask(context: CanvasRenderingContext2D, bitmap: BitmapDisplay): void {
  const { maskObject } = bitmap;
  if (!maskObject) return;
  const cut = maskObject.toPathData().transform(matrixIn(maskObject, bitmap));
  context.clip(new Path2D(cut.toString()), maskObject.fillRule);
}

/** The picture in its own coordinates, cut out by its mask as finely as the context's pixels are. Without its dots. */
export function paintCutOut(context: CanvasRenderingContext2D, bitmap: BitmapDisplay): void {
  const image = bitmap.getTextureImageSource();
  if (!image) return;
  clipToMask(context, bitmap);
  const { width, height } = bitmap.getLocalBounds();
  context.drawImage(image, 0, 0, width, height);
}

/** What one sees of a picture, cut out by its mask, in stored pixels. */
export function getMaskedImage(bitmap: BitmapDisplay): HTMLCanvasElement {
  const { resourceScale } = bitmap;
  const { x, y, width, height } = bitmap.getMaskedLocalBounds();
  const { canvas, context } = createCanvas({
    width: Math.max(1, Math.ceil(width * resourceScale.x)),
    height: Math.max(1, Math.ceil(height * resourceScale.y)),
  });
  context.scale(resourceScale.x, resourceScale.y);
  context.translate(-x, -y);
  paintCutOut(context, bitmap);
  if (bitmap.filterList.includes('dot')) {
    const pixels = context.getImageData(0, 0, canvas.width, canvas.height);
    applyDotScreen(pixels);
    context.putImageData(pixels, 0, 0);
  }
  return canvas;
}
