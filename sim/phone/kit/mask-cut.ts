/*
 * Cuts pictures and outline drawings down to what lies inside of a mask, and tells where on the
 * canvas the rest lies. The mask is read once and placed on the canvas; each input is then cut
 * against it there. Pictures go through a stencil of their own size, outlines are split where they
 * cross the mask. Both ways return new content with its box, or no box if nothing is left, which
 * marks the element as not valid.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { Bounds, boxOfRect } from '@/gcode/job/bounds';
import { buildSvgDocument, outlinePathSvg } from '@/gcode/job/svg';
import type { Box } from '@/gcode/job/types';
import { fillBlack } from './fill';
import { blankImage, decodeGrey, encodeGrey, type GreyImage, WHITE } from './grey-image';
import { type Point, type Polyline, pathDataOf, polylinesOf } from './polylines';
import { readSvg } from './svg-document';

/** A rectangle by its middle. */
interface Placement {
  position: Point;
  width: number;
  height: number;
  /**
   * In degrees, turning the x axis towards the y axis.
   */
  rotation_deg: number;
}

export interface MaskCutConfig {
  mask: { file: string; transform: Placement };
  inputs: {
    id: string;
    type: 'bitmap' | 'svg';
    file: string;
    transform: Placement;
    output_file: string;
  }[];
}

/** The part of an element that is left, on the canvas. */
interface CutElement {
  id: string;
  /**
   * False if nothing is left. Size and middle are then those of the whole element.
   */
  valid: boolean;
  width: number;
  height: number;
  center_x: number;
  center_y: number;
}

/** Crops element files by a mask shape. The file of an element that lies outside of the mask becomes empty. */
export async function cutByMask(
  { mask, inputs }: MaskCutConfig,
  onDisk: (path: string) => string,
): Promise<CutElement[]> {
  // Comes before the loop, so a mask without a path fails before a file is written.
  const shape = await readMask(onDisk(mask.file), mask.transform);
  const elements: CutElement[] = [];
  for (const { id, type, file, transform, output_file } of inputs) {
    const box = boxOf(transform);
    const content = await readFile(onDisk(file));
    const cut =
      type === 'bitmap'
        ? cutImage(await decodeGrey(content), box, shape)
        : cutOutlines(content.toString(), box, shape);
    await writeFile(
      onDisk(output_file),
      typeof cut.content === 'string' ? cut.content : await encodeGrey(cut.content),
    );
    const { x, y, width, height } = cut.box ?? box;
    elements.push({
      id,
      valid: cut.box !== undefined,
      ...{ width, height, center_x: x + width / 2, center_y: y + height / 2 },
    });
  }
  return elements;
}

interface Mask {
  outlines: Polyline[];
  /**
   * The rule of the first path stands for all outlines together.
   */
  fillRule: string;
}

async function readMask(file: string, { position, width, height, rotation_deg }: Placement): Promise<Mask> {
  const { box, paths } = readSvg(await readFile(file, 'utf8'));
  const radians = (rotation_deg * Math.PI) / 180;
  // Measures from the middle of the drawing, so that the turn happens around `position`. With a 2
  // by 3 drawing, a size of 20 by 30 and the middle at (40, 35), the corner (0, 0) becomes (-10,
  // -15) and lands at (30, 20).
  const place = ([x, y]: Point): Point => {
    const fromX = ((x - box.x) / box.width - 0.5) * width;
    const fromY = ((y - box.y) / box.height - 0.5) * height;
    return [
      position[0] + fromX * Math.cos(radians) - fromY * Math.sin(radians),
      position[1] + fromX * Math.sin(radians) + fromY * Math.cos(radians),
    ];
  };
  const outlines = paths.flatMap(({ pathData }) => polylinesOf(pathData).map((line) => line.map(place)));
  if (outlines.length === 0) throw new Error('The mask has no path.');
  return { outlines, fillRule: paths[0]!.fillRule };
}

const boxOf = ({ position: [x, y], width, height }: Placement): Box => ({
  x: x - width / 2,
  y: y - height / 2,
  width,
  height,
});

function cutImage(image: GreyImage, box: Box, { outlines, fillRule }: Mask) {
  const scaleX = image.width / box.width;
  const scaleY = image.height / box.height;
  // White means outside and black inside, pixel for pixel as in the picture.
  const stencil = blankImage(image.width, image.height);
  const inPixels = ([x, y]: Point): Point => [(x - box.x) * scaleX, (y - box.y) * scaleY];
  fillBlack(
    stencil,
    outlines.map((line) => line.map(inPixels)),
    fillRule,
  );

  const { x, y, width, height } = darkPart(stencil);
  // Nothing is inside. The picture keeps its size but becomes white, and the missing box reports
  // it.
  if (width <= 0) return { content: blankImage(image.width, image.height) };

  const content = blankImage(width, height);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const from = (y + row) * image.width + x + column;
      // The crop is a rectangle, but the mask may be round or turned, so pixels of the crop
      // outside of it stay white.
      if (stencil.data[from] !== WHITE) content.data[row * width + column] = image.data[from]!;
    }
  }
  // Back from pixels to the canvas: at two pixels per millimetre, a crop that starts at pixel 20
  // and is 40 wide begins 10 mm from the left edge and measures 20 mm.
  return {
    content,
    box: { x: box.x + x / scaleX, y: box.y + y / scaleY, width: width / scaleX, height: height / scaleY },
  };
}

