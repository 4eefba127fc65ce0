/*
 * Moves the print head into place, measures the height of what lies there, scans, and fetches the
 * picture and the sensor's calibration. A scan order goes out through `untilReported`, which waits
 * for the SCAN_RESULT report, and its `sta` becomes the outcome. Picture scans answer ordinary
 * errors with a failed outcome, but pass a cancellation on as an error. A cancel can come by the
 * abort signal, which ends a wait at once, or by the flag of the running task, which is looked at
 * only between steps. `scanXPlane` needs a known lift height first, unless told to skip that
 * check.
 */
import { askAgainIfEmpty, askUntilTold } from '@/common/timing';
import { isRefusal } from '@/ext-framework/core/errors/order-failures';
import { isCutShort } from '@/ext-framework/core/files/machine-document';
import { DeviceResultCode } from '../model/hardware';
import { motionSpeedLimits, motionWaits, Z_ZERO } from '../model/limits';
import { DEFAULT_SCAN_DPI, SCAN_RESULT_TIMEOUT } from '../model/open-constants';
import { absoluteMoveAndWait, type MoveTarget, moveToMeasureXPos, settle } from './absolute-move';
import { DeviceOperationCancelledError, isCancellation } from './cancellation';
import {
  clearLiftHeightData,
  getLiftHeightData,
  printZAxisLiftHeight,
  scanZAxisLiftHeight,
} from './lift-height';
import type { LiftHeightData } from './measured-height';
import type { ScanError } from './motion-error';
import type { MotionPrinter, RunningTask } from './motion-printer';
import { untilReported } from './reported';

export interface ScanOutcome {
  sta: DeviceResultCode;
}

export interface PlaneScan {
  dpi?: number;
  speed?: number;
  /** How far along the axis, in mm. */
  x?: number;
  z?: number;
}

/**
 * Each skip flag leaves out one step that `scanXPlane` takes before its scan. Without the x reset,
 * the scan begins wherever the head stands.
 */
export interface PlaneScanOptions {
  skipAvailabilityCheck?: boolean;
  skipLiftHeightCheck?: boolean;
  skipXAxisReset?: boolean;
  signal?: AbortSignal;
}

export interface HeightScanOptions {
  ignoreZreset?: boolean;
  suppressToast?: boolean;
  signal?: AbortSignal;
}

export interface DeviceControlOptions {
  autoResetYAxisOnZeroDetection?: boolean;
}

/**
 * The same object is handed out for each failure, so callers must not change it.
 */
const FAILED: ScanOutcome = { sta: DeviceResultCode.FAILED };
const PLANE_LENGTH = 500;
const BESIDE_PLATE_X = 15;
const STATIC_IMAGES = 50;

/** Scans with the sensor beside the print head. */
export class ScanControl {
  protected readonly log;

  constructor(
    protected readonly ext: MotionPrinter,
    private readonly options: DeviceControlOptions = {},
  ) {
    this.log = ext.createLogger('[pv220][control]');
  }

  // The running task, such as a calibration or a scan, which can also be cancelled between its steps.

  private get activeTask(): RunningTask | undefined {
    return (this.ext.activeCancellationTask as RunningTask | null) ?? undefined;
  }

  async wrapMotionOperation<T>(name: string, operation: () => Promise<T>): Promise<T> {
    // Reads the running task anew in each phase, so a task that began or ended meanwhile is judged
    // by its present state. A disposed task no longer cancels anything.
    const check = (phase: string) => {
      const task = this.activeTask;
      if (!task?.isCancelled || task.isDisposed) return;
      throw new DeviceOperationCancelledError('motion', `motion ${name} cancelled by user (${phase})`);
    };
    check('before execution');
    try {
      const result = await operation();
      // A move that reached its end still counts as cancelled if the task was cancelled meanwhile,
      // so the caller doesn't go on to its next step.
      check('after execution');
      return result;
    } catch (error) {
      // When a cancelled task makes the move fail with some other error, the cancellation replaces
      // that error. One that is already a cancellation keeps its own message.
      if (!isCancellation(error)) check('during execution');
      throw error;
    }
  }

  /**
   * Takes the task as it was when the scan began, since the printer may have another one, or none,
   * by the time the scan ends. Unlike the check around moves, this also throws for a task that has
   * been disposed.
   */
  throwIfScanCancelled(task: RunningTask | undefined, step: string): void {
    if (!task?.isCancelled) return;
    throw new DeviceOperationCancelledError('scan', `scan cancelled by user during ${step}`);
  }

  // Moves to the place of a scan.

