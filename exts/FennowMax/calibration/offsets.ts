import { headOffsets, type OffsetQuery } from '../heads/head-table';

/** Where the burnt cross lay beside the red one, at the height `Z`; in mm. */
export interface CalibPoint {
  X: number;
  Y: number;
  Z: number;
  [letter: string]: number;
}

/**
 * How much the two materials must differ in height, in mm. With less, the inaccuracy of the probe would count as a slope.
 */
export const LEAST_RISE = 1;
/** How far apart the two crosses may lie, in mm. Beyond that, the red one doesn't cover the burnt one yet. */
const TOLERANCE = 3;

export const isOverlap = ({ X, Y }: Pick<CalibPoint, 'X' | 'Y'>) =>
  Math.abs(X) <= TOLERANCE && Math.abs(Y) <= TOLERANCE;

export const zeroPoint = (): CalibPoint => ({ X: 0, Y: 0, Z: 0 });

/** Reads a text such as "R1X0.1Y-0.2Z12.5". */
export function parseOffsetText(text: unknown): CalibPoint {
  const point = zeroPoint();
  for (const [, letter, value] of String(text ?? '').matchAll(/([A-Z])(-?\d+(?:\.\d+)?)/g)) {
    point[letter!] = Number(value);
  }
  return point;
}

/** A missing number would be read as 0, and the machine would lose its calibration. */
export const isWholeOffset = (text: string) =>
  ['X', 'Y', 'Z'].every((axis) => /^-?\d/.test(text.split(axis)[1] ?? ''));

export const offsetText = (index: number, { X, Y, Z }: CalibPoint) => `R${index}X${X}Y${Y}Z${Z}`;

/** Kept with each program, to notice that it is older than the last calibration. */
export const pointsText = (points: readonly CalibPoint[]) =>
  points.map((point, at) => offsetText(at + 1, point)).join('');

export const isSamePoint = (one?: CalibPoint, other?: CalibPoint) =>
  one?.X === other?.X && one?.Y === other?.Y && one?.Z === other?.Z;

/** Between the two heights at which the machine was calibrated, and beyond them, the offset changes evenly. */
export function interpolateCalibOffset(
  first: CalibPoint | undefined,
  second: CalibPoint | undefined,
  focalLen: unknown,
): { X: number; Y: number } {
  // Paper on the bed has the height 0.
  const height = Number(focalLen ?? Number.NaN);
  if (!first || !second || Number.isNaN(height)) return { X: 0, Y: 0 };
  const rise = second.Z - first.Z;
  // The native screens may also store two measurements of the same plate, from which no slope can be told.
  const share = Math.abs(rise) < LEAST_RISE ? 0 : (height - first.Z) / rise;
  const at = (axis: 'X' | 'Y') => {
    if (height === first.Z) return first[axis];
    return height === second.Z ? second[axis] : (second[axis] - first[axis]) * share + first[axis];
  };
  return { X: at('X'), Y: at('Y') };
}

/** How far the laser burns beside the red cross at that height. */
export function laserOffset(points: readonly CalibPoint[], focalLen: unknown): { x: number; y: number } {
  const { X, Y } = interpolateCalibOffset(points[0], points[1], focalLen);
  const { x, y } = headOffsets.laser_to_redCross;
  return { x: X - x, y: Y - y };
}

export const readOffsets = (
  queries: readonly OffsetQuery[],
  read: (query: OffsetQuery) => Promise<CalibPoint>,
): Promise<CalibPoint[]> => Promise.all(queries.map(read));
