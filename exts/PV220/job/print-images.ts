import { type PixelImage, setGray } from '@/canvas/displays/bitmap/effects/pixel-image';
import { imageDataToCanvas, imageToCanvas } from '@/canvas/displays/bitmap/image-conversion';
import { assertTakesPixels, createCanvas, releaseCanvas } from '@/canvas/displays/bitmap/plain-canvas';
import { createPauses } from '@/common/slices';

// Works on single pixels, as some web views have no canvas filters.

const OPAQUE = 255;
const CHANNELS = 4;
// A pixel as one number with its alpha in the highest byte, which is faster for large pictures.
const WHITE = 0xffffffff;
const BLACK = 0xff000000;
/** The alpha from which a pixel is printed. */
export const INK_ALPHA = 15;

export const newCanvas = (width: number, height: number) =>
  createCanvas({ width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) });

export const pixelsOf = (canvas: HTMLCanvasElement): ImageData | undefined =>
  canvas.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height);

type PixelChange = (image: PixelImage) => void;

/** Answers a new canvas with the changed pixels. */
export function mapPixels(canvas: HTMLCanvasElement, change: PixelChange): HTMLCanvasElement {
  const pixels = pixelsOf(canvas);
  if (!pixels) return newCanvas(canvas.width, canvas.height).canvas;
  change(pixels);
  return imageDataToCanvas(pixels);
}

const ROWS = 256;

/**
 * The same, a few rows at a time, for changes that treat each pixel by itself. A whole plate takes a slow phone seconds, in
 * which the user couldn't cancel another machine's job.
 */
export async function mapPixelsInStrips(
  source: HTMLCanvasElement,
  change: PixelChange,
): Promise<HTMLCanvasElement> {
  const { width, height } = source;
  const painter = source.getContext('2d')!;
  const { canvas, context } = newCanvas(width, height);
  const pause = createPauses();
  for (let top = 0; top < height; top += ROWS) {
    await pause();
    const strip = painter.getImageData(0, top, width, Math.min(ROWS, height - top));
    change(strip);
    context.putImageData(strip, 0, top);
  }
  assertTakesPixels(canvas);
  return canvas;
}

export interface AlphaFilterOptions {
  /** From 0 to 255. */
  alphaThreshold?: number;
  /** If given, all other pixels become black instead of transparent. */
  bgStyle?: string;
}

/** Makes every pixel white that is opaque enough. */
export function alphaToWhite({ alphaThreshold = 1, bgStyle }: AlphaFilterOptions = {}): PixelChange {
  const threshold = Math.min(Math.max(alphaThreshold, 0), OPAQUE);
  const below = bgStyle ? BLACK : 0;
  return ({ data }) => {
    const pixels = new Uint32Array(data.buffer);
    for (let at = 0; at < pixels.length; at++) pixels[at] = pixels[at]! >>> 24 >= threshold ? WHITE : below;
  };
}

export const binarizeAlphaToWhite = (
  source: HTMLCanvasElement,
  options?: AlphaFilterOptions,
): HTMLCanvasElement => mapPixels(source, alphaToWhite(options));

/** Turns a soft mask into a hard one. */
export const applyRgbaTo255Filter = (source: HTMLCanvasElement): HTMLCanvasElement =>
  mapPixels(source, ({ data }) => {
    for (let at = 0; at < data.length; at++) if (data[at]) data[at] = OPAQUE;
  });

/** Uses the red channel of the mask, which must have the size of the picture. */
export function multiplyAlphaByMask(image: HTMLCanvasElement, mask: HTMLCanvasElement): HTMLCanvasElement {
  const masked = pixelsOf(mask);
  if (!masked || !image.getContext('2d')) throw new Error('无法获取canvas上下文');
  return mapPixels(image, ({ data }) => {
    for (let at = 0; at < data.length; at += CHANNELS) {
      data[at + 3] = Math.round((data[at + 3]! * (masked.data[at] ?? 0)) / OPAQUE);
    }
  });
}

