import { blankImage, type GreyImage } from './grey-image';
import type { Point, Polyline } from './polylines';
import { polylinesOf } from './polylines';
import { readSvg } from './svg-document';

/** Draws a document of filled paths in its own size. */
export function drawSvg(text: string): GreyImage {
  const { box, width, height, paths } = readSvg(text);
  const image = blankImage(Math.round(width), Math.round(height));
  const scaleX = image.width / box.width;
  const scaleY = image.height / box.height;
  for (const { pathData, fillRule } of paths) {
    const outlines = polylinesOf(pathData).map((line) =>
      line.map(([x, y]): Point => [(x - box.x) * scaleX, (y - box.y) * scaleY]),
    );
    fillBlack(image, outlines, fillRule);
  }
  return image;
}

/** Where an outline crosses the middle of a pixel row, and whether it runs down or up there. */
interface Crossing {
  x: number;
  turn: 1 | -1;
}

/** Blackens every pixel whose middle lies inside of the outlines, which are in pixels. */
export function fillBlack(image: GreyImage, outlines: readonly Polyline[], fillRule: string): void {
  for (const [start, end] of spansWithin(image, outlines, fillRule)) image.data.fill(0, start, end);
}

/** For each piece of a row that lies inside: its first pixel, and the one after its last. */
export function* spansWithin(
  { width, height }: Pick<GreyImage, 'width' | 'height'>,
  outlines: readonly Polyline[],
  fillRule: string,
): Iterable<[start: number, end: number]> {
  const rows = crossingsByRow(height, outlines);
  const isInside = fillRule === 'evenodd' ? (winding: number) => winding % 2 !== 0 : Boolean;
  for (const [y, crossings] of rows) {
    crossings.sort((a, b) => a.x - b.x);
    let winding = 0;
    for (const [at, { x, turn }] of crossings.entries()) {
      winding += turn;
      const next = crossings[at + 1];
      if (!next || !isInside(winding)) continue;
      const start = Math.max(0, Math.ceil(x - 0.5));
      const end = Math.min(width, Math.ceil(next.x - 0.5));
      if (start < end) yield [y * width + start, y * width + end];
    }
  }
}

function crossingsByRow(height: number, outlines: readonly Polyline[]): Map<number, Crossing[]> {
  const rows = new Map<number, Crossing[]>();
  const cross = (from: Point, to: Point) => {
    const turn = from[1] < to[1] ? 1 : -1;
    const [top, bottom] = turn === 1 ? [from, to] : [to, from];
    const slope = (bottom[0] - top[0]) / (bottom[1] - top[1]);
    const last = Math.min(height, Math.ceil(bottom[1] - 0.5));
    for (let y = Math.max(0, Math.ceil(top[1] - 0.5)); y < last; y++) {
      const crossing: Crossing = { x: top[0] + (y + 0.5 - top[1]) * slope, turn };
      const row = rows.get(y);
      if (row) row.push(crossing);
      else rows.set(y, [crossing]);
    }
  };
  for (const outline of outlines) {
    for (let at = 1; at < outline.length; at++) cross(outline[at - 1]!, outline[at]!);
    cross(outline.at(-1)!, outline[0]!);
  }
  return rows;
}
