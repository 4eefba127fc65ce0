import type { Size } from '../../../geometry/types';

/** Of a photo's own pixels nobody sees dots, and no machine makes them: both would be plain grey. */
const FINEST = 600;

/** Pixels of a picture for each step of its screen: dots are as fine as the pixels of a small one. */
export function dotStep({ width, height }: Size): number {
  return Math.max(1, Math.max(width, height) / FINEST);
}

/**
 * The same screen of dots as that of the shader, for pictures that are painted without it: ink is black where the picture is
 * dark.
 */
export function applyDotScreen(
  { data, width, height }: Pick<ImageData, 'data' | 'width' | 'height'>,
  step: number,
): void {
  const wave = (length: number) => Float64Array.from({ length }, (_, at) => Math.sin((at + 0.5) / step));
  const [columns, rows] = [wave(width), wave(height)];
  for (let y = 0, at = 0; y < height; y++) {
    const row = 4 * rows[y]!;
    for (let x = 0; x < width; x++, at += 4) {
      const brightness = (data[at]! + data[at + 1]! + data[at + 2]!) / 765;
      // The array clamps.
      const ink = 255 * (brightness * 10 - 5 + columns[x]! * row);
      data[at] = ink;
      data[at + 1] = ink;
      data[at + 2] = ink;
    }
  }
}
