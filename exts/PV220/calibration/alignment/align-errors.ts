/*
 * Names the ways in which a scan alignment can fail and gives each the key of the text shown for
 * it. The steps throw these codes themselves in a `ScanAlignError`; for errors of other origin,
 * `mapUnknownError` derives a code from the error's text. As a code is the key itself, two names
 * with the same key can't be told apart later.
 */
import type { ValueOf } from '@/common/value-set';
import { formatErrorDetail } from '../../motion/motion-error';
import { NO_ALGORITHM_KEY } from '../checks';
import { CalibrationFailure } from '../failures';

const key = <Name extends string>(name: Name) => `device.pv220.${name}` as const;

/** Keys of texts. Some failures share one, as the user can do the same about them. */
export const ScanAlignErrorCode = {
  ALGO_NOT_READY: NO_ALGORITHM_KEY,
  CIS_BOARD_NOT_DETECTED: key('plate_mismatch'),
  CIS_DEVICE_RESET_FAILED: key('all_axis_reset_failed'),
  CIS_PARAM_ERROR: key('onboarding.data_missing'),
  CIS_RECOGNITION_FAILED: key('onboarding.align.chart_unreadable'),
  CIS_SMALL_BG_SCAN_FAILED: key('onboarding.scan_failed'),
  CIS_LARGE_BG_SCAN_FAILED: key('onboarding.scan_failed'),
  CIS_FINAL_MATRIX_EMPTY: key('onboarding.align.chart_unreadable'),
  CIS_CALIB_DATA_INVALID: key('onboarding.data_missing'),
  PRINT_FAILED: key('onboarding.align.print_failed'),
} as const;
export type ScanAlignErrorCode = ValueOf<typeof ScanAlignErrorCode>;

export class ScanAlignError extends CalibrationFailure<ScanAlignErrorCode> {}

/** The calibration documents use their own codes for missing data. */
const documentFaults = {
  CIS_FINAL_MATRIX_EMPTY: ScanAlignErrorCode.CIS_FINAL_MATRIX_EMPTY,
  CIS_CALIB_DATA_UNAVAILABLE: ScanAlignErrorCode.CIS_CALIB_DATA_INVALID,
  COM_CALIB_DATA_UNAVAILABLE: ScanAlignErrorCode.CIS_CALIB_DATA_INVALID,
} as const;

/**
 * The first entry of `documentFaults` found in the text wins: a text with
 * `COM_CALIB_DATA_UNAVAILABLE` gives `device.pv220.onboarding.data_missing`. Without a match the
 * failure counts as an unreadable chart.
 */
export function mapUnknownError(error: unknown): ScanAlignErrorCode {
  const text = formatErrorDetail(error);
  const [, code] = Object.entries(documentFaults).find(([fault]) => text.includes(fault)) ?? [];
  return code ?? ScanAlignErrorCode.CIS_RECOGNITION_FAILED;
}
