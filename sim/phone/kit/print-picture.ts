/*
 * Draws the displays of a design into one RGBA picture and derives from such a picture its mirror
 * image and the layer for white ink. The common box of all displays sets the origin and, with the
 * scale, the size in pixels. Paths become filled spans and image files are resampled, both written
 * straight into the shared pixel array. Displays are drawn in the order given, so later ones cover
 * earlier ones.
 */
import { readFile } from 'node:fs/promises';
import { Bounds, boxOfRect } from '@/gcode/job/bounds';
import type { Box, CanvasElement } from '@/gcode/job/types';
import { spansWithin } from './fill';
import type { Pixels } from './png';
import { type Point, polylinesOf } from './polylines';

/** Larger pictures would only be slower, and nothing depends on the pixels: all sizes are given in mm. */
const MOST_PIXELS = 4_000_000;
const RGBA = 4;
/** The width of outlines that have none of their own, in mm. */
const LINE_WIDTH = 0.5;

interface Paint {
  visible?: boolean;
  color?: number;
}

/** The displays in their colours, on transparent film. */
export interface PrintPicture extends Box {
  picture: Pixels;
}

export async function drawDesign(
  displays: readonly CanvasElement[],
  pixelsPerMm: number,
  onDisk: (path: string) => string,
): Promise<PrintPicture> {
  const box = boxOfRect(Bounds.around([...displays]).rect);
  // A design of 400 by 400 mm at 10 pixels per mm would need 16 million pixels, so its scale falls
  // to 5, which gives 2000 by 2000.
  const scale = Math.min(pixelsPerMm, Math.sqrt(MOST_PIXELS / (box.width * box.height)));
  const width = Math.max(1, Math.round(box.width * scale));
  const height = Math.max(1, Math.round(box.height * scale));
  const picture = { width, height, channels: RGBA, data: new Uint8Array(width * height * RGBA) };
  for (const display of displays) {
    // A display with both a path and a file is drawn from its path alone.
    if (display.path) drawPath(picture, display, box, scale);
    else if (display.extraPath) await drawPixels(picture, display, box, scale, onDisk(display.extraPath));
  }
  return { ...box, picture };
}

function drawPath(picture: Pixels, display: CanvasElement, box: Box, scale: number): void {
  const { path = '', fillRule = 'nonzero' } = display;
  const { fill, stroke } = display as { fill?: Paint; stroke?: Paint & { width?: number } };
  const lines = polylinesOf(path).map((line) =>
    line.map(([x, y]): Point => [(x - box.x) * scale, (y - box.y) * scale]),
  );
  const isFilled = display.isFill || fill?.visible;
  const outlines = isFilled ? lines : lines.flatMap((line) => thickLine(line, LINE_WIDTH * scale));
  const color = (isFilled ? fill?.color : stroke?.color) ?? 0;
  // The colour is a number of the form 0xRRGGBB: 0xff8000 becomes 255, 128, 0, and the pixel is
  // opaque.
  const pixel = [(color >> 16) & 255, (color >> 8) & 255, color & 255, 255];
  // The boxes of an outline overlap where its parts meet. Under the even-odd rule those places
  // would become holes, so outlines use nonzero whatever the display says.
  for (const [start, end] of spansWithin(picture, outlines, isFilled ? fillRule : 'nonzero')) {
    for (let at = start; at < end; at++) picture.data.set(pixel, at * RGBA);
  }
}

/** One box for each part of the line. */
function thickLine(line: readonly Point[], width: number): Point[][] {
  // At least one pixel wide, or thin lines could vanish at a small scale.
  const half = Math.max(width, 1) / 2;
  return line.slice(1).map(([x, y], at) => {
    const [fromX, fromY] = line[at]!;
    // Two equal points would divide by zero; with 1 instead, their box merely shrinks to a point.
    const length = Math.hypot(x - fromX, y - fromY) || 1;
    // A vector across the part, half a width long: from 0, 0 to 10, 0 with a half of 2 it is 0,
    // -2, so the box reaches from y -2 to 2.
    const [sideX, sideY] = [((y - fromY) / length) * half, ((fromX - x) / length) * half];
    return [
      [fromX + sideX, fromY + sideY],
      [x + sideX, y + sideY],
      [x - sideX, y - sideY],
      [fromX - sideX, fromY - sideY],
    ];
  });
}

async function drawPixels(
  picture: Pixels,
  { x, y, width, height, oWidth = 0, oHeight = 0 }: CanvasElement,
  box: Box,
  scale: number,
  file: string,
): Promise<void> {
  // The file is read as bare RGBA bytes, oWidth by oHeight pixels without a header.
  const source = await readFile(file);
  const [left, top] = [Math.round((x - box.x) * scale), Math.round((y - box.y) * scale)];
  // Position and size are rounded separately and may together pass the edge by a pixel, which
  // would spill into the next row.
  const columns = Math.min(Math.round(width * scale), picture.width - left);
  const rows = Math.min(Math.round(height * scale), picture.height - top);
  for (let row = 0; row < rows; row++) {
    const sourceRow = Math.floor((row * oHeight) / rows) * oWidth;
    for (let column = 0; column < columns; column++) {
      const from = (sourceRow + Math.floor((column * oWidth) / columns)) * RGBA;
      // Fully transparent pixels leave what was drawn before. All others replace it, alpha
      // included, without blending.
      if (source[from + 3] === 0) continue;
      const to = ((top + row) * picture.width + left + column) * RGBA;
      picture.data.set(source.subarray(from, from + RGBA), to);
    }
  }
}

export function mirror({ width, height, channels, data }: Pixels): Pixels {
  const mirrored = new Uint8Array(data.length);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const from = (y * width + x) * channels;
      mirrored.set(data.subarray(from, from + channels), (y * width + width - 1 - x) * channels);
    }
  }
  return { width, height, channels, data: mirrored };
}

/** Black where the film gets white ink: below all that is printed. */
export function whiteLayerOf({ width, height, data }: Pixels): Pixels {
  const layer = new Uint8Array(width * height).fill(255);
  // Any alpha above 0 counts as printed, however faint.
  for (let at = 0; at < layer.length; at++) if (data[at * RGBA + 3]) layer[at] = 0;
  return { width, height, channels: 1, data: layer };
}
