import type { Size } from '../../geometry/types';

/** A new canvas that is set up for reading its pixels. */
export function createCanvas({ width, height }: Size): {
  canvas: HTMLCanvasElement;
  context: CanvasRenderingContext2D;
} {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('There is no canvas to paint on');
  return { canvas, context };
}

/** Whether the canvas can be painted. If it is too large for the device, it stays blank without any error. */
export function takesPixels(canvas: HTMLCanvasElement): boolean {
  const context = canvas.getContext('2d')!;
  const before = context.getImageData(0, 0, 1, 1);
  context.putImageData(new ImageData(Uint8ClampedArray.of(0, 0, 0, 255), 1), 0, 0);
  const isTaken = context.getImageData(0, 0, 1, 1).data[3] === 255;
  context.putImageData(before, 0, 0);
  return isTaken;
}

/** Fails if the canvas is too large for the device. Otherwise the result would be a blank picture. */
export function assertTakesPixels(canvas: HTMLCanvasElement): void {
  if (!takesPixels(canvas)) throw new Error(`The picture is too large: ${canvas.width} x ${canvas.height}`);
}

/** How many rows are read at once. All pixels of a photo would take its memory a second time. */
const ROWS = 64;

export function isBlank(canvas: HTMLCanvasElement): boolean {
  const context = canvas.getContext('2d')!;
  for (let y = 0; y < canvas.height; y += ROWS) {
    const { data } = context.getImageData(0, y, canvas.width, ROWS);
    if (new Uint32Array(data.buffer).some(Boolean)) return false;
  }
  return true;
}

/**
 * Fails if the canvas is blank. A browser may paint nothing of a damaged file without any error, and a job would lack the
 * picture or fail.
 */
export function assertShowsSomething(canvas: HTMLCanvasElement): void {
  if (isBlank(canvas)) throw new Error('Nothing of the picture can be read');
}

/**
 * Whether the browser uses all pixels when it scales a picture down. Tested each time: that takes much less time than
 * halving a photo, which most browsers don't need.
 */
export function mixesAllPixels(): boolean {
  const { canvas: line, context: painter } = createCanvas({ width: 16, height: 16 });
  painter.fillRect(0, 0, 1, 16);
  const { context } = createCanvas({ width: 1, height: 1 });
  context.imageSmoothingQuality = 'high';
  context.drawImage(line, 0, 0, 1, 1);
  return context.getImageData(0, 0, 1, 1).data[3]! > 0;
}

/** Frees a picture's memory. On a phone, the garbage collector may be too late. */
export function releaseCanvas(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
}
