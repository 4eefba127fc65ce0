/*
 * Holds the error codes of the print calibration and the ways to attach them to a failure.
 * `printFailure` takes the code first and the detail later, so callers can prepare it before the
 * work that may fail. `toPrintCode` translates the shared busy code and passes other refusals on
 * unchanged.
 */
import type { ValueOf } from '@/common/value-set';
import { DEVICE_BUSY } from '../checks';
import { CalibrationFailure } from '../failures';

export const PrintCaliErrorCode = {
  DEVICE_BUSY: 'PRINT_DEVICE_BUSY',
  AXIS_RESET_FAILED: 'PRINT_AXIS_RESET_FAILED',
  HEAD_CLEAN_FAILED: 'PRINT_HEAD_CLEAN_FAILED',
  Z_HEIGHT_FAILED: 'PRINT_Z_HEIGHT_FAILED',
  Z_COMPENSATION_FAILED: 'PRINT_Z_COMPENSATION_FAILED',
  PRINT_FAILED: 'PRINT_PRINT_FAILED',
  VALUE_OUT_OF_RANGE: 'PRINT_VALUE_OUT_OF_RANGE',
  ALGO_UNAVAILABLE: 'PRINT_ALGO_UNAVAILABLE',
  FILE_GENERATE_FAILED: 'PRINT_FILE_GENERATE_FAILED',
  FILE_READ_FAILED: 'PRINT_FILE_READ_FAILED',
  FIRMWARE_SAVE_FAILED: 'PRINT_FIRMWARE_SAVE_FAILED',
  UNKNOWN: 'PRINT_UNKNOWN',
} as const;
/**
 * Shares its name with the object above, so one import serves both as the table of codes and as
 * the type of its values.
 */
export type PrintCaliErrorCode = ValueOf<typeof PrintCaliErrorCode>;

export class PrintCaliError extends CalibrationFailure {}

/** For `failAs`. */
export const printFailure =
  (code: PrintCaliErrorCode) =>
  (detail: string): PrintCaliError =>
    new PrintCaliError(code, detail);

/** The checks that all calibrations share have another code for a busy printer. */
export const toPrintCode = (refusal: string): string =>
  refusal === DEVICE_BUSY ? PrintCaliErrorCode.DEVICE_BUSY : refusal;
