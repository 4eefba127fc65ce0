/*
 * Leads a calibration run from one printer notice to the next and serves the screens that show it.
 * A notice that arrives during a run either orders a print, closes the run or goes through
 * `finishStep`, which lets a step function read the pictures. The step functions call back into
 * the controller to fetch and measure pictures and to store values. The current action, the abort
 * controller and the reading mark are inherited run state, while the reactive data holds the
 * statuses. Code that waits takes the abort signal first and checks it afterwards, so that an
 * ended run changes nothing more.
 */
import { calibrationDismiss, calibrationResult, calibrationState } from './calibration-messages';
import type { CalibrationPrint } from './calibration-requests';
import { CalibrationRun } from './calibration-run';
import { alignHeads, alignments, correctCamera, detectNozzles } from './calibration-steps';
import { CalibAction, CalibFailure, CalibSubStatus, type CleanSource, STATE_KEYS } from './calibration-terms';
import { keepFailedPictures } from './failed-pictures';
import { checkFirstCalibration } from './first-calibration';
import { finishCompensationPass, printCompensationPass } from './nozzle-compensation';
import { analysePictures, fetchPictures, type PictureAnalysis, UNREADABLE } from './picture-analysis';

type Step = (calibration: FilmCalibrationController) => Promise<void>;

/**
 * Aligns the two print heads. For each step the printer prints a pattern and photographs it, the phone measures the
 * pictures, and the printer keeps the result. The running step decides what a notice leads to.
 */
export class FilmCalibrationController extends CalibrationRun {
  async handleCalibrationSocketInfo(type: string, _info?: unknown): Promise<void> {
    if (!this.isInCalibFlag) return;
    const { manualCalibrationModalVisible: isManual, isCompensation } = this.ext.reactiveData;
    switch (type) {
      case 'CALI_CLEAN_HEAD_END':
        return isCompensation ? printCompensationPass(this) : this.printAfterCleaning();
      case 'CALI_CAM_FINISHED':
        return this.finishStep(correctCamera, [CalibAction.CAMERA]);
      case 'CALI_NOZ_FINISHED':
        // The printer sends the same notice for ordinary nozzle detection and for a compensation
        // pass; only the flag tells them apart.
        return this.finishStep(isCompensation ? finishCompensationPass : detectNozzles, [CalibAction.NOZZLE]);
      case 'CALI_STEP_DIR_FINISHED':
      case 'CALI_XDIR_FINISHED':
        // With the manual dialog open, the notice only marks the print as done; no pictures are
        // fetched.
        if (isManual) return this.ext.updateReactiveData('manualCalibrationPrintStatus', 'success');
        return this.finishStep(alignHeads, Object.keys(alignments));
      case 'CALI_WHITE_YDIR_FINISHED':
      case 'CALI_PHYS_FINISHED':
        return this.finishStep(alignHeads, Object.keys(alignments));
      case 'CALI_STOPPED':
        return this.onStopped();
    }
  }

