/**
 * In pixels. The phone's kit is given up after half a minute, in which a slow phone draws a few times as many: designs of
 * some hundred areas would fail each time.
 */
const PIXELS_A_CALL = 100_000_000;

/** The pictures of each call. There is one at least. */
export function splitIntoCalls<T>(pictures: readonly T[], pixelsOf: (picture: T) => number): T[][] {
  const calls: T[][] = [[]];
  let sum = 0;
  for (const picture of pictures) {
    const pixels = pixelsOf(picture);
    sum += pixels;
    if (sum > PIXELS_A_CALL && calls.at(-1)!.length > 0) {
      calls.push([]);
      sum = pixels;
    }
    calls.at(-1)!.push(picture);
  }
  return calls;
}
