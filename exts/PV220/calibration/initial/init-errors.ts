/*
 * Ties the ways in which the first calibration can fail to the keys of the texts that explain
 * them. Codes with the same key are equal at run time: a comparison with HDR_SCAN_FAILED also
 * matches LEVELING_SCAN_FAILED. Which phase and step failed can therefore be told from an error's
 * message, not from its code.
 */
import type { ValueOf } from '@/common/value-set';
import { NO_ALGORITHM_KEY } from '../checks';
import { CalibrationFailure } from '../failures';

/**
 * The type parameter and `as const` keep the literal type, so that a code is typed as one of these
 * keys and not as any string.
 */
const key = <Name extends string>(name: Name) => `device.pv220.${name}` as const;
const SCAN_FAILED = key('onboarding.scan_failed');
const READING_FAILED = key('scan_data_failed');
const LIGHT_FAILED = key('onboarding.init.light_failed');
const LEVELING_FAILED = key('onboarding.init.leveling_failed');
const HEIGHT_FAILED = key('height_measurement_failed');
const SMALL_PLATE_MISSING = key('plate_small_not_installed');

/** Keys of texts. Some failures share one, as the user can do the same about them. */
export const InitCaliErrorCode = {
  ALGO_FAILED: READING_FAILED,
  ALGO_NOT_READY: NO_ALGORITHM_KEY,
  SAVE_IMAGE_FAILED: key('get_final_scan_image_failed'),
  CALIB_DATA_UNAVAILABLE: key('onboarding.data_missing'),
  UNKNOWN: key('onboarding.init.unknown_error'),

  OPTICAL_SCAN_FAILED: SCAN_FAILED,
  OPTICAL_ALGO_FAILED: READING_FAILED,

  HDR_SCAN_FAILED: SCAN_FAILED,
  HDR_ALGO_FAILED: READING_FAILED,
  HDR_NOT_CONVERGED: LIGHT_FAILED,
  HDR_DETECT_FAILED: LIGHT_FAILED,
  HDR_QUALITY_CHECK_FAILED: LIGHT_FAILED,

  LEVELING_BOARD_NOT_DETECTED: SMALL_PLATE_MISSING,
  LEVELING_SCAN_FAILED: SCAN_FAILED,
  LEVELING_ALGO_FAILED: READING_FAILED,
  LEVELING_MAX_ITERATIONS: LEVELING_FAILED,
  LEVELING_OUT_OF_RANGE: LEVELING_FAILED,

  PRINT_PLANE_BOARD_NOT_DETECTED: SMALL_PLATE_MISSING,
  PRINT_PLANE_MEASURE_FAILED: HEIGHT_FAILED,
  PRINT_PLANE_SCAN_FAILED: SCAN_FAILED,
  PRINT_PLANE_ALGO_FAILED: READING_FAILED,
  PRINT_PLANE_MAX_ITERATIONS: HEIGHT_FAILED,
  PRINT_PLANE_Z_EXCEEDED: HEIGHT_FAILED,
  PRINT_PLANE_OUT_OF_RANGE: HEIGHT_FAILED,
} as const;
export type InitCaliErrorCode = ValueOf<typeof InitCaliErrorCode>;

/**
 * Having its own class lets measurePlate recognise, by instanceof, an error that already carries
 * its code.
 */
export class InitCaliError extends CalibrationFailure<InitCaliErrorCode> {}
