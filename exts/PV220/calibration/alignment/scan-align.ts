import { UvDeviceState } from '../../model/device-states';
import { HeadSelector, PalletKind } from '../../model/hardware';
import { CancelledByPrinter, cancelCalibrationMode } from '../calibration-mode';
import {
  type Check,
  DEVICE_BUSY,
  firstRefusal,
  hasAlgorithm,
  hasOpenDoors,
  hasPlate,
  isConnected,
  isHeadAwake,
  isInLan,
  isLidClosed,
  NO_LAN_KEY,
  whileFree,
} from '../checks';
import { BUSY_KEY, CANCELLED, LID_KEY } from '../failures';
import { type CalibrationEnd, ResumableCalibration, type StartAck } from '../resumable-calibration';
import { mapUnknownError, ScanAlignErrorCode } from './align-errors';
import { ALIGN_TAG, type AlignPrinter, type AlignStep, type AlignValues, alignSteps } from './align-steps';

const needs: readonly Check[] = [
  isHeadAwake(HeadSelector.HEAD1),
  whileFree(hasOpenDoors),
  whileFree(hasPlate(ScanAlignErrorCode.CIS_BOARD_NOT_DETECTED, PalletKind.BIG)),
  isLidClosed,
];
const checks: readonly Check[] = [isConnected, isInLan, hasAlgorithm, ...needs];

/** Codes by the key of the text that tells the user what to do. */
const refusalCodes: Readonly<Partial<Record<string, string>>> = {
  [NO_LAN_KEY]: 'LOCAL_CONNECTION_REQUIRED',
  'device.pv220.printhead_1_sleeping_wake': 'HEAD_SLEEPING',
  'device.pv220.device_peripheral_error': 'PERIPHERAL_ERROR',
  'device.pv220.please_open_doors_before_calibration': 'DOORS_NOT_OPEN',
  [BUSY_KEY]: DEVICE_BUSY,
  [LID_KEY]: 'LID_OPEN',
};

const noValues = (): AlignValues => ({ smallBoard: [], largeBoard: [], publicPerspectiveMatrix: [] });

/**
 * Finds out how the sensor's pictures relate to the places where the heads print: the sensor scans charts that the heads
 * have printed.
 */
export class ScanAlignService {
  lastErrorCode: string | null = null;
  private calibValue = noValues();
  /** The step with which a retry begins. */
  private failedStep: AlignStep | null = null;
  private readonly calibration: ResumableCalibration<AlignStep>;

  constructor(private readonly ext: AlignPrinter) {
    this.calibration = new ResumableCalibration<AlignStep>(ext, {
      tag: ALIGN_TAG,
      steps: Object.keys(alignSteps) as AlignStep[],
      run: (step, signal) => alignSteps[step](ext, signal, this.calibValue),
      needs,
      homingCode: ScanAlignErrorCode.CIS_DEVICE_RESET_FAILED,
      codeOf: mapUnknownError,
      onStep: (step) => ext.emitExtMsg('ext:scanAlign:state', { step }),
      onEnd: (end) => this.onEnd(end),
    });
  }

  get running(): boolean {
    return this.calibration.isRunning;
  }
  isRunning(): boolean {
    return this.running;
  }
  getFailedStep(): AlignStep | null {
    return this.failedStep;
  }
  getCalibValue(): AlignValues {
    return structuredClone(this.calibValue);
  }

  /** Answers whether the user has to do something first. */
  async prepare(): Promise<{ ok: boolean; code?: string; i18nKey?: string }> {
    const refusal = await firstRefusal(this.ext, checks);
    if (!refusal) return { ok: true };
    const isText = refusal.includes('.');
    return { ok: false, code: refusalCodes[refusal] ?? refusal, ...(isText && { i18nKey: refusal }) };
  }

  async startCalibration(): Promise<StartAck> {
    const ack = await this.calibration.launch();
    if (ack.accepted) {
      this.calibValue = noValues();
      this.forgetFailure();
    }
    return ack;
  }

  /** Begins with the step that has failed, and uses the results of the steps before it. */
  async retryCalibration(): Promise<StartAck> {
    const { failedStep } = this;
    if (!failedStep) return this.startCalibration();
    const ack = await this.calibration.launch(failedStep);
    if (ack.accepted) this.lastErrorCode = null;
    return ack;
  }

  private forgetFailure(): void {
    this.failedStep = null;
    this.lastErrorCode = null;
  }

  /** For developers: one step alone. */
  async runSingleStep(step: AlignStep) {
    const end = await this.calibration.run({ from: step, until: step });
    if (end.success) return end;
    const { code: errorCode, failedStep } = end;
    if (errorCode === CANCELLED) return { success: false, cancelled: true };
    return { success: false, errorCode, failedStep };
  }

  /**
   * Also ends a calibration mode in which this phone has left the printer. In all other cases nothing is sent, as that would
   * end what another phone has the printer do.
   */
  async cancel(): Promise<void> {
    const { ext, calibration } = this;
    if (calibration.cancel() || ext.runs.isUnderWay() || !ext.runs.owes('Calibration')) return;
    try {
      await cancelCalibrationMode(ext);
    } catch (error) {
      ext.logError(ALIGN_TAG, 'cancel failed', error);
      if (ext.deviceInfo.currentDeviceMode === UvDeviceState.CALIBRATION) throw error;
    }
  }

  /** To be called when the printer has stopped by itself. */
  abortByFirmware(): void {
    if (!this.calibration.cancel(new CancelledByPrinter())) return;
    this.ext.logInfo(ALIGN_TAG, 'firmware-initiated cancel, aborting session');
  }

  private onEnd(end: CalibrationEnd<AlignStep>): void {
    if (end.success) {
      this.forgetFailure();
      this.emitResult({ success: true });
      return;
    }
    const { code: errorCode, failedStep } = end;
    this.failedStep = this.stepToResume(failedStep);
    if (errorCode === CANCELLED) {
      this.emitResult({ success: false, errorCode });
      return;
    }
    this.lastErrorCode = errorCode;
    this.emitResult({ success: false, failedStep, errorCode });
  }

  /** The last step needs the results of those before it, so a retry may have to begin earlier. */
  private stepToResume(failedStep: AlignStep): AlignStep {
    if (failedStep !== 'finalize') return failedStep;
    return this.calibValue.smallBoard.length ? 'largeBoard' : 'smallBoard';
  }

  private emitResult(payload: object): void {
    this.ext.emitExtMsg('ext:scanAlign:result', payload);
  }
}
