import type { Container } from 'pixi.js';
import { IDENTITY, matrixToArray } from '../../geometry/matrix';
import type { Matrix, Rect } from '../../geometry/types';
import { matrixIn } from '../transforms';
import type { BitmapDisplay } from './bitmap-display';
import { applyDotScreen, dotStep } from './effects/dot-screen';
import { drawWhole } from './image-conversion';
import { createCanvas } from './plain-canvas';
import { limitedSize } from './texture-size';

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
  drawWhole(context, image, bitmap.getLocalBounds());
}

/** Pixels a unit of the container: none of the stored ones gets lost, along neither side. */
export function pictureScale(bitmap: BitmapDisplay, container: Container): number {
  const { a, b, c, d } = matrixIn(bitmap, container);
  const { x, y } = bitmap.resourceScale;
  return Math.max(x / Math.hypot(a, b), y / Math.hypot(c, d));
}

/** More of a pixel makes one. Jobs count theirs so, too, and get as many as they want: none has to be mixed anew. */
const SCRAP = 0.1;

/**
 * The area that a picture lies in, level or upright by its matrix, in stored pixels. Masks cut anywhere in a pixel: smoothed,
 * each would be mixed with its neighbours, and a black and white picture become grey.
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
  // An area may reach far beyond the picture.
  const size = limitedSize({
    width: pixels(width, isUpright ? stored.x / a : stored.y / c),
    height: pixels(height, isUpright ? stored.y / d : stored.x / b),
  });
  const { canvas, context } = createCanvas(size);
  // Whoever goes on painting finds neither the mask nor its place.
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

/** What one sees of a picture in an area of the container; nothing for one that is turned there or made of dots. */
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

/** What one sees of a picture, cut out by its mask, in stored pixels. */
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
