import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Bounds, boxOfRect, canvasBox } from '@/gcode/job/bounds';
import type { ProcessElement } from '@/gcode/job/types';
import { blankImage, decodeGrey, type GreyImage, resizeGrey, WHITE } from './grey-image';
import type { Point, Polyline } from './polylines';
import { outlinesOf } from './vector-moves';

/** The scale that the app expects of a job's preview. */
const PIXELS_PER_MM = 10;

const pixels = (length: number) => Math.max(1, Math.round(length * PIXELS_PER_MM));

/** Draws what the elements of a job burn. */
export async function drawPreview(elements: readonly ProcessElement[], folder: string): Promise<GreyImage> {
  const area = boxOfRect(Bounds.around(elements.map(canvasBox)).rect);
  const inPixels = ([x, y]: Point): Point => [(x - area.x) * PIXELS_PER_MM, (y - area.y) * PIXELS_PER_MM];
  // The last pixel of a line lies on the edge.
  const preview = blankImage(pixels(area.width) + 1, pixels(area.height) + 1);
  for (const element of elements) {
    const file = await readFile(join(folder, element.filename!));
    if (element.type === 'bitmap') {
      const { x, y, width, height } = canvasBox(element);
      const image = resizeGrey(await decodeGrey(file), pixels(width), pixels(height));
      // Every layer of a relief adds its share of the depth.
      darken(preview, image, { corner: inPixels([x, y]), share: 1 / Number(element.sliceNumber ?? 1) });
    } else {
      for (const line of outlinesOf(element, file.toString())) drawLine(preview, line.map(inPixels));
    }
  }
  return preview;
}

function darken(
  preview: GreyImage,
  image: GreyImage,
  { corner, share }: { corner: Point; share: number },
): void {
  const [left, top] = corner.map(Math.round) as [number, number];
  for (let y = 0; y < image.height; y++) {
    for (let x = 0; x < image.width; x++) {
      const at = (top + y) * preview.width + left + x;
      const ink = (WHITE - image.data[y * image.width + x]!) * share;
      preview.data[at] = Math.max(0, preview.data[at]! - ink);
    }
  }
}

function drawLine(preview: GreyImage, line: Polyline): void {
  for (const [index, [toX, toY]] of line.entries()) {
    const [x, y] = line[index - 1] ?? [toX, toY];
    const steps = Math.ceil(Math.max(Math.abs(toX - x), Math.abs(toY - y), 1));
    for (let step = 0; step <= steps; step++) {
      const column = Math.round(x + ((toX - x) * step) / steps);
      const row = Math.round(y + ((toY - y) * step) / steps);
      preview.data[row * preview.width + column] = 0;
    }
  }
}
