// Values that the printer leaves to the app. The simulated printer uses them, too.

const MINUTE = 60_000;

// Cleanings before a print.

/** If the printer cares for its heads before a print, it begins within this time after the order. */
export const HEAD_CARE_PENDING_MS = 10 * MINUTE;
/** A cleaning that takes longer than this puts heads to sleep or wakes them. */
export const HEAD_CARE_MIN_SECONDS = 60;

// Cleanings that the app asks for.

export const CLEAN_MS = 3 * MINUTE;
/** The time until new heads are full. */
export const FIRST_FILL_MS = 15 * MINUTE;

// Firmware.

export const FIRMWARE_UPLOAD_LIMIT_MS = 20 * MINUTE;
export const UPGRADE_LEAVE_WAIT_MS = 10 * MINUTE;
export const UPGRADE_STATE_POLL_MS = 5000;

// Supplies.

/** A cartridge with less than this has to be replaced soon. */
export const LOW_INK_PERCENT = 20;
/** The same for a cartridge that tells a level instead of a volume. */
export const LOW_INK_LEVEL_VALUE = 20;

// Motion.

/**
 * The Z axis lifts the plate. At this height, in mm, the sensor meets an empty plate; it meets a tall object further down.
 */
export const EMPTY_PLATE_Z = 200;
/** The plate for textiles is as high as a tall object. */
export const EMPTY_DTG_PLATE_Z = 70;
/** What the sensor finds below this height isn't the top of an object. */
export const MIN_LIFT_Z = 10;
/** Where the sensor stands above the middle of the plate, when the printer doesn't tell. */
export const MEASURE_X_DEFAULT = 200;
export const Z_MEASURE_SPEED = 1200;
export const Z_MEASURE_DPI = 300;
/** Enough for the whole way of the Z axis. */
export const Z_MEASURE_TIMEOUT_MS = 120_000;
/** An object in the rotary attachment lies higher than a plate. */
export const ROTARY_Z_RESET_SPEED = 600;
export const AXIS_MOVE_SPEED = { x: 12_000, y: 6000, z: 1200 } as const;
export const DEFAULT_STEP_DISTANCE = 10;
/** An axis that is this near to its home counts as home. */
export const HOME_SKIP_TOLERANCE = 0.1;
/** The way of the plates' carriage. */
export const Y_TRAVEL = { min: -100, max: 600 } as const;
/** The end of that way with the rotary attachment in it. */
export const ROTARY_Y_MAX = 350;

// Scans.

export const DEFAULT_SCAN_DPI = 300;
export const SCAN_RESULT_TIMEOUT = 120_000;
/** The speed of the carriage on its way to where the sensor scans. */
export const SCAN_MOVE_SPEED = 6000;
/** How much a picture shows of what lies around the plate, on each side, in mm. */
export const OBSERVATION_MARGIN = 10;
/** The kit's code for a picture that it could read. */
export const CIS_SUCCESS = 0;
/** Of a pixel of the sensor, as the kit counts them. */
export const CIS_PIXEL_SCALE = 1;
/** Pictures of the plate are made clearer by the phone's kit. */
export const acbsEnhancement = {
  isOn: true,
  exposure: 1.1,
  inputFolder: 'acbs/input',
  outputFolder: 'acbs/output',
  pictureName: 'board.jpeg',
} as const;

// Calibration.

/** The name of a print that doesn't wait in the printer's queue. */
export const CALIBRATION_PRINT_FILE = 'direct.prx';
export const CALIBRATION_PRINT_MS = 10 * MINUTE;
/** Time between two patterns for the printer to come to rest. */
export const PATTERN_PAUSE_MS = 2000;

// Heat of the heads.

/** The reading of a head without a sensor. */
export const NO_READING_TEMP = -999;
/** How far developers may heat a head to see it overheat, in degrees Celsius. */
export const HEAT_TARGET_MOST = 60;
/** How often a job may be continued while a head is still too hot. */
export const OVERHEAT_CONTINUE_LIMIT = 1;
/** After this time a continued job prints again, or the printer hasn't taken the command. */
export const CONTINUE_PENDING_MS = MINUTE;
/** The printer's reason for a cooling that the user has ended. */
export const MANUAL_STOP_REASON = 'manual_stop';
export const PAUSE_CONFIRM_TIMEOUT_MS = 15_000;
export const PAUSE_CONFIRM_STEP_MS = 300;
