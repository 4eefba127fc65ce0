import type { Size } from '../../geometry/types';

/** A new canvas; its pixels will be read. */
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

/** One that is too large for the device takes none, and says nothing. */
export function takesPixels(canvas: HTMLCanvasElement): boolean {
  const context = canvas.getContext('2d')!;
  const before = context.getImageData(0, 0, 1, 1);
  context.putImageData(new ImageData(Uint8ClampedArray.of(0, 0, 0, 255), 1), 0, 0);
  const isTaken = context.getImageData(0, 0, 1, 1).data[3] === 255;
  context.putImageData(before, 0, 0);
  return isTaken;
}

/** Else a blank picture would be made. */
export function assertTakesPixels(canvas: HTMLCanvasElement): void {
  if (!takesPixels(canvas)) throw new Error(`The picture is too large: ${canvas.width} x ${canvas.height}`);
}

/** Of all at once, the pixels of a photo would take its memory once more. */
const ROWS = 64;

/** Of a damaged file a browser may paint nothing, and say nothing. A job would leave the picture out, or fail by it. */
export function assertShowsSomething(canvas: HTMLCanvasElement): void {
  const context = canvas.getContext('2d')!;
  for (let y = 0; y < canvas.height; y += ROWS) {
    const { data } = context.getImageData(0, y, canvas.width, ROWS);
    if (new Uint32Array(data.buffer).some(Boolean)) return;
  }
  throw new Error('Nothing of the picture can be read');
}

/** Asked each time: it takes much less than to halve a photo, which most browsers don't need. */
export function mixesAllPixels(): boolean {
  const { canvas: line, context: painter } = createCanvas({ width: 16, height: 16 });
  painter.fillRect(0, 0, 1, 16);
  const { context } = createCanvas({ width: 1, height: 1 });
  context.imageSmoothingQuality = 'high';
  context.drawImage(line, 0, 0, 1, 1);
  return context.getImageData(0, 0, 1, 1).data[3]! > 0;
}

/** Gives a picture's memory back. The garbage collector may come too late for a phone. */
export function releaseCanvas(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
}
