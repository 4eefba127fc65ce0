import { watchForSleep } from '@/common/sleep-watch';
import { ORDER_LAPSED } from '@/ext-framework/contract/orders';
import { removeOldFiles } from '@/ext-framework/processing/job/task-files';
import { filesOf, type PrinterFiles } from '../../printer-core/phone';
import { CalibrationFailure, LID_KEY, LINK_LOST_KEY } from '../calibration/failures';
import { withMeasureMode } from '../calibration/measure-mode';
import { cancelRun, runAlone } from '../calibration/run-alone';
import { isAtPrint } from '../checks/busy';
import { watchDoors, watchDoorsOfCapture } from '../checks/height-rules';
import { UvDeviceState } from '../model/device-states';
import { motionSpeedLimits, Z_ZERO } from '../model/limits';
import { absoluteMoveAndWait } from '../motion/absolute-move';
import { isCancellation } from '../motion/cancellation';
import type { DeviceControl } from '../motion/device-control';
import { type Halt, leavesOff } from '../motion/halt-head';
import { failToStop, isHeadAtWork, stopByMode } from '../motion/stop-by-mode';
import type { CancellableTask } from '../scan/cancellable-task';
import type { CisScanManager } from '../scan/cis-scan-manager';
import { MessageKeyError } from '../scan/message-key-error';
import { CisScanMode, CisScanStep } from '../scan/scan-modes';
import { clearRangingScan } from '../state/device-state';
import type { UvPrinter } from '../uv-printer';
import {
  assertBoard,
  assertFree,
  assertReady,
  assertSafeToScan,
  assertStillFree,
  type BoardScanMode,
  type CaptureOptions,
  resolvePlateAndScanMode,
} from './capture-checks';
import { CAPTURE_BACKGROUND_CODE, type CaptureCode, CaptureFailure } from './capture-codes';
import { rotateForDtg, showBehindDesign } from './plate-picture';

export type CapturingPrinter = UvPrinter & {
  readonly deviceControl: DeviceControl;
  readonly cisScanManager: CisScanManager;
};

export interface CaptureReply {
  success: boolean;
  code: CaptureCode;
  /** For the native screens. */
  localFilePath?: string;
  /** For the page. Also shows what lies around the plate. */
  blob?: Blob;
  i18nKey?: string;
  i18nArgs?: Record<string, unknown>;
  reason?: string;
}

const code = CAPTURE_BACKGROUND_CODE;
const TAG = '[pv220][capture]';
/** For this long, a screen may still show an older picture. */
const KEPT_MS = 86_400_000;
const takenAt = (name: string) => Number(/^cis_board_bg_(\d+)\.jpg$/.exec(name)?.[1] ?? Number.NaN);
/** In the order in which the printer leaves these modes. */
const scanning = [UvDeviceState.SCAN, UvDeviceState.MEASURE];
/** The stops for a printer that seems to be at rest: a scan may have been ordered a moment ago. */
const atRest: readonly Halt[] = ['stopScan', 'stopMotion', 'cancelMeasure'];
/** Where the plate can be reached, in mm. */
const PARKED_Y = -100;

/** Takes the picture of the plate that is shown behind the design. */
export class CaptureService {
  /** The address of the picture that is shown behind the design. */
  private shownPicture = '';
  /** Lasts until the printer has come to rest. */
  private session?: Promise<unknown>;

  constructor(private readonly ext: CapturingPrinter) {}

  /** Answers how the capture has ended. Unexpected errors count as failures. */
  async captureBackground(options: CaptureOptions = {}): Promise<CaptureReply> {
    const { ext } = this;
    const start = Date.now();
    const reply = await this.capture(options).catch((error) => this.describe(error));
    const { success, localFilePath } = reply;
    const text = `captureBackground end success=${success} code=${reply.code} costMs=${Date.now() - start}`;
    ext.logInfo(`${TAG} ${text}`, { hasLocalFilePath: Boolean(localFilePath) });
    return reply;
  }

