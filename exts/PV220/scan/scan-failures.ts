/*
 * Turns whatever a scan threw into a message key for the user. An error that brings its own
 * message keeps it, a ScanError is looked up by its code, and anything else gets the fallback.
 */
import { ScanError, type ScanFault } from '../motion/motion-error';
import { MessageKeyError, type UserMessage } from './message-key-error';

/** What the user is told when a height couldn't be measured. */
const scanErrorKeys: Readonly<Partial<Record<ScanFault, string>>> = {
  SCAN_LIGHT_PATH_POLLUTION: 'device.pv220.height_light_path_pollution',
  SCAN_OBSTRUCTION_OR_OVERFLOW: 'device.pv220.height_detect_obstruction_or_overflow',
  SCAN_TIMEOUT: 'device.pv220.height_measurement_failed',
  SCAN_NO_DETECT: 'device.pv220.height_measurement_failed',
  SCAN_Z_BELOW_MINIMUM: 'device.pv220.height_measurement_failed',
  NO_LIFT_HEIGHT_DATA: 'device.pv220.height_measurement_failed',
};

export const SCAN_FAILED_KEY = 'device.pv220.scan_data_failed';

export function scanFailureMessage(error: unknown, fallback = SCAN_FAILED_KEY): UserMessage {
  if (error instanceof MessageKeyError) return error.i18n;
  // The table is partial: a ScanError with an unlisted code also ends at the fallback, and its
  // args are then left out.
  const key = error instanceof ScanError ? scanErrorKeys[error.code] : undefined;
  return key
    ? { key, ...((error as ScanError).args && { args: (error as ScanError).args }) }
    : { key: fallback };
}
