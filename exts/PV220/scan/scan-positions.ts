import type { Axis } from '../motion/motion-error';
import { CisScanMode } from './scan-modes';

/** In mm; a number is a place of the plate's carriage. */
export type ScanPosition = number | Partial<Record<Axis, number>>;

/** Where the head goes for the pictures of a mode. */
export interface MovePositions {
  firstScanPosition?: ScanPosition;
  secondScanPosition?: ScanPosition;
  scanPosition?: ScanPosition;
  [field: string]: unknown;
}

/** How a picture is taken, as the printer's calibration tells it. */
export interface ScanParameters {
  mode?: string;
  axis?: 'x' | 'z';
  length?: number;
  speed?: number;
  dpi?: number;
}

export interface ScanEntry {
  scanPara?: ScanParameters;
  movePos?: MovePositions;
}

/** Empty for a record of another mode. */
export function positionsOf(
  mode: CisScanMode,
  { firstScanPosition: first, secondScanPosition: second, scanPosition }: MovePositions,
): ScanPosition[] {
  const all = mode === CisScanMode.LARGE_BOARD ? [first, second] : [scanPosition];
  const known = all.filter((position) => position !== undefined && position !== null);
  return known.length === all.length ? known : [];
}