  private async capture(options: CaptureOptions): Promise<CaptureReply> {
    const { ext } = this;
    if (ext.runs.isUnderWay(TAG)) throw new CaptureFailure(code.userCancelled);
    const isCancelled = ext.runs.watchCancel(TAG);
    const watch = watchForSleep();
    const scanMode = await this.checkPlate(options, isCancelled).finally(watch.end);
    if (isCancelled()) throw new CaptureFailure(code.userCancelled);
    // When the phone wakes, somebody may have a hand in the printer.
    if (watch.hasSlept) throw new CaptureFailure(code.deviceUnavailable, { i18nKey: ORDER_LAPSED });
    assertFree(ext);
    const session = runAlone(ext, TAG, (signal) => this.takePicture(scanMode, options, signal));
    this.session = session;
    const picture = await session;
    void watchDoors(ext);
    if (ext.isKwsService)
      return { success: true, code: code.success, localFilePath: await this.save(picture) };
    const former = this.shownPicture;
    this.shownPicture = await showBehindDesign(ext, picture, scanMode);
    URL.revokeObjectURL(former);
    return { success: true, code: code.success, blob: picture };
  }

  /** Answers the mode in which the plate is scanned. */
  private async checkPlate(options: CaptureOptions, isCancelled: () => boolean): Promise<BoardScanMode> {
    const { ext } = this;
    await assertReady(ext, isCancelled);
    const wantedMode = await resolvePlateAndScanMode(ext, options);
    await assertSafeToScan(ext, options);
    return assertBoard(wantedMode);
  }

  private async takePicture(
    scanMode: BoardScanMode,
    { processingMode = 'UV_PRINT' }: CaptureOptions,
    signal: AbortSignal,
  ): Promise<Blob> {
    const { ext } = this;
    const session = new AbortController();
    // A scan also ends when the user turns to another printer.
    session.signal.addEventListener('abort', () => cancelRun(ext, TAG));
    ext.cisSessionAbort = session;
    ext.updateReactiveData('cameraLoading', true);
    const isDtg = processingMode === 'DTG_PRINT';
    try {
      await assertStillFree(ext, signal);
      await this.home(signal);
      await assertStillFree(ext, signal);
      ext.inMeasureSession = true;
      const wasDoorOpen = watchDoorsOfCapture(ext);
      const scan = () => this.scan(scanMode, !isDtg, signal);
      const picture = await withMeasureMode(ext, signal, scan, () => this.park(signal));
      const shown = isDtg ? await rotateForDtg(ext, picture) : picture;
      // The capture may have been cancelled while the plate was still moving out.
      signal.throwIfAborted();
      // The project may have got another mode, such as a print on a bottle, for which this height must not count.
      const isOtherMode = (ext.currentModeData.mode || 'UV_PRINT') !== processingMode;
      if (isOtherMode || wasDoorOpen()) ext.deviceControl.clearLiftHeightData();
      return shown;
    } catch (error) {
      // Somebody may have reached into the printer since, so the height no longer counts.
      ext.deviceControl.clearLiftHeightData();
      throw error;
    } finally {
      ext.inMeasureSession = false;
      clearRangingScan(ext);
      ext.cisSessionAbort = null;
      ext.updateReactiveData('cameraLoading', false);
    }
  }

  private emitCisStep(step: CisScanStep): void {
    this.ext.emitExtMsg('ext:cisScan:step', { step });
  }

  /** A head that hasn't found its home must not be moved anywhere else. */
  private async home(signal: AbortSignal): Promise<void> {
    const { deviceControl } = this.ext;
    this.emitCisStep(CisScanStep.HOMING);
    const { success } = await deviceControl.homeAllAxes(signal);
    signal.throwIfAborted();
    if (success) return;
    throw new CaptureFailure(code.cisScanFailed, { i18nKey: 'device.pv220.all_axis_reset_failed' });
  }

  private async park(signal: AbortSignal): Promise<void> {
    const { ext } = this;
    try {
      // A raised plate would drag what lies on it along under the head.
      await absoluteMoveAndWait(ext, { z: Z_ZERO }, signal);
      await absoluteMoveAndWait(ext, { y: PARKED_Y, f: motionSpeedLimits.LIMIT_SPEED_2400 }, signal);
    } catch (error) {
      ext.logWarn(`${TAG} the plate stays where it is`, error);
    }
  }

