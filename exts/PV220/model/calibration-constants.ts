import type { ScanEntry } from '../scan/scan-positions';

// What the calibrations have of their own; the simulated sensor keeps to the same. Lengths in mm.

/** The lights of the strip sensor. */
export type Light = 'r' | 'g' | 'b';
export type Exposure = Record<Light, number>;

/** So often the plate is scanned while it is levelled, or brought to its height. */
export const MAX_SCANS = 10;
/** The algorithm's word for having come to its end. */
export const FINISHED = 1;
export const CALIBRATION_MOVE_SPEED = 1200;

// The way of the light.

export const DEFAULT_EXPOSURE: Exposure = { r: 20, g: 20, b: 20 };
/** From there the sensor sees the light beside the plate. */
export const PARALLEL_LIGHT = { x: 195, speed: 12_000 } as const;

// The power of the lights.

export const FIRST_EXPOSURE: Exposure = { r: 2, g: 2, b: 2 };
export const LIGHT_POWERS: readonly number[] = Array.from({ length: 35 }, (_, at) => 2 + 2 * at);
/** The lights need a similar power: the next one is tried from this share of the last one on. */
export const NEXT_LIGHT_SHARE = 0.5;
/** Pictures of one scan by which the result is judged. */
export const JUDGED_PICTURES = 100;

// The tilt of the plate.

/** Far below the heads: nobody knows yet what lies on the plate. */
export const LEVELING_SCAN = {
  scanPara: { dpi: 300, length: 400, speed: 2400 },
  scanPosition: { x: 0, y: 60, z: 20 },
  zAxisSpeed: 1200,
} as const;
/** Degrees, to both sides. */
export const MAX_PLATE_TILT = 1.5;
/** For the plate to come to rest after a turn of a screw. */
export const SCREW_SETTLE_MS = 3000;

// The height of the print plane.

export const PRINT_PLANE_SCAN = {
  scanPara: { dpi: 300, length: 400, speed: 2400 },
  scanPosition: { x: 0, y: 60, z: 10 },
  zAxisSpeed: 1200,
} as const;
export const HEIGHT_SETTLE_MS = 1000;
/** The plate rises so far above where its height was measured. The algorithm asks for more. */
export const FIRST_PLANE_LIFT = 6;
export const FIRST_SCORE = 0;
/** From the sensor's sharpest line down to the plate, less the way by which the measurement stops short of it. */
export const PLANE_DISTANCES = { focus: 5.5, measured: 2.5 } as const;
/** Between the sensor's line and the heads: at the upper end the plate is about to touch them. */
export const HEAD_DISTANCE = { min: 9, max: 13 } as const;

// Charts.

/** The comb is faint in one pass. */
export const PRINTHEAD_CHART_PASSES = 2;
export const INK_SETTLE_MS = 500;
/** For a printer whose calibration doesn't tell. */
export const PRINTHEAD_SCAN = {
  scanPara: { mode: 'printHeadY', axis: 'x', length: 400, speed: 2400 },
  movePos: { scanPosition: { y: 120 }, yMoveSpeed: 6000 },
} as const satisfies ScanEntry;
/** To both sides. */
export const MAX_READING = 10;
