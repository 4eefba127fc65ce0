import type { Box, ParameterRecord } from './types';

/** What a job consists of, as the kit's time estimate counts it. */
export const WorkingType = {
  VECTOR_ENGRAVING: 0,
  FILL_VECTOR_ENGRAVING: 1,
  VECTOR_CUTTING: 2,
  BITMAP_ENGRAVING: 3,
  MIX_CRAVE: 4,
} as const;

/** The working type of a job from the number of its elements by processing type. */
export function workingTypeOf(tally: Readonly<Record<string, number>>): number | undefined {
  const present = Object.keys(tally).filter((type) => tally[type] !== 0);
  if (present.length > 1) return WorkingType.MIX_CRAVE;
  return WorkingType[present[0] as keyof typeof WorkingType];
}

export interface ScanMotion {
  /** mm/s */
  speed: number;
  /** mm/s² */
  accel: number;
  /** The element is scanned along the machine's second axis. */
  isVertical: boolean;
}

/** How far the head may run beyond an element to reach its speed, within the processing area. */
export function overScanDistance(
  { speed, accel, isVertical }: ScanMotion,
  { x, y, width, height }: Box,
  area: { width: number; height: number },
): number {
  const needed = speed ** 2 / accel / 2;
  const distance = isVertical
    ? Math.min(y, needed, area.height - y - height)
    : Math.min(x, needed, area.width - x - width);
  return distance < 0.001 ? 0 : distance;
}

/** The play of a machine's drive between two speeds in mm/s, changing evenly from one value to the other. */
export type BacklashRow = readonly [from: number, to: number, valueFrom: number, valueTo: number];

/** Twice the value of the first row that covers the speed, 0 without one. */
export function interpolateBacklash(rows: readonly BacklashRow[], speed: number): number {
  const row = rows.find(([from, to]) => from <= speed && speed <= to);
  if (!row) return 0;
  const [from, to, valueFrom, valueTo] = row;
  const part = to === from ? 0 : (speed - from) / (to - from);
  return (valueFrom + (valueTo - valueFrom) * part) * 2;
}

/** All dots of a dithered photo have the same power. It may still have the power range for greys, but doesn't use it. */
export const isDithered = ({ bitmapMode }: ParameterRecord): boolean =>
  String(bitmapMode || 'grayscale').toLowerCase() !== 'grayscale';

export const round3 = (value: number) => Math.round(value * 1000) / 1000;