/**
 * Turns colours into heights, weighted as the eye sees them on a screen. What is too faint to be printed is
 * made transparent: a canvas keeps no exact colours there, and the soft edge of a drawing would become its highest point.
 */
export const toGrey: PixelChange = ({ data }) => {
  for (let at = 0; at < data.length; at += CHANNELS) {
    if (data[at + 3]! < INK_ALPHA) data[at + 3] = 0;
    const grey = 0.2126 * data[at]! + 0.7152 * data[at + 1]! + 0.0722 * data[at + 2]!;
    setGray(data, at, grey);
  }
};

/**
 * Mirrors a picture along the axes in `sides`, and releases the old one: each may take a quarter of the memory that a phone
 * has for canvases.
 */
export function flipCanvas(source: HTMLCanvasElement, sides: string): HTMLCanvasElement {
  const { width, height } = source;
  const { canvas, context } = newCanvas(width, height);
  const [x, y] = [sides.includes('x'), sides.includes('y')];
  context.setTransform(x ? -1 : 1, 0, 0, y ? -1 : 1, x ? width : 0, y ? height : 0);
  context.drawImage(source, 0, 0);
  try {
    assertTakesPixels(canvas);
  } finally {
    releaseCanvas(source);
  }
  return canvas;
}

/** Draws the picture on a coloured background. */
export function drawOver(source: HTMLCanvasElement, background: string): HTMLCanvasElement {
  const { canvas, context } = newCanvas(source.width, source.height);
  context.fillStyle = background;
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(source, 0, 0);
  assertTakesPixels(canvas);
  return canvas;
}

export type Affine = readonly [a: number, b: number, c: number, d: number, e: number, f: number];
export type AffineRecord = Readonly<Record<'a' | 'b' | 'c' | 'd' | 'e' | 'f', number>>;

interface AffineDrawing {
  img: HTMLCanvasElement | HTMLImageElement | ImageBitmap;
  transform: Affine | AffineRecord;
  bgStyle?: string;
  /** The canvas of this context gets the size of the result. */
  resultCtx?: CanvasRenderingContext2D;
}

/** Draws the whole picture, however it is turned, on a canvas of just its size. */
export function drawImageWithAffine({ img, transform, bgStyle, resultCtx }: AffineDrawing) {
  const [a, b, c, d, e, f] = 'a' in transform ? affineOf(transform) : transform;
  const corners = [
    [0, 0],
    [img.width, 0],
    [0, img.height],
    [img.width, img.height],
  ] as const;
  const xs = corners.map(([x, y]) => a * x + c * y + e);
  const ys = corners.map(([x, y]) => b * x + d * y + f);
  const [left, top] = [Math.min(...xs), Math.min(...ys)];
  // Sine and cosine miss whole pixels by a trifle.
  const sizeOf = (values: number[], start: number) =>
    Math.max(1, Math.ceil(Math.max(...values) - start - 1e-6));
  const context = resultCtx ?? newCanvas(1, 1).context;
  const { canvas } = context;
  canvas.width = sizeOf(xs, left);
  canvas.height = sizeOf(ys, top);
  if (bgStyle) {
    context.fillStyle = bgStyle;
    context.fillRect(0, 0, canvas.width, canvas.height);
  }
  const shifted: Affine = [a, b, c, d, e - left, f - top];
  context.setTransform(...shifted);
  context.drawImage(img, 0, 0);
  context.resetTransform();
  return { canvas, ctx: context, transform: shifted };
}

const affineOf = ({ a, b, c, d, e, f }: AffineRecord): Affine => [a, b, c, d, e, f];

export function stretchTo(
  image: HTMLCanvasElement | HTMLImageElement,
  { width, height }: { width: number; height: number },
): HTMLCanvasElement {
  const canvas = imageToCanvas(image, { width, height });
  assertTakesPixels(canvas);
  return canvas;
}
