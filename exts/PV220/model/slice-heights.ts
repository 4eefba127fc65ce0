import { DpiPassMode, type PrintKind } from './print-parameters';

// How high the ink grows, on which printer and app have to agree.

/** One slice at 720 dots an inch both ways, in mm. */
export const SLICE_HEIGHT = { flat: 0.01, raised: 0.02 } as const;
/** How much white lies between two slices of colour, which give a raised print coloured sides. */
const COLOUR_EVERY_MM = 0.8;
/** After this many slices the plate goes down by their height. */
export const SLICES_BELOW_PLATE_STEP = 25;

const STANDARD_DPI = 720;
export const STANDARD_RESOLUTION = DpiPassMode.DPI19;
/** Along the roll. */
export const ROLL_RESOLUTION = DpiPassMode.DPI15;

/** Numbers of dots an inch, across and along. */
export function readResolution(
  text: string = STANDARD_RESOLUTION,
  fallback = STANDARD_DPI,
): [x: number, y: number] {
  const [x = fallback, y = fallback] = text
    .split('_')
    .map((part) => (part.trim() === '' || Number.isNaN(Number(part)) ? fallback : Number(part)));
  return [x, y];
}

/** The height of one slice, in mm. More dots bring more ink. */
export function sliceHeightOf(resolution: string | undefined, kind: PrintKind): number {
  const [x, y] = readResolution(resolution);
  const dots = (x * y) / STANDARD_DPI ** 2;
  const height = (kind === 'PLANE_PRINT' ? SLICE_HEIGHT.flat : SLICE_HEIGHT.raised) * dots;
  return Number(height.toFixed(5)) || SLICE_HEIGHT.flat;
}

/** How many whole slices fit below a height; one at least. */
export function slicesWithin(height: number, sliceHeight: number): number {
  // 0.3 / 0.1 is a little less than 3.
  const slices = sliceHeight > 0 ? Math.floor(height / sliceHeight + 1e-6) : 1;
  return Math.max(1, slices);
}

export const colourIntervalOf = (sliceHeight: number): number =>
  Math.max(1, Math.round(COLOUR_EVERY_MM / sliceHeight));
