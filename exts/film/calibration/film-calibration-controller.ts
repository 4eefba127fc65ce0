import { uuid } from '@/common/ids';
import { createRestartableTimeout } from '@/common/timing';
import { abortOnDisconnect } from '@/ext-framework/core/base/abort-on-disconnect';
import { ownFolderName } from '../../printer-core/own-folder';
import type { CalibratedPrinter } from './calibrated-printer';
import { calibrationDismiss, calibrationResult, calibrationState } from './calibration-messages';
import { type CalibrationPrint, CalibrationRequests } from './calibration-requests';
import { alignHeads, alignments, correctCamera, detectNozzles } from './calibration-steps';
import {
  CalibAction,
  type CalibErrorCode,
  CalibFailure,
  type CalibOutcome,
  CalibrationType,
  CalibSubStatus,
  type CleanSource,
  STATE_KEYS,
  STORAGE_KEYS,
} from './calibration-terms';
import { keepFailedPictures } from './failed-pictures';
import { checkFirstCalibration } from './first-calibration';
import { finishCompensationPass, printCompensationPass } from './nozzle-compensation';
import { analysePictures, fetchPictures, type PictureAnalysis } from './picture-analysis';

/** The longest order is a cleaning, which takes a few minutes. */
const SILENCE_MS = 600_000;
const BOTH_HEADS = 2;

export type CalibResult = 'success' | 'fail';
export type CalibResultCallback = (step: CalibResult, action: string) => void;
type Step = (calibration: FilmCalibrationController) => Promise<void>;

/**
 * Aligns the two print heads. For each step the printer prints a pattern and photographs it, the phone measures the
 * pictures, and the printer keeps the result. The running step decides what a notice leads to.
 */
export class FilmCalibrationController {
  /** Cleanings of the running step, which gets one at most. */
  calibCleanNum = 0;
  isInCalibFlag = false;
  calibAbortController?: AbortController;
  calibSessionId = '';
  calibResultCallback: CalibResultCallback = () => undefined;
  readonly requests: CalibrationRequests;
  /** When the printer has taken the last order, or its refusal has ended the run. */
  answered: Promise<void> = Promise.resolve();
  /** Whether the printer has confirmed the end of the last run. */
  stopped: Promise<boolean> = Promise.resolve(true);
  /** Of the run whose pictures are being read: a notice that comes twice changes nothing. */
  private reading?: AbortSignal;
  private stopWatching?: () => void;
  private readonly silence = createRestartableTimeout(() => this.fail(CalibFailure.SILENT), SILENCE_MS);

  constructor(readonly ext: CalibratedPrinter) {
    this.requests = new CalibrationRequests(ext, () => `${this.calibCommonPath}/printerCali.json`);
  }

  /** In the app's folder. Two printers may be calibrated at the same time. */
  get calibPath(): string {
    return `temp_project/calib/${ownFolderName(this.ext.deviceInfo)}`;
  }
  get calibCommonPath(): string {
    return `${this.ext.basePath}/${this.calibPath}`;
  }

  /** The running step. */
  get action(): string | undefined {
    return this.ext.reactiveData.calibAction as string | undefined;
  }

  /** No run is under way. */
  get calibrationAbort(): boolean {
    return this.calibAbortController?.signal.aborted ?? true;
  }

  isSkipped(key: keyof typeof STORAGE_KEYS): boolean {
    return Boolean(this.ext.storage.get(STORAGE_KEYS[key], ''));
  }

  // From the start of a run to its end.

  /** Whoever asks while a run is under way hears of its result. */
  async startAutoCalibration(onResult: CalibResultCallback): Promise<void> {
    this.calibResultCallback = onResult;
    if (!this.calibrationAbort) return;
    const isCleaned = this.isSkipped('IGNORE_CAMERA_CLEAN');
    this.calibCleanNum = isCleaned ? 0 : 1;
    const signal = this.begin();
    this.ext.updateReactiveData([
      ['calibAction', CalibAction.CAMERA],
      ['camSubStatus', isCleaned ? CalibSubStatus.CALIBRATING : CalibSubStatus.CLEANING],
      ['nozzSubStatus', CalibSubStatus.NONE],
      ['headSubStatus', CalibSubStatus.NONE],
      ['calibErrorCode', 0],
    ]);
    await this.requests.announce(CalibrationType.AutoCalibration);
    if (signal.aborted) return;
    if (isCleaned) this.order({ calibAction: CalibAction.CAMERA, step: 0 });
    else this.orderCleaning();
  }

