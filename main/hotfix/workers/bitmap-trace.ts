import { inkBoundaries } from '@/canvas/geometry/ink-boundaries';
import { smoothBoundaries } from '@/canvas/geometry/trace';
import type { Point } from '@/canvas/geometry/types';
import { handingOver } from './worker-scope';

export interface TraceBitmap {
  w: number;
  h: number;
  size: number;
  /** 1 for ink, row by row from the top. */
  data: Int8Array;
}

/** How bright each colour looks to the eye. The sum is exactly 1, so that only white reaches 255. */
const LUMINANCE = { r: 0.2126, g: 0.7153, b: 0.0721 };
const WHITE = 255;
const CURVE_TOLERANCE = 0.2;
const DECIMALS = 3;

/** The key of a colour in the result of `imageDataToBitmap`. */
export function colourGroupKey(r: number, g: number, b: number): string {
  return `${r},${g},${b}`;
}

/** Compares the distance of two colours in the RGB cube, whose diagonal is 441. */
function isSimilarColour(one: number, other: number, threshold: number): boolean {
  const r = (one >> 16) - (other >> 16);
  const g = ((one >> 8) & 255) - ((other >> 8) & 255);
  const b = (one & 255) - (other & 255);
  return r * r + g * g + b * b <= threshold * threshold;
}

/**
 * One bitmap for each group of similar colours. Its key is the group's most frequent colour. White and transparent pixels
 * are left out.
 */
export function imageDataToBitmap(
  image: { data: ArrayLike<number> },
  threshold: number,
  width: number,
  height: number,
): Record<string, TraceBitmap> {
  const { data } = image;
  const pixels = Math.floor(data.length / 4);
  const counts = new Uint32Array(1 << 24);
  const colours: number[] = [];
  const colourAt = (at: number) => {
    const [r, g, b] = [data[at]!, data[at + 1]!, data[at + 2]!];
    const isInk = data[at + 3] !== 0 && LUMINANCE.r * r + LUMINANCE.g * g + LUMINANCE.b * b < WHITE;
    return isInk ? (r << 16) | (g << 8) | b : -1;
  };
  for (let pixel = 0; pixel < pixels; pixel++) {
    const colour = colourAt(4 * pixel);
    if (colour >= 0 && counts[colour]!++ === 0) colours.push(colour);
  }
  colours.sort((a, b) => counts[b]! - counts[a]!);

  const representatives: number[] = [];
  const groupOf = counts;
  for (const colour of colours) {
    const group = representatives.findIndex((chosen) => isSimilarColour(chosen, colour, threshold));
    groupOf[colour] = group < 0 ? representatives.push(colour) - 1 : group;
  }
  const bitmaps = representatives.map(
    (): TraceBitmap => ({ w: width, h: height, size: width * height, data: new Int8Array(width * height) }),
  );
  for (let pixel = 0; pixel < pixels; pixel++) {
    const colour = colourAt(4 * pixel);
    if (colour >= 0) bitmaps[groupOf[colour]!]!.data[pixel] = 1;
  }
  const result = Object.fromEntries(
    representatives.map((colour, group) => [
      colourGroupKey(colour >> 16, (colour >> 8) & 255, colour & 255),
      bitmaps[group]!,
    ]),
  );
  return handingOver(
    result,
    bitmaps.map(({ data: cells }) => cells.buffer),
  );
}

/** The outlines in a bitmap, in units of its cells. Each is a separate SVG text. An area comes before its holes. */
export function findPath(
  { w, h, data }: TraceBitmap,
  _aberrationThreshold: number,
  turdsize: number,
  alphamax: number,
): string[] {
  return inkBoundaries({ w, h, data }, turdsize).map((boundary) => {
    const traced = { ...boundary, curve: {} as TracedCurve, reverse: () => traced.curve.vertex.reverse() };
    smoothBoundaries([traced], { optcurve: true, alphamax, opttolerance: CURVE_TOLERANCE });
    return (
      `<svg id="svg" version="1.1" width="${w}" height="${h}" xmlns="http://www.w3.org/2000/svg">` +
      `<path d="${curveToPathData(traced.curve)}" stroke="black" fill="none"/></svg>`
    );
  });
}

/** `c` contains three points for each segment. A corner uses the last two, as the ends of two lines. */
interface TracedCurve {
  n: number;
  tag: ('CURVE' | 'CORNER')[];
  c: Point[];
  vertex: Point[];
}

function curveToPathData({ n, tag, c }: TracedCurve): string {
  const point = (index: number) => `${c[index]!.x.toFixed(DECIMALS)} ${c[index]!.y.toFixed(DECIMALS)}`;
  let text = `M${point(3 * n - 1)} `;
  for (let at = 0; at < 3 * n; at += 3) {
    text +=
      tag[at / 3] === 'CURVE'
        ? `C ${point(at)},${point(at + 1)},${point(at + 2)} `
        : `L ${point(at + 1)} ${point(at + 2)} `;
  }
  return text;
}
