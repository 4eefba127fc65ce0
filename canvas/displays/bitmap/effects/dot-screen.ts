import type { Size } from '../../../geometry/types';

/** With dots as small as a photo's own pixels, both the screen and the machine would show plain grey. */
const FINEST = 600;

/** How many pixels of the picture each dot takes along a side. In a small picture this is one pixel. */
export function dotStep({ width, height }: Size): number {
  return Math.max(1, Math.max(width, height) / FINEST);
}

/** The same pattern of dots as the shader's, for pictures that are painted without it. */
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
      // The array limits the value to 0 to 255.
      const ink = 255 * (brightness * 10 - 5 + columns[x]! * row);
      data[at] = ink;
      data[at + 1] = ink;
      data[at + 2] = ink;
    }
  }
}
