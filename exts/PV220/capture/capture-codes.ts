import type { ValueOf } from '@/common/value-set';
import { LINK_LOST_KEY } from '../calibration/failures';

const notSupported = 'device.pv220.capture_background_not_supported';

/** How a capture has ended. A failure is named by the key of its text for the user. */
export const CAPTURE_BACKGROUND_CODE = {
  success: 'success',
  userCancelled: 'device.pv220.cancel_success',
  wakeFailed: 'device.pv220.head_sleeping_wake',
  deviceUnavailable: 'device.pv220.device_peripheral_error',
  cisManagerNotMounted: notSupported,
  rotateNotSupported: notSupported,
  rollNotSupported: notSupported,
  unsupportedProcessingMode: notSupported,
  unsupportedScanMode: notSupported,
  boardDetectionFailed: 'device.pv220.plate_validation_failed_tip',
  plateModeMismatch: 'device.pv220.plate_mode_mismatch',
  lidOpen: 'device.pv220.close_lid_before_scan',
  inkNotInPlace: 'device.pv220.ink_not_in_place',
  cisScanFailed: 'device.pv220.scan_data_failed',
  lanDisconnected: LINK_LOST_KEY,
  kwsBackgroundFileWriteFailed: 'device.pv220.kws_background_file_write_failed',
} as const;
export type CaptureCode = ValueOf<typeof CAPTURE_BACKGROUND_CODE>;

export interface CaptureFailureText {
  i18nKey?: string;
  i18nArgs?: Record<string, unknown>;
}

/** Why there is no picture. Without a text of its own, the text of the code is shown. */
export class CaptureFailure extends Error {
  constructor(
    readonly code: CaptureCode,
    readonly text: CaptureFailureText = {},
  ) {
    super(text.i18nKey ?? code);
  }
}