function darkPart({ width, height, data }: GreyImage): Box {
  // Starts inside out, so a stencil without black pixels gives a negative width.
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (data[y * width + x] === WHITE) continue;
      left = Math.min(left, x);
      right = Math.max(right, x + 1);
      top = Math.min(top, y);
      // Rows come in ascending order, so the latest one is the lowest.
      bottom = y + 1;
    }
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}

function cutOutlines(svg: string, box: Box, mask: Mask) {
  const document = readSvg(svg);
  // Moves the drawing without scaling it, so its units have to be those of the canvas.
  const shift: Point = [box.x - document.box.x, box.y - document.box.y];
  const lines = document.paths
    .flatMap(({ pathData }) => polylinesOf(pathData))
    .map((line) => line.map(([x, y]): Point => [x + shift[0], y + shift[1]]))
    .flatMap((line) => piecesInside(line, mask));
  if (lines.length === 0) return { content: buildSvgDocument(box, '') };
  const left = new Bounds();
  for (const [x, y] of lines.flat()) left.add({ x, y, width: 0, height: 0 });
  const cutBox = boxOfRect(left.rect);
  return { content: buildSvgDocument(cutBox, outlinePathSvg(pathDataOf(lines))), box: cutBox };
}

/** The parts of a line that lie inside of the mask. */
function piecesInside(line: Polyline, mask: Mask): Polyline[] {
  const pieces: Polyline[] = [];
  // The piece being continued, or undefined while outside. It outlives a corner of the line, so a
  // line that stays inside remains in one piece.
  let piece: Polyline | undefined;
  for (let at = 1; at < line.length; at++) {
    const from = line[at - 1]!;
    const to = line[at]!;
    const place = (t: number): Point => [from[0] + (to[0] - from[0]) * t, from[1] + (to[1] - from[1]) * t];
    // Between two neighbouring stops the line cannot change sides, so testing the middle is
    // enough. From x = 20 to 70 with a mask from 30 to 50, the stops are 0, 0.2, 0.6 and 1, and
    // the middles 25, 40 and 60; the part from 30 to 50 is kept.
    const stops = [0, ...crossings(from, to, mask.outlines).sort((a, b) => a - b), 1];
    for (const [index, end] of stops.entries()) {
      const start = stops[index - 1];
      // The first stop has none before it. Equal stops come from a corner of the mask, where two
      // sides report the same crossing.
      if (start === undefined || start === end) continue;
      if (!isInside(place((start + end) / 2), mask)) piece = undefined;
      else if (piece) piece.push(place(end));
      else {
        piece = [place(start), place(end)];
        pieces.push(piece);
      }
    }
  }
  return pieces;
}

/** Where the outlines cross the line between the two points, as shares of its length. */
function crossings(from: Point, to: Point, outlines: readonly Polyline[]): number[] {
  const found: number[] = [];
  const way: Point = [to[0] - from[0], to[1] - from[1]];
  for (const outline of outlines) {
    for (const [at, end] of outline.entries()) {
      // For the first point this is the last one, which closes the outline.
      const start = outline.at(at - 1)!;
      const side: Point = [end[0] - start[0], end[1] - start[1]];
      const scale = way[0] * side[1] - way[1] * side[0];
      // Parallel lines, or a side without length, have no single crossing.
      if (scale === 0) continue;
      const gap: Point = [start[0] - from[0], start[1] - from[1]];
      // From (20, 30) to (70, 30), against a side from (30, 20) to (30, 50), `scale` is 1500 and
      // `t` is 10 * 30 / 1500 = 0.2.
      const t = (gap[0] * side[1] - gap[1] * side[0]) / scale;
      const u = (gap[0] * way[1] - gap[1] * way[0]) / scale;
      // The ends of the line are stops already and are left out; the ends of a side count, so that
      // no corner slips through.
      if (t > 0 && t < 1 && u >= 0 && u <= 1) found.push(t);
    }
  }
  return found;
}

function isInside([x, y]: Point, { outlines, fillRule }: Mask): boolean {
  let winding = 0;
  for (const outline of outlines) {
    for (const [at, [toX, toY]] of outline.entries()) {
      const [fromX, fromY] = outline.at(at - 1)!;
      // Skips sides that do not pass the height of the point. This includes level ones, so the
      // division below never meets a zero, and a corner shared by two sides is not counted twice.
      if (fromY > y === toY > y) continue;
      // Counts the sides to the right of the point, with opposite signs for the two directions.
      if (x < fromX + ((y - fromY) / (toY - fromY)) * (toX - fromX)) winding += fromY < toY ? 1 : -1;
    }
  }
  return fillRule === 'evenodd' ? winding % 2 !== 0 : winding !== 0;
}