  startAutoCalibrationForNative(): Promise<void> {
    this.calibSessionId = uuid();
    return this.startAutoCalibration((step, action) => this.emitCalibrationResult(step, action));
  }

  begin(): AbortSignal {
    this.calibAbortController = new AbortController();
    this.isInCalibFlag = true;
    const { signal, dispose } = abortOnDisconnect(this.ext);
    signal.addEventListener('abort', () => this.fail(CalibFailure.DISCONNECTED));
    this.stopWatching = dispose;
    return this.calibAbortController.signal;
  }

  fail(code?: CalibErrorCode): void {
    if (!this.action) return;
    this.ext.updateReactiveData('calibErrorCode', code);
    this.calibResCard();
  }

  /** Tells the result of the run, once. */
  calibResCard(outcome: CalibOutcome = 'failed', step: CalibResult = 'fail'): void {
    const { action, ext } = this;
    const { calibErrorCode } = ext.reactiveData;
    ext.logInfo('[PV210Calib] calibResCard 出终态卡片', outcome, step, action, calibErrorCode);
    if (!action) return;
    this.calibResultCallback(step, action);
    this.completePrintCalib(outcome);
  }

  completePrintCalib(outcome: CalibOutcome = 'failed'): void {
    const { ext, calibAbortController } = this;
    ext.logInfo('[PV210Calib] completePrintCalib 收尾', outcome);
    this.calibCleanNum = 0;
    this.isInCalibFlag = false;
    calibAbortController?.abort();
    this.silence.stop();
    this.stopWatching?.();
    ext.updateReactiveData([
      ['calibAction', undefined],
      ['isCompensation', false],
    ]);
    this.stopped = this.requests.stop(outcome, () => calibAbortController !== this.calibAbortController);
    const { connectedRoaster, autoKnifeCut } = ext.deviceInfo;
    ext.isCuttingFlag = Boolean(connectedRoaster || autoKnifeCut);
    if (outcome === 'success' && ext.isCuttingFlag) void this.updateCalibFile();
  }

  // Orders, each of which ends with a notice. A refused one ends the run.

  order(print: CalibrationPrint): void {
    this.expectNotice(this.requests.print(print));
  }

  orderCleaning(): void {
    this.expectNotice(this.requests.clean(0, BOTH_HEADS, 'calibration'));
  }

  private expectNotice(order: Promise<void>): void {
    const signal = this.calibAbortController?.signal;
    this.reading = undefined;
    this.silence.start(true);
    this.answered = order.catch((error) => {
      this.ext.logError('[PV210Calib] order refused', error);
      if (!signal?.aborted) this.fail(error?.code || CalibFailure.SILENT);
    });
  }

  async handleCalibrationSocketInfo(type: string, _info?: unknown): Promise<void> {
    if (!this.isInCalibFlag) return;
    const { manualCalibrationModalVisible: isManual, isCompensation } = this.ext.reactiveData;
    switch (type) {
      case 'CALI_CLEAN_HEAD_END':
        return isCompensation ? printCompensationPass(this) : this.printAfterCleaning();
      case 'CALI_CAM_FINISHED':
        return this.finishStep(correctCamera, [CalibAction.CAMERA]);
      case 'CALI_NOZ_FINISHED':
        return this.finishStep(isCompensation ? finishCompensationPass : detectNozzles, [CalibAction.NOZZLE]);
      case 'CALI_STEP_DIR_FINISHED':
      case 'CALI_XDIR_FINISHED':
        if (isManual) return this.ext.updateReactiveData('manualCalibrationPrintStatus', 'success');
        return this.finishStep(alignHeads, Object.keys(alignments));
      case 'CALI_WHITE_YDIR_FINISHED':
      case 'CALI_PHYS_FINISHED':
        return this.finishStep(alignHeads, Object.keys(alignments));
      case 'CALI_STOPPED':
        return this.onStopped();
    }
  }

  private printAfterCleaning(): void {
    const { ext, action } = this;
    const { camSubStatus, nozzSubStatus } = ext.reactiveData;
    if (action === CalibAction.NOZZLE && nozzSubStatus === CalibSubStatus.CLEANING) {
      ext.updateReactiveData('nozzSubStatus', CalibSubStatus.RETRY);
      this.order({ calibAction: action, step: 1, count: 2 });
    } else if (action === CalibAction.CAMERA && camSubStatus === CalibSubStatus.CLEANING) {
      ext.updateReactiveData('camSubStatus', CalibSubStatus.CALIBRATING);
      this.order({ calibAction: action, step: 0, count: 1 });
    }
  }

