import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { CancelledByPrinter } from '../calibration/calibration-mode';
import { CalibrationFailure } from '../calibration/failures';
import { untilHome } from '../calibration/head-moves';
import { cancelRun, runAlone, warnOfNextPrint } from '../calibration/run-alone';
import { UvDeviceState } from '../model/device-states';
import type { HeadSelector } from '../model/hardware';
import type { NozzlePlate } from '../model/nozzle-assets';
import { DeviceOperationCancelledError, isCancellation } from '../motion/cancellation';
import { failToStop, stopByMode } from '../motion/stop-by-mode';
import type { UvPrinter } from '../uv-printer';
import { inspectNozzles } from './inspect-nozzles';
import { checkPlateKind } from './inspection-checks';
import { dangerRefusal, InspectionRefusal } from './inspection-refusal';

export interface NozzleInspectionOptions {
  head: HeadSelector;
  plate: NozzlePlate;
  printNum?: number;
  /** Printed instead of the usual patterns, unless the list is empty. */
  overrideFiles?: string[];
  /** The height is known from the last inspection. */
  skipHeightMeasure?: boolean;
  skipFinalZReset?: boolean;
  /** The caller has already put the printer into its calibration mode, and ends that himself. */
  externalCalibrationSession?: boolean;
}

export interface NozzleInspectionResult {
  success: boolean;
  /** For the user. */
  reason?: string;
  reasonArgs?: Record<string, unknown>;
  cancelled?: true;
  blockedBy?: 'headTempHigh';
}

export type InspectedPrinter = UvPrinter & {
  readonly services: { readonly headTemp: { isOverheatedNow(): boolean | Promise<boolean> } };
};

const TAG = '[pv220][nozzle]';
/** The way home is a run of its own: a cancel of the inspection would stop the heads, but they have to be capped. */
const WAY_HOME = `${TAG} way home`;

/** Prints patterns that show blocked nozzles. */
export class NozzleInspectionService {
  constructor(private readonly ext: InspectedPrinter) {}

  isRunning(): boolean {
    return this.ext.runs.isUnderWay(TAG);
  }

  /** Answers how the inspection has ended. Fails only when the printer can't be asked at all. */
  async run(options: NozzleInspectionOptions): Promise<NozzleInspectionResult> {
    const { ext } = this;
    try {
      if (this.isRunning()) throw new InspectionRefusal('device.pv220.nozzle_inspecting');
      const isCancelled = ext.runs.watchCancel(TAG);
      await checkPlateKind(ext, options);
      if (isCancelled()) throw new DeviceOperationCancelledError('nozzle inspection');
      if (ext.isDeviceDisconnected()) raiseCommonError(CommonError.DISCONNECTED);
      const isElseUnderWay = !options.externalCalibrationSession && ext.runs.isUnderWay();
      if (isElseUnderWay) throw new InspectionRefusal('device.pv220.task_running_wait');
      const inspect = async () => {
        await runAlone(ext, TAG, (signal) => inspectNozzles(ext, options, signal), { hasNoScans: true });
        if (options.externalCalibrationSession) return;
        await ext.runs.during(WAY_HOME, ({ signal }) => untilHome(ext, signal));
      };
      await inspect().finally(() => void warnOfNextPrint(ext));
      return { success: true };
    } catch (error) {
      return this.describe(error);
    }
  }

  private describe(error: unknown): NozzleInspectionResult {
    const { ext } = this;
    if (isCancellation(error)) {
      // The printer still prints its pattern.
      if (ext.runs.owes(UvDeviceState.CALIBRATION)) failToStop(ext, 'device.pv220.calibration_not_stopped');
      const reason = ext.formatMsg('device.pv220.cancel_success');
      return { success: false, cancelled: true, reason };
    }
    const refusal = error instanceof CalibrationFailure ? dangerRefusal(error.code) : error;
    if (!(refusal instanceof InspectionRefusal)) throw error;
    const { key, details } = refusal;
    const { args, text, blockedBy } = details;
    return {
      success: false,
      reason: text ?? (ext.formatMsg(key, args) || key),
      ...(args && { reasonArgs: args }),
      ...(blockedBy && { blockedBy }),
    };
  }

  async cancel(): Promise<void> {
    const { ext } = this;
    const isRunning = this.isRunning();
    cancelRun(ext, TAG);
    cancelRun(ext, WAY_HOME);
    if (!isRunning) {
      ext.logInfo(`${TAG} cancel called but no inspection in progress`);
      return;
    }
    const { currentDeviceMode = '' } = ext.deviceInfo;
    ext.logInfo(`${TAG} cancel: abort + stop by mode`, currentDeviceMode);
    await stopByMode(ext, TAG);
  }

  /** To be called when the printer has stopped by itself. */
  abortByFirmware(): void {
    const { ext } = this;
    if (cancelRun(ext, TAG, new CancelledByPrinter())) {
      ext.logInfo(`${TAG} abortByFirmware: device already stopped, abort signal only`);
    } else ext.logInfo(`${TAG} abortByFirmware called but no inspection in progress`);
  }
}
