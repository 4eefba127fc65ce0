/**
 * In pixels. A call of the phone's kit is given up after half a minute. In that time, a slow phone only draws a few times as
 * many pixels, so a design with some hundred areas would always fail in a single call.
 */
const PIXELS_A_CALL = 100_000_000;

/** Splits the pictures into calls, of which there is at least one. */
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
