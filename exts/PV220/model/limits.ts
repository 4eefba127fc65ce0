/** In mm. */
export const AxisLimits = {
  Z_AXIS: { max: 219.8, min: 0, maxPrintLiftHeight: 216, printLiftOffset: 6, maxDTGLiftHeight: 80 },
  X_AXIS: { max: 498, min: 0 },
} as const;

/** Where a design begins, by what it is printed on. */
export const boardOriginOffset = {
  largeBoard: { x: 420, y: 138 },
  smallBoard: { x: 420, y: -15 },
  rollMaterial: { x: 420, y: 0 },
  rotateAttachment: { x: 346, y: 0 },
} as const;

/**
 * The same area as the big mesh in meshFrameSize, so the two have to change together.
 */
export const UV_FRAME_WIDTH = 330;
export const UV_FRAME_HEIGHT = 420;
export const ROTARY_FRAME_WIDTH = 314;
export const ROTARY_FRAME_HEIGHT = 150;
export const DTG_INSET = 15;
export const INSET_TOLERANCE = 0.0001;

// Degrees Celsius.
export const HEAT_TARGET_DOUBLE_UV = 30;
/**
 * Each heating target lies 2 degrees above the low mark of its kind: 25 over 23 here, 30 over 28
 * for UV.
 */
export const HEAT_TARGET_DTG = 25;
export const HEAT_STOP_TARGET = 25;
export const HEAD_TEMP_LOW_UV = 28;
export const HEAD_TEMP_LOW_DTG = 23;
/**
 * With this threshold and the margin below, a hot head is cooled to 40 - 5 = 35 degrees.
 */
export const HEAD_TEMP_HIGH_DEFAULT = 40;
/** How far below the threshold a hot head is cooled. */
export const COOLING_MARGIN = 5;
/**
 * Ten minutes.
 */
export const COOLING_MAX_DURATION_SEC = 600;
export const OVERHEAT_ALARM_CODE = 5054;

export const HEAD_POLL_DEFAULT_MS = 5000;
/**
 * Lower than the default interval, so polling may be sped up from 5 to 2 seconds.
 */
export const HEAD_POLL_MIN_MS = 2000;

export const Z_ZERO = 0;
export const motionSpeedLimits = {
  LIMIT_SPEED_300: 300,
  LIMIT_SPEED_600: 600,
  LIMIT_SPEED_1200: 1200,
  LIMIT_SPEED_2400: 2400,
} as const;
export const motionWaits = { STANDARD: 500, DEFAULT_WAIT_TIMEOUT: 40_000 } as const;
export const PRINT_LIFT_TIMEOUT_MS = 60_000;

export const PRINT_SPEED = 24_000;
export const PRINT_MODE_DEFAULT = 0;
export const ECLOSION_DEFAULT = 100;
export const FILM_MATERIAL_ID = 3666;
/**
 * 500 MiB, which is 524,288,000 bytes.
 */
export const DISK_RESERVE_BYTES = 500 * 1024 * 1024;
export const SECONDS_PER_HOUR = 3600;