  private async scan(scanMode: BoardScanMode, isMarginSeen: boolean, signal: AbortSignal): Promise<Blob> {
    const { cisScanManager } = this.ext;
    const options = { expandForObservation: isMarginSeen, signal };
    const picture =
      scanMode === CisScanMode.LARGE_BOARD
        ? await cisScanManager.getBigBoardBgImg(options)
        : await cisScanManager.getSmallBoardBgImg(options);
    signal.throwIfAborted();
    const { key: i18nKey, args: i18nArgs } = cisScanManager.consumeLastScanFailureI18n() ?? {};
    if (!picture) throw new CaptureFailure(code.cisScanFailed, { i18nKey, i18nArgs });
    this.emitCisStep(CisScanStep.RESETTING);
    return picture;
  }

  /** Each picture gets a file of its own, as the native screens keep the last one open. */
  private async save(picture: Blob): Promise<string> {
    const { ext } = this;
    const folder = ext.previewPath.replace(/\/+$/, '');
    const now = Date.now();
    await removeOldFiles(ext.fileHelper, folder, (name) => now - takenAt(name) > KEPT_MS);
    const path = `${folder}/cis_board_bg_${now}.jpg`;
    try {
      const files: Partial<PrinterFiles> = filesOf(ext);
      if (files.writeData) await files.writeData(path, new Uint8Array(await picture.arrayBuffer()));
      else await files.write!(path, picture);
      return path;
    } catch (error) {
      ext.logError(`${TAG} 写背景文件失败`, error);
      throw new CaptureFailure(code.kwsBackgroundFileWriteFailed);
    }
  }

  private describe(error: unknown): CaptureReply {
    const { ext } = this;
    const failure = asCaptureFailure(error);
    if (!failure) throw error;
    ext.logWarn(`${TAG} no picture`, failure.message);
    const { i18nKey = failure.code, i18nArgs } = failure.text;
    return {
      ...{ success: false, code: failure.code, i18nKey },
      ...(i18nArgs && { i18nArgs }),
      reason: ext.formatMsg(i18nKey, i18nArgs) || i18nKey,
    };
  }

  /**
   * Cancels everything that would still move the head, or only the runs of one kind. Answers whether a run was under way.
   */
  withdraw(kind?: string): boolean {
    const { ext } = this;
    const wasRunning = cancelRun(ext, kind);
    ext.cisCancelSeq++;
    (ext.activeCancellationTask as CancellableTask | null)?.cancel();
    return wasRunning;
  }

  /**
   * Ends every scan, also the measurement before a print. Waits until the printer has come to rest, and answers whether a
   * capture was running. Fails when the printer has not confirmed the stop.
   */
  async cancelScan(): Promise<boolean> {
    const { ext, session } = this;
    const { currentDeviceMode = '' } = ext.deviceInfo;
    const isAtWork = isHeadAtWork(ext) || ext.runs.isUnderWay();
    const wasRunning = this.withdraw(TAG);
    ext.logInfo(`${TAG} cancelScan mode=${currentDeviceMode} wasRunning=${wasRunning}`);
    // A screen whose scan was refused because of a print also calls this when it is closed. That must not stop the print
    // while it rests.
    const isPrintAtRest = !isAtWork && isAtPrint(ext);
    // The stop fails sooner than the session, which takes several times as long when the printer is silent.
    const road = await stopByMode(ext, TAG, isPrintAtRest ? [] : atRest).catch(() =>
      isAtWork ? failToStop(ext) : undefined,
    );
    if (wasRunning) await session?.catch(() => undefined);
    // The printer may have answered and go on all the same. After an answer through the cloud, the LAN is silent and can't
    // report that.
    for (const mode of scanning) {
      if (road !== 'cloud' && !(await leavesOff(ext, (current) => current !== mode))) failToStop(ext);
    }
    return wasRunning;
  }
}

function asCaptureFailure(error: unknown): CaptureFailure | undefined {
  if (error instanceof CaptureFailure) return error;
  if (isCancellation(error)) return new CaptureFailure(code.userCancelled);
  if (error instanceof CalibrationFailure) {
    if (error.code === LID_KEY) return new CaptureFailure(code.lidOpen);
    if (error.code === LINK_LOST_KEY) return new CaptureFailure(code.lanDisconnected);
    return new CaptureFailure(code.deviceUnavailable, { i18nKey: error.code });
  }
  if (!(error instanceof MessageKeyError)) return undefined;
  const { key: i18nKey, args: i18nArgs } = error.i18n;
  return new CaptureFailure(code.cisScanFailed, { i18nKey, i18nArgs });
}
