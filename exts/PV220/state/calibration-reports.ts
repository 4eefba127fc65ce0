import { CancelledByPrinter } from '../calibration/calibration-mode';
import type { PushData, UvPrinter } from '../uv-printer';

const TAG = '[pv220][calibrationCancel]';

/** The printer has ended its calibration mode, so everything that relies on it ends, too. */
export function calibrationCancelHandler(ext: UvPrinter, data: PushData): void {
  if (!ext.runs.isUnderWay()) {
    ext.logInfo(`${TAG} no running calibration service, ignored`, data);
    return;
  }
  ext.logInfo(`${TAG} firmware-initiated cancel, aborting what runs`);
  ext.runs.cancel(new CancelledByPrinter());
}
