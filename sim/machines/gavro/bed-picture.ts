/*
 * Draws the bed, the material and the marks on it as an RGB picture seen from straight above. Bed
 * coordinates in mm become pixels around the middle of the picture, with a scale that depends on
 * the camera and the material's thickness. Everything is built from filled rectangles painted over
 * each other, so the order of painting decides what stays visible: bench, wood, grain, rings, then
 * the burnt or printed lines.
 */
import type { Pixels } from '../../phone/kit/png';
import type { Burn } from '../workpiece';
import { BED, type Optics, pixelsPerMm } from './optics';

export type Colour = readonly [red: number, green: number, blue: number];

/** Lines on the material, in mm. */
export interface Marks {
  colour: Colour;
  lines: readonly Burn[];
}

export interface BedContent {
  /** In mm. */
  thickness: number;
  marks: readonly Marks[];
  /** Where the bed's rings are to be seen. */
  rings: readonly (readonly [x: number, y: number])[];
}

const BENCH: Colour = [58, 62, 68];
const WOOD: Colour = [222, 196, 158];
const GRAIN: Colour = [212, 184, 144];
const RING: Colour = [20, 20, 24];
const RING_MM = 3;
const LINE_MM = 0.4;
const GRAIN_MM = 7;
/** How much of the bed's rim the material leaves free, in mm. */
const RIM = 20;

/** A picture that a camera takes from above a point of the bed. */
export function photographBed(
  optics: Optics,
  { x: centreX, y: centreY }: { x: number; y: number },
  { thickness, marks, rings }: BedContent,
): Pixels {
  const { width, height } = optics;
  const data = new Uint8Array(width * height * 3);
  const scale = pixelsPerMm(optics, thickness);
  const toX = (x: number) => (x - centreX) * scale + width / 2;
  const toY = (y: number) => (y - centreY) * scale + height / 2;

  const paint = (left: number, top: number, right: number, bottom: number, colour: Colour) => {
    const [from, to] = [Math.max(0, Math.round(left)), Math.min(width, Math.round(right))];
    const [first, end] = [Math.max(0, Math.round(top)), Math.min(height, Math.round(bottom))];
    // A rectangle wholly outside the picture ends here. Otherwise one below the lower edge would
    // still write its first row, past the end of the data.
    if (from >= to || first >= end) return;
    const start = (first * width + from) * 3;
    const stop = start + (to - from) * 3;
    for (let at = start; at < stop; at += 3) data.set(colour, at);
    // Only the first row is set pixel by pixel; the rows below are copies of it.
    for (let y = first + 1; y < end; y++) data.copyWithin((y * width + from) * 3, start, stop);
  };
  const paintArea = (x: number, y: number, right: number, bottom: number, colour: Colour) =>
    paint(toX(x), toY(y), toX(right), toY(bottom), colour);
  const dot = (x: number, y: number, size: number, colour: Colour) =>
    paint(x - size / 2, y - size / 2, x + size / 2, y + size / 2, colour);

  paint(0, 0, width, height, BENCH);
  const [right, bottom] = [BED.width - RIM, BED.height - RIM];
  paintArea(RIM, RIM, right, bottom, WOOD);
  for (let y = RIM + GRAIN_MM; y < bottom; y += GRAIN_MM) paintArea(RIM, y, right, y + 1, GRAIN);
  for (const [x, y] of rings) dot(toX(x), toY(y), 2 * RING_MM * scale, RING);
  for (const { colour, lines } of marks) {
    for (const [x1, y1, x2, y2] of lines) {
      const [fromX, fromY, toEndX, toEndY] = [toX(x1), toY(y1), toX(x2), toY(y2)];
      // Dots lie at most one pixel apart and are at least 2 pixels wide, so the line has no gaps.
      // The minimum of 1 keeps a line without length from dividing 0 by 0.
      const steps = Math.max(1, Math.ceil(Math.hypot(toEndX - fromX, toEndY - fromY)));
      for (let step = 0; step <= steps; step++) {
        const share = step / steps;
        const at = [fromX + (toEndX - fromX) * share, fromY + (toEndY - fromY) * share] as const;
        dot(...at, Math.max(2, LINE_MM * scale), colour);
      }
    }
  }
  return { width, height, channels: 3, data };
}
