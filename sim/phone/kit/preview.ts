/*
 * Collects the marks of a job in one grey picture that covers the common box of the elements given
 * to the constructor. Images darken it by their ink and outlines set their pixels to black, both
 * placed by the same conversion from millimetres to pixels. Each call changes the shared picture
 * and none makes a pixel lighter, so marks add up.
 */
import { Bounds, boxOfRect, canvasBox } from '@/gcode/job/bounds';
import type { Box, ProcessElement } from '@/gcode/job/types';
import { blankImage, type GreyImage, resizeGrey, WHITE } from './grey-image';
import type { Point, Polyline } from './polylines';

/** The scale that the app expects of a job's preview. */
const PIXELS_PER_MM = 10;

const pixels = (length: number) => Math.max(1, Math.round(length * PIXELS_PER_MM));

/** A picture of what a job burns. */
export class JobPreview {
  readonly picture: GreyImage;
  private readonly area: Box;

  constructor(elements: readonly ProcessElement[]) {
    this.area = boxOfRect(Bounds.around(elements.map(canvasBox)).rect);
    // The last pixel of a line lies on the edge.
    this.picture = blankImage(pixels(this.area.width) + 1, pixels(this.area.height) + 1);
  }

  addImage(element: ProcessElement, original: GreyImage): void {
    const { x, y, width, height } = canvasBox(element);
    const image = resizeGrey(original, pixels(width), pixels(height));
    const [left, top] = this.place([x, y]);
    // Every layer of a relief adds its share of the depth.
    const share = 1 / Number(element.sliceNumber ?? 1);
    const { picture } = this;
    for (let row = 0; row < image.height; row++) {
      for (let column = 0; column < image.width; column++) {
        const at = (top + row) * picture.width + left + column;
        // With a sliceNumber of 4, a black pixel takes away a quarter of WHITE, so four such
        // layers together reach black.
        const ink = (WHITE - image.data[row * image.width + column]!) * share;
        picture.data[at] = Math.max(0, picture.data[at]! - ink);
      }
    }
  }

  addOutlines(outlines: readonly Polyline[]): void {
    for (const outline of outlines) {
      // Only neighbouring points are joined, so a closed outline has to repeat its first point at
      // the end.
      for (let at = 1; at < outline.length; at++) this.drawLine(outline[at - 1]!, outline[at]!);
    }
  }

  private drawLine(from: Point, to: Point): void {
    const { picture } = this;
    // The longer axis sets the number of steps, about one per pixel, so that the line has no gaps.
    // Even a line without length gets one step, which keeps the division below from being 0 / 0.
    const steps = pixels(Math.max(Math.abs(to[0] - from[0]), Math.abs(to[1] - from[1])));
    for (let step = 0; step <= steps; step++) {
      const part = step / steps;
      const [column, row] = this.place([
        from[0] + (to[0] - from[0]) * part,
        from[1] + (to[1] - from[1]) * part,
      ]);
      picture.data[row * picture.width + column] = 0;
    }
  }

  private place([x, y]: Point): Point {
    return [Math.round((x - this.area.x) * PIXELS_PER_MM), Math.round((y - this.area.y) * PIXELS_PER_MM)];
  }
}