  /**
   * A cleaning leads to a print only if the current step was waiting for it. The status leaves
   * CLEANING before the order goes out, so a repeated notice prints nothing.
   */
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
    // `reading` holds the signal of the run whose pictures are being read. A repeated notice is
    // dropped here, as it would otherwise evaluate the same step twice.
    if (!signal || signal.aborted || this.reading === signal) return;
    // A notice that belongs to another step is ignored, such as a camera notice while the nozzles
    // are being checked.
    if (!this.action || !actions.includes(this.action)) return;
    this.reading = signal;
    this.silence.stop();
    try {
      await step(this);
    } catch (error) {
      // Otherwise the run would never end.
      this.ext.logError('[PV210Calib] the step can not be read', error);
      // An aborted run has already ended, so a late error must not be reported as a new failure.
      if (!signal.aborted) this.fail(UNREADABLE);
    }
  }

  /** The printer has ended the calibration by itself. */
  private onStopped(): void {
    const { ext } = this;
    ext.updateReactiveData('manualCalibrationModalVisible', false);
    // No run is going on any more, so there is nothing to complete and no error to show.
    if (this.calibrationAbort) return;
    ext.logInfo('[PV210Calib] 设备主动上报 CALI_STOPPED，收尾并关闭 UI');
    this.requests.late.noteEnd();
    this.completePrintCalib();
    // Must come before the dialog is hidden, as hiding it clears the flag that is tested here.
    if (ext.reactiveData.calibrationModalVisible) ext.message.error('device.pv210.calibration_failed');
    this.toggleCalibrationModal(false);
    this.emitCalibrationDismiss();
  }

  // Pictures and their results.

  async getCalibResultByPictiue(
    name: string,
    folder = `${this.calibCommonPath}/${name}/`,
  ): Promise<PictureAnalysis> {
    // The action is read before the first wait, so the pictures are measured for the step they
    // belong to even if the run moves on meanwhile.
    const { ext, action } = this;
    const place = { archive: `${this.calibCommonPath}/${name}.zip`, folder };
    // `fetchPictures` answers only when it fails; undefined means that the pictures are unpacked
    // and can be measured.
    const analysis = (await fetchPictures(ext, place)) ?? (await this.getCalibData(folder, action));
    // The kit can answer code 0 and still report a failure in its text, as in
    // `{"result":"failed"}`. Such pictures are kept as well.
    if (analysis.code !== 0 || analysis.calibResultInfo.includes('failed')) {
      // Not awaited: packing the archive must neither delay the result nor turn it into an error.
      keepFailedPictures(ext, name, `${this.calibPath}/${name}`).catch((error) =>
        ext.logError('zipDir error', error),
      );
    }
    return analysis;
  }

  /**
   * Compensation passes its own action, as the running action is then NOZZLE.
   */
  getCalibData(folder: string, action = this.action ?? ''): Promise<PictureAnalysis> {
    return analysePictures(this.ext, action, folder);
  }

  /** Ends the run when the printer has not kept the values, as it would go on printing with the old ones. */
  async storeValues(action: string, value: object): Promise<boolean> {
    // Values that the kit could not measure may also be null.
    if (Object.values(value).some((measured) => measured == null)) {
      this.fail(UNREADABLE);
      return false;
    }
    const signal = this.calibAbortController?.signal;
    const isStored = Boolean(await this.requests.store(action, value));
    // False tells the caller to stop, not that storing failed: here the run was aborted while the
    // printer was answering.
    if (signal?.aborted) return false;
    if (!isStored) this.fail(CalibFailure.NOT_STORED);
    return isStored;
  }

  /**
   * Unlike `storeValues`, this neither checks for missing values nor ends the run. Without a value
   * it sends `calibValue` from the reactive data.
   */
  async updateCalibParams(action: string, value?: object): Promise<unknown> {
    return (await this.requests.store(action, value ?? this.ext.reactiveData.calibValue))?.answer;
  }

  updateCalibFile(): Promise<void> {
    return this.requests.updateFile();
  }

  printCalibImage(print: CalibrationPrint): Promise<void> {
    return this.requests.print(print);
  }

  /**
   * Only a manual cleaning asks whether the device is available. Errors are logged and not passed
   * on, so a resolved promise doesn't prove that the head was cleaned.
   */
  async cleanPrintHead(value: number, head: number, source: CleanSource = 'manualClean'): Promise<void> {
    const { ext } = this;
    if (source === 'manualClean' && !ext.isDeviceAvailable({ action: 'clean' })) return;
    await this.requests.clean(value, head, source).catch((error) => ext.logError('workHead clean', error));
  }

  /**
   * The count also tells the compensation passes apart: 0 is the first, 1 the second.
   */
  resetCalibCleanNum(): void {
    this.calibCleanNum = 0;
  }

  // What the user sees of it.

  checkFirstCalibration(): Promise<boolean> {
    return checkFirstCalibration(this);
  }

  /**
   * Only the change from hidden to shown mounts a dialog, so repeated calls don't stack several.
   * Hiding just clears the flag, which the open dialog watches.
   */
  toggleCalibrationModal(isShown: boolean): void {
    const { ext } = this;
    const wasShown = Boolean(ext.reactiveData.calibrationModalVisible);
    ext.updateReactiveData('calibrationModalVisible', isShown);
    if (!isShown || wasShown) return;
    import('./show-calibration-modal')
      .then(({ showCalibrationModal }) => {
        // The dialog may have been hidden again while its code was loading.
        if (ext.reactiveData.calibrationModalVisible) showCalibrationModal({ ext });
      })
      .catch((error) => {
        // If the flag stayed set, later calls would take the dialog for open and never show it.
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

  /**
   * Goes out under the same message type as a result; only the payload differs.
   */
  emitCalibrationDismiss(): void {
    this.ext.emitExtMsg('ext:calibration:result', calibrationDismiss(this.ext, this.calibSessionId));
  }
}
