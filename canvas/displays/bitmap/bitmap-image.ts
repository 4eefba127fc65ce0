import type { Container } from 'pixi.js';
import { IDENTITY, matrixToArray } from '../../geometry/matrix';
import type { Matrix, Rect } from '../../geometry/types';
import { matrixIn } from '../transforms';
import type { BitmapDisplay } from './bitmap-display';
import { applyDotScreen, dotStep } from './effects/dot-screen';
import { drawWhole } from './image-conversion';
import { createCanvas } from './plain-canvas';
import { limitedSize } from './texture-size';

/** Clips the context to the picture's mask, in the picture's own coordinates. */
export function clipToMask(context: CanvasRenderingContext2D, bitmap: BitmapDisplay): void {
  const { maskObject } = bitmap;
  if (!maskObject) return;
  const cut = maskObject.toPathData().transform(matrixIn(maskObject, bitmap));
  context.clip(new Path2D(cut.toString()), maskObject.fillRule);
}

/** Paints the picture in its own coordinates, clipped to its mask, but without the dot effect. */
export function paintCutOut(context: CanvasRenderingContext2D, bitmap: BitmapDisplay): void {
  const image = bitmap.getTextureImageSource();
  if (!image) return;
  clipToMask(context, bitmap);
  drawWhole(context, image, bitmap.getLocalBounds());
}

/** How many pixels a unit of the container needs, so that no stored pixel is lost along either side. */
export function pictureScale(bitmap: BitmapDisplay, container: Container): number {
  const { a, b, c, d } = matrixIn(bitmap, container);
  const { x, y } = bitmap.resourceScale;
  return Math.max(x / Math.hypot(a, b), y / Math.hypot(c, d));
}

/**
 * A remainder up to this part of a pixel is dropped, a larger one takes a whole pixel. Jobs count in the same way, so they
 * need not resample the picture.
 */
const SCRAP = 0.1;

/**
 * Paints an area that contains the picture, which is level or upright, with its stored pixels. Nothing is smoothed: a mask
 * may cut through pixels, which would be mixed with their neighbours and make a black and white picture grey.
 */
function paintStored(
  bitmap: BitmapDisplay,
  matrix: Matrix,
  { x, y, width, height }: Rect,
  paint = paintCutOut,
): HTMLCanvasElement {
  const { a, b, c, d } = matrix;
  const stored = bitmap.resourceScale;
  const isUpright = Math.abs(a) > Math.abs(b);
  const pixels = (length: number, scale: number) => Math.max(1, Math.ceil(length * Math.abs(scale) - SCRAP));
  // Limited, as the area may reach far beyond the picture.
  const size = limitedSize({
    width: pixels(width, isUpright ? stored.x / a : stored.y / c),
    height: pixels(height, isUpright ? stored.y / d : stored.x / b),
  });
  const { canvas, context } = createCanvas(size);
  // Restored below, as the caller may go on painting without the mask and the transform.
  context.save();
  context.scale(canvas.width / width, canvas.height / height);
  context.translate(-x, -y);
  context.transform(...matrixToArray(matrix));
  context.imageSmoothingEnabled = false;
  paint(context, bitmap);
  context.restore();
  return canvas;
}

const isLevel = (x: number, y: number) => Math.abs(x * y) < 1e-4 * (x * x + y * y);

/**
 * A picture in an area of the container, as it is shown. Undefined if the picture is turned by other than right angles, or
 * has the dot effect.
 */
export function paintStraight(
  bitmap: BitmapDisplay,
  container: Container,
  area: Rect,
  paint?: typeof paintCutOut,
): HTMLCanvasElement | undefined {
  const matrix = matrixIn(bitmap, container);
  const { a, b, c, d } = matrix;
  const isStraight = isLevel(a, b) && isLevel(c, d);
  return isStraight && !bitmap.filterList.includes('dot')
    ? paintStored(bitmap, matrix, area, paint)
    : undefined;
}

/** The picture as it is shown, clipped to its mask, with its stored pixels. */
export function getMaskedImage(bitmap: BitmapDisplay): HTMLCanvasElement {
  const canvas = paintStored(bitmap, IDENTITY, bitmap.getMaskedLocalBounds());
  if (bitmap.filterList.includes('dot')) {
    const context = canvas.getContext('2d')!;
    const pixels = context.getImageData(0, 0, canvas.width, canvas.height);
    const { width, height } = bitmap.getLocalBounds();
    const { x, y } = bitmap.resourceScale;
    applyDotScreen(pixels, dotStep({ width: x * width, height: y * height }));
    context.putImageData(pixels, 0, 0);
  }
  return canvas;
}
