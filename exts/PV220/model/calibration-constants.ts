import type { ScanEntry } from '../scan/scan-positions';

// Constants of the calibrations, which the simulated sensor uses, too. Lengths in mm.

/** The lights of the strip sensor. */
export type Light = 'r' | 'g' | 'b';
export type Exposure = Record<Light, number>;

/** How often the plate is scanned at most while it is levelled or brought to its height. */
export const MAX_SCANS = 10;
/** The algorithm's code for having finished. */
export const FINISHED = 1;
export const CALIBRATION_MOVE_SPEED = 1200;

// The optical path.

export const DEFAULT_EXPOSURE: Exposure = { r: 20, g: 20, b: 20 };
/** At this place the sensor sees the light beside the plate. */
export const PARALLEL_LIGHT = { x: 195, speed: 12_000 } as const;

// The power of the lights.

export const FIRST_EXPOSURE: Exposure = { r: 2, g: 2, b: 2 };
export const LIGHT_POWERS: readonly number[] = Array.from({ length: 35 }, (_, at) => 2 + 2 * at);
/** The lights need similar powers, so the next light begins at this share of the last one's power. */
export const NEXT_LIGHT_SHARE = 0.5;
/** How many pictures of one scan are judged. */
export const JUDGED_PICTURES = 100;

// The tilt of the plate.

/** Far below the heads, as nobody knows yet what lies on the plate. */
export const LEVELING_SCAN = {
  scanPara: { dpi: 300, length: 400, speed: 2400 },
  scanPosition: { x: 0, y: 60, z: 20 },
  zAxisSpeed: 1200,
} as const;
/** In degrees, to both sides. */
export const MAX_PLATE_TILT = 1.5;
/** Time for the plate to come to rest after a screw was turned. */
export const SCREW_SETTLE_MS = 3000;

// The height of the print plane.

export const PRINT_PLANE_SCAN = {
  scanPara: { dpi: 300, length: 400, speed: 2400 },
  scanPosition: { x: 0, y: 60, z: 10 },
  zAxisSpeed: 1200,
} as const;
export const HEIGHT_SETTLE_MS = 1000;
/** How far the plate first rises above the height at which it was measured. The algorithm then asks for more. */
export const FIRST_PLANE_LIFT = 6;
export const FIRST_SCORE = 0;
/** From the sensor's sharpest line down to the plate, less the way by which the measurement stops short of it. */
export const PLANE_DISTANCES = { focus: 5.5, measured: 2.5 } as const;
/** The distance between the sensor's line and the heads. At its upper end the plate is about to touch them. */
export const HEAD_DISTANCE = { min: 9, max: 13 } as const;

// Charts.

/** The comb is too faint when it is printed only once. */
export const PRINTHEAD_CHART_PASSES = 2;
export const INK_SETTLE_MS = 500;
/** For a printer whose calibration doesn't tell this. */
export const PRINTHEAD_SCAN = {
  scanPara: { mode: 'printHeadY', axis: 'x', length: 400, speed: 2400 },
  movePos: { scanPosition: { y: 120 }, yMoveSpeed: 6000 },
} as const satisfies ScanEntry;
/** The largest reading to both sides. */
export const MAX_READING = 10;