  printHeadAbsolutePositionCtrl(
    { waitTime, ...target }: MoveTarget & { waitTime?: number },
    signal?: AbortSignal,
  ): Promise<void> {
    // `waitTime` is split off from the target, so it limits the wait and isn't passed on as part
    // of the move.
    const ms = waitTime ?? motionWaits.DEFAULT_WAIT_TIMEOUT;
    return this.wrapMotionOperation('printHeadAbsolutePositionCtrl', () =>
      absoluteMoveAndWait(this.ext, target, signal, ms),
    );
  }

  moveToMeasureXPos(speed: number, signal?: AbortSignal): Promise<void> {
    return this.wrapMotionOperation('moveToMeasureXPos', () => moveToMeasureXPos(this.ext, speed, signal));
  }

  /** Some firmware loses the place of its plate carriage. */
  async checkBoardZeroDetection(): Promise<void> {
    const { ext, log } = this;
    try {
      const answer = await ext.apis?.checkBoardZeroDetection?.<{
        need_reset?: boolean;
        info?: { need_reset?: boolean };
      }>();
      // The flag may stand at the top of the answer or within `info`, and the top one wins even
      // when false: `{ need_reset: false, info: { need_reset: true } }` gives false. No answer, or
      // a printer interface without this question, also means that no reset is needed.
      const isNeeded = answer?.need_reset ?? answer?.info?.need_reset ?? false;
      if (!isNeeded || !this.options.autoResetYAxisOnZeroDetection) return;
      // This move takes no signal and doesn't look at the running task. If it fails, the error is
      // only logged and the caller goes on.
      await absoluteMoveAndWait(ext, { y: 0 });
      await settle();
    } catch (error) {
      log.error('checkBoardZeroDetection ignored', error);
    }
  }

  // The height of what lies there.

  getLiftHeightData(): LiftHeightData | undefined {
    return getLiftHeightData(this.ext);
  }
  clearLiftHeightData(): void {
    clearLiftHeightData(this.ext);
  }

  /** With `keepsKnown` the known height stays valid when there is nothing to be found. */
  async scanZAxisLiftHeight(
    customZmax?: number,
    keepsKnown = false,
    speed?: number,
    { ignoreZreset, signal }: HeightScanOptions = {},
  ): Promise<LiftHeightData | undefined> {
    const task = this.activeTask;
    try {
      const found = await scanZAxisLiftHeight(this.ext, { customZmax, speed, ignoreZreset, signal });
      this.throwIfScanCancelled(task, 'scanZAxisLiftHeight');
      return found;
    } catch (error) {
      if (isCancellation(error)) throw error;
      // The order matters. A failure during a cancelled task must surface as a cancellation before
      // the next line can turn "nothing found" into the known height. That height may itself be
      // undefined if none was measured.
      this.throwIfScanCancelled(task, 'scanZAxisLiftHeight');
      if (keepsKnown && (error as ScanError).code === 'SCAN_NO_DETECT') return this.getLiftHeightData();
      throw error;
    }
  }

  printZAxisLiftHeight(speed?: number, isPrint = true, signal?: AbortSignal): Promise<void> {
    return printZAxisLiftHeight(this.ext, { speed, isPrint, signal });
  }

  // Pictures.

  async scanXPlane(
    { dpi = DEFAULT_SCAN_DPI, speed, x = PLANE_LENGTH }: PlaneScan = {},
    options: PlaneScanOptions = {},
  ): Promise<ScanOutcome> {
    const task = this.activeTask;
    const { signal } = options;
    // The checks that move nothing come first, so the head is sent back only when the scan may
    // really follow.
    if (!options.skipAvailabilityCheck && !this.isDeviceAvailable()) return FAILED;
    if (!options.skipLiftHeightCheck && !this.getLiftHeightData()) {
      this.log.error('scanXPlane: liftHeight missing, run measure first');
      return FAILED;
    }
    // Stands outside the `try`, as `returnX` already answers false for ordinary errors and throws
    // only for a cancellation.
    if (!options.skipXAxisReset && !(await this.returnX(signal))) return FAILED;
    try {
      const outcome = await this.scan({ mode: 'x-imaging', x, speed, dpi }, signal);
      this.throwIfScanCancelled(task, 'scanXPlane');
      await settle();
      return outcome;
    } catch (error) {
      if (isCancellation(error)) throw error;
      this.throwIfScanCancelled(task, 'scanXPlane');
      this.log.error('scanXPlane failed', error);
      return FAILED;
    }
  }

  private async returnX(signal?: AbortSignal): Promise<boolean> {
    await settle();
    try {
      const f = motionSpeedLimits.LIMIT_SPEED_2400;
      await this.printHeadAbsolutePositionCtrl({ x: Z_ZERO, f }, signal);
      return true;
    } catch (error) {
      if (isCancellation(error)) throw error;
      this.log.error('scanXPlane: x reset failed', error);
      return false;
    }
  }

