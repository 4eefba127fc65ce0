import type { Rect } from '../geometry/types';

/** The smallest rectangle around all visible pixels. Undefined if there are none. */
export function opaqueArea({
  data,
  width,
  height,
}: Pick<ImageData, 'data' | 'width' | 'height'>): Rect | undefined {
  let [left, right, top] = [width, -1, -1];
  // Only checks pixels outside of the present rectangle, as checking all pixels of a photo takes a third of a second on a
  // slow phone.
  for (let y = 0; y < height; y++) {
    const row = 4 * width * y + 3;
    let x = 0;
    while (x < left && data[row + 4 * x] === 0) x++;
    if (x === width) continue;
    if (top < 0) top = y;
    left = x;
    x = width - 1;
    while (x > right && data[row + 4 * x] === 0) x--;
    right = x;
  }
  if (right < 0) return undefined;
  let last = 4 * width * height - 1;
  while (data[last] === 0) last -= 4;
  const bottom = Math.floor(last / (4 * width));
  return { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}
