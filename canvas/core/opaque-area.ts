import type { Rect } from '../geometry/types';

/** The smallest rectangle around all pixels that show something; nothing when none does. */
export function opaqueArea({
  data,
  width,
  height,
}: Pick<ImageData, 'data' | 'width' | 'height'>): Rect | undefined {
  let [left, right, top, bottom] = [width, -1, -1, -1];
  for (let y = 0; y < height; y++) {
    const row = 4 * width * y + 3;
    for (let x = 0; x < width; x++) {
      if (data[row + 4 * x] === 0) continue;
      left = Math.min(left, x);
      right = Math.max(right, x);
      if (top < 0) top = y;
      bottom = y;
    }
  }
  return right < 0 ? undefined : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}
