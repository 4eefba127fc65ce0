import { isCancellation } from '../motion/cancellation';
import { formatErrorDetail } from '../motion/motion-error';

export const CANCELLED = 'CANCELLED';

/** Keys of texts for what the user can mend himself. The native screens show the text. */
export const LINK_LOST_KEY = 'device.pv220.onboarding.link_lost';
export const BUSY_KEY = 'device.pv220.task_running_wait';
export const OTHER_SCANNED_KEY = 'device.pv220.other_printer_scanned';
export const LID_KEY = 'device.pv220.close_lid_before_calibration';
export const AXIS_MOVED_KEY = 'device.pv220.5031';

/** A failed calibration, with a code that tells the native screens what to say. */
export class CalibrationFailure<Code extends string = string> extends Error {
  constructor(
    readonly code: Code,
    message: string,
  ) {
    super(message);
  }
}

/** Gives the failures of a step a code. Cancellations, and failures that have a code, stay as they are. */
export async function failAs<T>(
  failureOf: (detail: string) => CalibrationFailure,
  step: () => Promise<T>,
): Promise<T> {
  try {
    return await step();
  } catch (error) {
    if (isCancellation(error) || error instanceof CalibrationFailure) throw error;
    throw failureOf(formatErrorDetail(error));
  }
}
