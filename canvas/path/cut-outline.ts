import { addPointToBounds, emptyBounds } from '../geometry/rects';
import type { Contour } from './outline';

/** How many coordinates a tessellation may have. Its time grows with the square of their number. */
const MOST_NUMBERS = 5000;
/** Some outlines are too dense for any number of cuts. */
const MOST_CUTS = 12;

/** Cuts an outline into halves until they are small enough for a tessellation. Together they fill the same area. */
export function cutOutline(contours: Contour[], cuts = 0): Contour[][] {
  if (countNumbers(contours) <= MOST_NUMBERS || cuts === MOST_CUTS) return [contours];
  const box = emptyBounds();
  for (const contour of contours) {
    for (let at = 0; at < contour.length; at += 2) addPointToBounds(box, contour[at]!, contour[at + 1]!);
  }
  const [width, height] = [box.maxX - box.minX, box.maxY - box.minY];
  // The tessellator keeps such a round number as it is, so that there is no gap between the halves.
  const step = 2 ** Math.floor(Math.log2(Math.max(width, height)) - 10);
  const [upright, level] = [box.minX + width / 2, box.minY + height / 2].map((middle, axis) => {
    const line = step * Math.round(middle / step);
    const halves = [1, -1].map((side) =>
      contours.map((contour) => cutOff(contour, axis, side, line)).filter(({ length }) => length > 0),
    );
    // A flat outline lies on one side of a line along it.
    const isCut = halves.every((half) => half.length > 0);
    return { halves, count: isCut ? countNumbers(halves.flat()) : Infinity };
  });
  // A cut across long lines would leave nearly all of them in both halves.
  const { halves } = upright!.count < level!.count ? upright! : level!;
  return halves.flatMap((half) => cutOutline(half, cuts + 1));
}

const countNumbers = (contours: Contour[]) => contours.reduce((sum, { length }) => sum + length, 0);

/** What lies on one side of a level or upright line. Its edge runs along the line, so both fill rules fill the same area. */
function cutOff(contour: Contour, axis: number, side: number, line: number): Contour {
  const kept: Contour = [];
  let [fromX, fromY] = contour.slice(-2) as [number, number];
  for (let at = 0; at < contour.length; at += 2) {
    const [x, y] = [contour[at]!, contour[at + 1]!];
    const before = side * ((axis ? fromY : fromX) - line);
    const now = side * ((axis ? y : x) - line);
    const part = before / (before - now);
    if (before * now < 0) kept.push(fromX + part * (x - fromX), fromY + part * (y - fromY));
    if (now >= 0) kept.push(x, y);
    [fromX, fromY] = [x, y];
  }
  return kept;
}