  private async scan(data: object, signal?: AbortSignal): Promise<ScanOutcome> {
    // SCAN_RESULT is among the moves that `untilReported` knows, so aborting the signal also asks
    // for a stop of the head. Without a signal, the wait can't be cancelled from here.
    const wait = { topic: 'SCAN_RESULT', ms: SCAN_RESULT_TIMEOUT, signal } as const;
    const { info } = await untilReported(this.ext, wait, () => this.ext.apis!.scanStart({ data }));
    // A report without `info` or `sta` counts as failed, never as a success. `untilReported` gives
    // `{}` for an empty report, which ends here as FAILED too.
    return { sta: (info?.sta as DeviceResultCode | undefined) ?? DeviceResultCode.FAILED };
  }

  /**
   * Looks only at the signal, not at the running task. A scan that the printer itself reports as
   * failed isn't an error here: its `sta` is returned after the pause, like a good one.
   */
  async startScanAndAwaitResult(name: string, data: object, signal?: AbortSignal): Promise<ScanOutcome> {
    try {
      const outcome = await this.scan(data, signal);
      this.log.info(`${name} result`, outcome);
      await settle();
      return outcome;
    } catch (error) {
      if (isCancellation(error)) throw error;
      this.log.error(`${name} failed`, error);
      return FAILED;
    }
  }

  async scanParallelLightX({
    x = BESIDE_PLATE_X,
    speed = motionSpeedLimits.LIMIT_SPEED_2400,
    dpi = DEFAULT_SCAN_DPI,
    signal,
  }: {
    x?: number;
    speed?: number;
    dpi?: number;
    signal?: AbortSignal;
  } = {}): Promise<ScanOutcome> {
    // Needs no lift height and doesn't send the head back first, unlike `scanXPlane`.
    if (!this.isDeviceAvailable()) return FAILED;
    const order = { mode: 'x-imaging-ext', x, speed, dpi };
    return this.startScanAndAwaitResult('scanParallelLightX', order, signal);
  }

  scanStaticImage({
    dpi = DEFAULT_SCAN_DPI,
    isLinearOn = true,
    times = STATIC_IMAGES,
    signal,
  }: {
    dpi?: number;
    isLinearOn?: boolean;
    times?: number;
    signal?: AbortSignal;
  } = {}): Promise<ScanOutcome> {
    // Carries neither `x` nor `speed`. Availability isn't checked here, so that is left to the
    // caller.
    const order = { mode: 'static-image', dpi, isLinearOn, times };
    return this.startScanAndAwaitResult('scanStaticImage', order, signal);
  }

  async getScanImage(): Promise<Blob | null> {
    try {
      // After a single lost answer, the whole scan would have to be repeated.
      return await askUntilTold(() => this.ext.apis!.getScanImage<Blob | undefined>());
    } catch (error) {
      this.log.error('getScanImage failed', error);
      return null;
    }
  }

  isDeviceAvailable(action: 'scan' = 'scan'): boolean {
    return this.ext.isDeviceAvailable({ action });
  }

  /** Answers whether the phone has a calibration of the sensor, be it an older one or the default. */
  async fetchCisCalibFile(): Promise<boolean> {
    const { ext, log } = this;
    const { calibDataManager } = ext;
    if (!calibDataManager) return false;
    try {
      // Asks again if there is none: with the default, a picture of the plate would lie beside its place.
      const ask = async () => {
        const file = await ext.apis?.getCISCaliFile?.<Blob | undefined>();
        // A file that was cut short counts as none, so it is asked for again instead of being
        // loaded.
        return file && !(await isCutShort(file)) ? file : undefined;
      };
      const blob = await askAgainIfEmpty(ask);
      if (blob) {
        await calibDataManager.loadFromBlob(blob);
        return true;
      }
      // From here on, an empty download is treated like a refusal: both go on to the default
      // below.
      log.warn('fetchCisCalibFile: nothing downloaded');
    } catch (error) {
      log.error('fetchCisCalibFile failed', error);
      // A printer without a calibration refuses. If this one only doesn't answer, the default would be wrong for it.
      if (!isRefusal(error)) return calibDataManager.exists();
    }
    try {
      // A calibration already on the phone is kept; the default is made only when there is none.
      if (!(await calibDataManager.exists())) await calibDataManager.generateDefault();
      return true;
    } catch (error) {
      log.error('fetchCisCalibFile: default failed', error);
      return false;
    }
  }
}
