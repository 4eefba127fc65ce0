import type { PixelImage } from './pixel-image';

/** Makes the area around the seed transparent: all connected pixels that differ from it by less than the tolerance. */
export function clearSimilarRegion(
  { data, width, height }: PixelImage,
  seedX: number,
  seedY: number,
  tolerance: number,
): void {
  const first = seedY * width + seedX;
  const [red, green, blue] = [data[4 * first]!, data[4 * first + 1]!, data[4 * first + 2]!];
  const isSimilar = (pixel: number) => {
    const at = 4 * pixel;
    return (
      data[at + 3] !== 0 &&
      Math.abs(data[at]! - red) < tolerance &&
      Math.abs(data[at + 1]! - green) < tolerance &&
      Math.abs(data[at + 2]! - blue) < tolerance
    );
  };
  // Row by row, not pixel by pixel: the sky of a photo has millions of pixels.
  const starts = [first];
  const addStarts = (from: number, to: number) => {
    let isInside = false;
    for (let pixel = from; pixel <= to; pixel++) {
      const wasInside = isInside;
      isInside = isSimilar(pixel);
      if (isInside && !wasInside) starts.push(pixel);
    }
  };
  for (let start = starts.pop(); start !== undefined; start = starts.pop()) {
    if (start !== first && !isSimilar(start)) continue;
    const row = start - (start % width);
    let from = start;
    let to = start;
    while (from > row && isSimilar(from - 1)) from--;
    while (to < row + width - 1 && isSimilar(to + 1)) to++;
    for (let pixel = from; pixel <= to; pixel++) data[4 * pixel + 3] = 0;
    if (row > 0) addStarts(from - width, to - width);
    if (row < width * (height - 1)) addStarts(from + width, to + width);
  }
}
