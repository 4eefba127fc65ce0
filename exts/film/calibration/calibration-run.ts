import { watch } from 'vue';
import { uuid } from '@/common/ids';
import { createRestartableTimeout } from '@/common/timing';
import { abortOnDisconnect } from '@/ext-framework/core/base/abort-on-disconnect';
import type { Borrowed } from '@/ext-framework/core/runs/borrowed';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { ownFolderName } from '../../printer-core/own-folder';
import { FilmDeviceStatus } from '../tables/device-status';
import type { CalibratedPrinter } from './calibrated-printer';
import { calibrationMode } from './calibration-mode';
import { type CalibrationPrint, CalibrationRequests } from './calibration-requests';
import {
  CalibAction,
  type CalibErrorCode,
  CalibFailure,
  type CalibOutcome,
  CalibrationType,
  CalibSubStatus,
  STORAGE_KEYS,
} from './calibration-terms';

/** The longest order is a cleaning, which takes a few minutes. */
const SILENCE_MS = 600_000;
const BOTH_HEADS = 2;

type CalibResult = 'success' | 'fail';
export type CalibResultCallback = (step: CalibResult, action: string) => void;

/** A calibration from its start to its end, and what the printer is told in it. */
export abstract class CalibrationRun {
  /** How many cleanings the running step has had. It gets one at most. */
  calibCleanNum = 0;
  isInCalibFlag = false;
  calibAbortController?: AbortController;
  calibSessionId = '';
  calibResultCallback: CalibResultCallback = () => undefined;
  readonly requests: CalibrationRequests;
  /** Settled when the printer has taken the last order, or when its refusal has ended the run. */
  answered: Promise<void> = Promise.resolve();
  /** Whether the printer has confirmed the end of the last run. */
  stopped: Promise<boolean> = Promise.resolve(true);
  /** The signal of the run whose pictures are being read. With it a repeated notice changes nothing. */
  protected reading?: AbortSignal;
  private stopWatching?: () => void;
  private run?: MachineRun;
  protected readonly silence = createRestartableTimeout(() => this.fail(CalibFailure.SILENT), SILENCE_MS);

  constructor(readonly ext: CalibratedPrinter) {
    this.requests = new CalibrationRequests(ext, () => `${this.calibCommonPath}/printerCali.json`);
  }

  /** In the app's folder. Each printer has its own, as two may be calibrated at the same time. */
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

  /** If a run is under way already, the caller gets the result of that one. */
  async startAutoCalibration(onResult: CalibResultCallback): Promise<void> {
    this.calibResultCallback = onResult;
    if (!this.calibrationAbort) return;
    this.ext.assertNotBusy('calibration');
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
    // A sleeping printer refuses every order.
    await this.ext.wake();
    if (signal.aborted) return;
    await this.requests.announce(CalibrationType.AutoCalibration);
    if (signal.aborted) return;
    if (this.run?.turn?.hasSlept) return this.fail(CalibFailure.REFUSED);
    if (isCleaned) this.order({ calibAction: CalibAction.CAMERA, step: 0 });
    else this.orderCleaning();
  }

  startAutoCalibrationForNative(): Promise<void> {
    this.calibSessionId = uuid();
    return this.startAutoCalibration((step, action) => this.emitCalibrationResult(step, action));
  }
  abstract emitCalibrationResult(step: string, failedAction?: string): void;

  begin(): AbortSignal {
    // Throws when the printer is busy. So it comes first, before anything says that a run is under way.
    this.run = this.ext.runs.begin('calibration', { second: 'beside', does: 'make' });
    this.calibAbortController = new AbortController();
    const mode = calibrationMode(this.ext);
    this.run
      .borrow(mode, true)
      .catch((error) => this.ext.logError('[PV210Calib] the mode is not noted', error));
    this.run.signal.addEventListener('abort', () => this.fail(CalibFailure.DISCONNECTED));
    this.isInCalibFlag = true;
    const { signal, dispose } = abortOnDisconnect(this.ext);
    signal.addEventListener('abort', () => this.fail(CalibFailure.DISCONNECTED));
    let wasInMode = false;
    const stopWatchingLan = watch(
      () => this.ext.deviceInfo.localConnected,
      (isLocal) => {
        if (isLocal && wasInMode) void this.endIfLeft(mode);
        // Before its first order, or during a cleaning, the printer may not report the calibration mode.
        wasInMode = !isLocal && this.ext.deviceInfo.curStatus === FilmDeviceStatus.P_CALIBRATIPON;
      },
      { flush: 'sync' },
    );
    this.stopWatching = () => {
      dispose();
      stopWatchingLan();
    };
    return this.calibAbortController.signal;
  }

  /**
   * A printer that is switched off and on quickly seems to have lost only the LAN. But it has forgotten the calibration and
   * would never print the next chart, so the run has to end.
   */
  private async endIfLeft({ current }: Borrowed<boolean>): Promise<void> {
    const { calibAbortController } = this;
    const isInMode = await Promise.resolve(current?.()).catch(() => undefined);
    if (isInMode === false && !calibAbortController?.signal.aborted) this.fail(CalibFailure.DISCONNECTED);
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
    const isNewer = () => calibAbortController !== this.calibAbortController;
    this.stopped = this.requests.stop(outcome, isNewer);
    void this.leaveMode(this.stopped, isNewer);
    const { connectedRoaster, autoKnifeCut } = ext.deviceInfo;
    ext.isCuttingFlag = Boolean(connectedRoaster || autoKnifeCut);
    if (outcome === 'success' && ext.isCuttingFlag) void this.requests.updateFile();
  }

  /** If the printer can't be told of the end now, it is told at the next connection, also after a restart of the app. */
  private async leaveMode(stopped: Promise<boolean>, isNewer: () => boolean): Promise<void> {
    const { run, ext } = this;
    this.run = undefined;
    // Lets the next run begin before the printer has heard of this end.
    run?.turn?.end();
    if ((await stopped) && !isNewer()) run?.keep('calibration');
    await run
      ?.end()
      .catch((error) => ext.logError('[PV210Calib] the printer stays in its calibration', error));
  }

  // Orders. The printer reports the end of each, and a refused one ends the run.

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
      const isRefused = typeof error?.code === 'number';
      if (!signal?.aborted) this.fail(isRefused ? CalibFailure.REFUSED : CalibFailure.SILENT);
    });
  }
}