  private async finishStep(step: Step, actions: readonly string[]): Promise<void> {
    const signal = this.calibAbortController?.signal;
    if (!signal || signal.aborted || this.reading === signal) return;
    if (!this.action || !actions.includes(this.action)) return;
    this.reading = signal;
    this.silence.stop();
    await step(this);
  }

  /** The printer has ended the calibration by itself. */
  private onStopped(): void {
    const { ext } = this;
    ext.updateReactiveData('manualCalibrationModalVisible', false);
    if (this.calibrationAbort) return;
    ext.logInfo('[PV210Calib] 设备主动上报 CALI_STOPPED，收尾并关闭 UI');
    this.completePrintCalib();
    if (ext.reactiveData.calibrationModalVisible) ext.message.error('device.pv210.calibration_failed');
    this.toggleCalibrationModal(false);
    this.emitCalibrationDismiss();
  }

  // Pictures and their results.

  async getCalibResultByPictiue(
    name: string,
    folder = `${this.calibCommonPath}/${name}/`,
  ): Promise<PictureAnalysis> {
    const { ext, action } = this;
    const place = { archive: `${this.calibCommonPath}/${name}.zip`, folder };
    const analysis = (await fetchPictures(ext, place)) ?? (await this.getCalibData(folder, action));
    if (analysis.code !== 0 || analysis.calibResultInfo.includes('failed')) {
      keepFailedPictures(ext, name, `${this.calibPath}/${name}`).catch((error) =>
        ext.logError('zipDir error', error),
      );
    }
    return analysis;
  }

  getCalibData(folder: string, action = this.action ?? ''): Promise<PictureAnalysis> {
    return analysePictures(this.ext, action, folder);
  }

  /** Values that the printer has not kept end the run: it would go on printing with the old ones. */
  async storeValues(action: string, value: object): Promise<boolean> {
    const signal = this.calibAbortController?.signal;
    const isStored = Boolean(await this.requests.store(action, value));
    if (signal?.aborted) return false;
    if (!isStored) this.fail(CalibFailure.NOT_STORED);
    return isStored;
  }

  async updateCalibParams(action: string, value?: object): Promise<unknown> {
    return (await this.requests.store(action, value ?? this.ext.reactiveData.calibValue))?.answer;
  }

  updateCalibFile(): Promise<void> {
    return this.requests.updateFile();
  }

  printCalibImage(print: CalibrationPrint): Promise<void> {
    return this.requests.print(print);
  }

  async cleanPrintHead(value: number, head: number, source: CleanSource = 'manualClean'): Promise<void> {
    const { ext } = this;
    if (source === 'manualClean' && !ext.isDeviceAvailable({ action: 'clean' })) return;
    await this.requests.clean(value, head, source).catch((error) => ext.logError('workHead clean', error));
  }

  resetCalibCleanNum(): void {
    this.calibCleanNum = 0;
  }

  // What the user sees of it.

  checkFirstCalibration(): Promise<boolean> {
    return checkFirstCalibration(this);
  }

  toggleCalibrationModal(isShown: boolean): void {
    const { ext } = this;
    const wasShown = Boolean(ext.reactiveData.calibrationModalVisible);
    ext.updateReactiveData('calibrationModalVisible', isShown);
    if (!isShown || wasShown) return;
    import('./show-calibration-modal')
      .then(({ showCalibrationModal }) => {
        if (ext.reactiveData.calibrationModalVisible) showCalibrationModal({ ext });
      })
      .catch((error) => {
        ext.updateReactiveData('calibrationModalVisible', false);
        ext.logError('showCalibrationModal', error);
      });
  }

  onReactiveDataChanged(keys: readonly string[]): void {
    if (this.isInCalibFlag && keys.some((key) => STATE_KEYS.includes(key))) this.emitCalibrationState();
  }

  emitCalibrationState(): void {
    const { ext, calibSessionId } = this;
    if (ext.isKwsService) ext.emitExtMsg('ext:calibration:state', calibrationState(ext, calibSessionId));
  }

  emitCalibrationResult(step: string, failedAction?: string): void {
    const { ext, calibSessionId } = this;
    ext.emitExtMsg('ext:calibration:result', calibrationResult(ext, calibSessionId, step, failedAction));
  }

  emitCalibrationDismiss(): void {
    this.ext.emitExtMsg('ext:calibration:result', calibrationDismiss(this.ext, this.calibSessionId));
  }
}
