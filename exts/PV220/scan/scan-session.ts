/*
 * Gives every scan the same frame: runTask claims the session, hands the work a cancellable task,
 * and cleans up before it lets another scan in. A cancel travels from the caller's signal to the
 * task and on to taskSignal, which the scan engine asks for. Around that, the session brings the
 * calibration to the phone, derives the head's places from it, and keeps the parameters through
 * ConfigManager. The calibration has to be loaded before places are looked up.
 */
import type { DeviceControl } from '../motion/device-control';
import { haltHead } from '../motion/halt-head';
import { clearRangingScan } from '../state/device-state';
import type { CalibratedPrinter } from './calib-data-manager';
import { type CancellableOperation, useCancellableOperation } from './cancellable-operation';
import type { CancellableTask } from './cancellable-task';
import { type CisParameters, ConfigManager } from './config-manager';
import { FileStorage } from './file-storage';
import { MessageKeyError, type UserMessage } from './message-key-error';
import { type AlgorithmPayload, runScanAlgorithm, SCAN_TAG } from './scan-algorithm';
import { ScanEngine } from './scan-engine';
import type { CisProcessMode, CisScanMode, CisScanStep } from './scan-modes';
import { type MovePositions, positionsOf, type ScanParameters } from './scan-positions';

/**
 * A calibration record that has passed the checks of resolveScanPositionsFromCalib, so movePos
 * holds every place that its mode needs.
 */
export interface ScanPositions {
  scanPara: ScanParameters;
  movePos: MovePositions;
}

/** What all scans of a printer share: one runs at a time, each can be cancelled, and the phone's kit reads its pictures. */
export class ScanSession {
  readonly fileStorage: FileStorage;
  readonly configManager: ConfigManager;
  readonly cancellable: CancellableOperation;
  readonly scanEngine: ScanEngine;
  private initialized = false;
  /** True from the first step until the last one has ended, also after a cancel. */
  private isBusy = false;
  /**
   * Set by startScanTask and dropped at the end of runTask. While it is unset, the engine gets the
   * signal of the running capture instead.
   */
  private taskSignal?: AbortSignal;

  constructor(
    protected readonly ext: CalibratedPrinter,
    protected readonly deviceControl: DeviceControl,
  ) {
    this.fileStorage = new FileStorage(ext);
    this.configManager = new ConfigManager(this.fileStorage, ext.cisScanResPath);
    this.cancellable = useCancellableOperation(ext, 'scan');
    // The engine gets functions instead of values, because it outlives the single scan and must
    // see the input path and the signal of the moment.
    this.scanEngine = new ScanEngine({
      ext,
      deviceControl,
      getInputPath: () => this.configManager.get('inputPath'),
      guard: (step) => this.cancellable.guard(step),
      getSignal: () => this.taskSignal ?? this.scanSignal,
    });
  }

  /** The signal of the running capture. */
  get scanSignal(): AbortSignal | undefined {
    return this.ext.cisSessionAbort?.signal;
  }

  async initialize(): Promise<void> {
    if (this.initialized) return;
    // Set before the first await, so that overlapping calls don't load the parameters twice.
    this.initialized = true;
    await this.configManager.initialize();
    await this.configManager.setCalibDataPath(this.ext.calibDataManager.getRelativePath());
    this.ext.logInfo(`${SCAN_TAG} initialized`, this.ext.cisScanResPath, this.configManager.getAll());
  }

  // One scan at a time.

  /**
   * Fails when another scan still moves the head. A cancel ends the waits, and stops the printer before the next scan
   * can begin. What an unfinished scan has measured doesn't count.
   */
  async runTask<T>(
    work: (task: CancellableTask) => Promise<T>,
    signal: AbortSignal | undefined = this.scanSignal,
  ): Promise<T> {
    if (this.isBusy) {
      const text = `${SCAN_TAG} previous scan task not disposed yet`;
      throw new MessageKeyError(text, { key: 'device.pv220.error.scan_cancelling' });
    }
    // Nothing is awaited between the check above and this line, so two callers can't both get in.
    this.isBusy = true;
    const task = this.startScanTask(signal);
    let isDone = false;
    try {
      const result = await work(task);
      // Work may end normally although a cancel has come meanwhile. This turns it into a failure,
      // so the caller gets no result of a cancelled scan.
      task.throwIfCancelled();
      // null and false are how work reports a failure without throwing, so the measured heights
      // are dropped for them too. A result of undefined counts as done.
      isDone = result !== null && result !== false;
      return result;
    } finally {
      if (!isDone) this.deviceControl.clearLiftHeightData();
      // isBusy falls only after both awaits below, so a new scan is refused while the old task is
      // still being completed or the printer's state is being read.
      await this.cancellable.completeTask();
      await this.endRanging();
      this.taskSignal = undefined;
      this.isBusy = false;
    }
  }

  /** Ends the search for a height, whatever its outcome. */
  private async endRanging(): Promise<void> {
    const { ext } = this;
    const { modeWatch: watch } = ext;
    clearRangingScan(ext);
    // Only a search for a height calls for a new reading of the state. The flag is reset before
    // the connection is checked, so that a lost printer doesn't carry it into the next scan.
    if (!watch.hasRanged) return;
    watch.hasRanged = false;
    if (ext.isDeviceDisconnected()) return;
    // Logged and not thrown: this runs in the finally block of runTask, where an error would
    // replace the scan's own outcome and leave isBusy set.
    await ext.apis!.syncDeviceState().catch((error) => ext.logError(`${SCAN_TAG} syncDeviceState`, error));
  }

  /**
   * Ties a new task to the caller's signal. An abort cancels the task, and the cancel aborts both
   * the task's own controller and the capture that was running at the start.
   */
  private startScanTask(signal?: AbortSignal): CancellableTask {
    // Taken now and not inside onCancel, so that a late cancel can't hit a capture that has
    // replaced this one.
    const { cisSessionAbort } = this.ext;
    const task = this.cancellable.startTask();
    const controller = new AbortController();
    this.taskSignal = controller.signal;
    task.onCancel(() => {
      controller.abort();
      cisSessionAbort?.abort();
    });
    const onAbort = () => task.cancel();
    // A signal that is already aborted fires no further event, so its abort is passed on by hand.
    // That happens after onCancel has been registered, so the handler is in place.
    if (signal?.aborted) onAbort();
    signal?.addEventListener('abort', onAbort);
    // The caller's signal may outlive the task, and would otherwise gather one listener per scan.
    task.onDispose(() => signal?.removeEventListener('abort', onAbort));
    return task;
  }

  /** Stops the printer's scan at the end of the task, whatever its outcome. */
  protected stopScanAtEnd(task: CancellableTask, name: string): void {
    const { ext } = this;
    task.onDispose(async () => {
      try {
        // A failure is only logged, so that stopMotion below is still reached when the printer
        // didn't take the stop.
        await haltHead(ext, 'stopScan');
        ext.logInfo(`${SCAN_TAG} ${name} stopScan`);
      } catch (error) {
        ext.logError(`${SCAN_TAG} ${name} stopScan failed`, error);
      }
      // The head may still be moving.
      if (task.isCancelled) await this.deviceControl.stopMotion();
    });
  }

  protected emitCisStep(step: CisScanStep, scanMode?: CisScanMode): void {
    this.ext.emitExtMsg('ext:cisScan:step', { step, ...(scanMode && { scanMode }) });
  }

  consumeLastScanFailureI18n(): UserMessage | null {
    return this.scanEngine.consumeLastFailureI18n();
  }

  // The places of a scan.

  /**
   * Brings the printer's calibration to the phone. When there is none, or the phone is full, this answers false, and nothing
   * must move.
   */
  async ensureCisCalibFile(): Promise<boolean> {
    const { ext, configManager, deviceControl } = this;
    const { calibDataManager } = ext;
    if (!(await deviceControl.fetchCisCalibFile())) {
      ext.logError(`${SCAN_TAG} ensureCisCalibFile: fetch / local / default all failed`);
      return false;
    }
    const path = calibDataManager.getRelativePath();
    try {
      // The path is written only when it differs. A failed write answers false like a missing
      // calibration, since the stored parameters could still name the old path.
      if (configManager.get('cisCalibDataPath') !== path) await configManager.setCalibDataPath(path);
    } catch (error) {
      ext.logError(`${SCAN_TAG} ensureCisCalibFile: the scans' parameters are not written`, error);
      return false;
    }
    // getScanPositions reads the calibration without waiting for it, so the loading has to end
    // before this method answers true.
    await calibDataManager.ensureLoaded();
    return true;
  }

  getScanPositions(scanMode: CisScanMode): ScanPositions | null {
    const found = this.resolveScanPositionsFromCalib(scanMode);
    if (found) {
      this.ext.logInfo(`${SCAN_TAG} getScanPositions: using cisCalibData.getImgList`, { scanMode, ...found });
    } else {
      const text = `${SCAN_TAG} getScanPositions: no getImgList entry in cisCalibData snapshot`;
      this.ext.logError(text, { scanMode });
    }
    return found;
  }

  /**
   * Gives null unless the record has scanPara and every place of its mode. For example, largeBoard
   * needs firstScanPosition and secondScanPosition: with only one of them, or with just
   * scanPosition, positionsOf returns an empty list and the record is refused.
   */
  resolveScanPositionsFromCalib(scanMode: CisScanMode): ScanPositions | null {
    const { scanPara, movePos } = this.ext.calibDataManager.getImgListByMode(scanMode) ?? {};
    if (!scanPara) return null;
    if (!movePos || typeof movePos !== 'object') {
      this.ext.logWarn(`${SCAN_TAG} resolveFromCalib: movePos missing`, { scanMode });
      return null;
    }
    if (!positionsOf(scanMode, movePos).length) {
      const keys = Object.keys(movePos);
      this.ext.logWarn(`${SCAN_TAG} resolveFromCalib: movePos shape mismatch`, { scanMode, keys });
      return null;
    }
    // Only these four fields go on, so a dpi in the record is left out. A record that names no
    // mode takes the requested one.
    const { mode = scanMode, axis, length, speed } = scanPara;
    return { scanPara: { mode, axis, length, speed }, movePos };
  }

  // The work of the phone's kit.

  async invokeCisAlgo(): Promise<AlgorithmPayload> {
    await this.configManager.ensureOutputDir();
    return runScanAlgorithm(this.ext);
  }

  updateConfigs(parameters: Partial<CisParameters>): Promise<void> {
    return this.configManager.update(parameters);
  }
  updateScanMode(scanMode: CisScanMode): Promise<void> {
    return this.updateConfigs({ scanMode });
  }
  updateProcessMode(processMode: CisProcessMode): Promise<void> {
    return this.updateConfigs({ processMode });
  }

  /** Sets the parameters only for the time of the work. */
  async withTempConfigs<T>(parameters: Partial<CisParameters>, work: () => Promise<T>): Promise<T> {
    const keys = Object.keys(parameters);
    // Only the given keys are remembered, so what the work changes in other parameters survives
    // the restoring.
    const before = Object.fromEntries(keys.map((key) => [key, this.configManager.get(key)]));
    try {
      // Stands inside the try, so that the old values are put back also when this update fails.
      await this.updateConfigs(parameters);
      return await work();
    } finally {
      // An error thrown here would hide the result or the error of the work, so it ends in the
      // log.
      await this.updateConfigs(before).catch((err) => {
        const text = '还原临时配置失败（已吞，不影响本轮结果；下轮扫描起手会重置）';
        this.ext.logError(`${SCAN_TAG} ${text}`, { keys, err });
      });
    }
  }

  clearInputPath(): Promise<void> {
    return this.configManager.deleteInputPath();
  }
  clearOutputPath(): Promise<void> {
    return this.configManager.deleteOutputPath();
  }

  getConfigManager(): ConfigManager {
    return this.configManager;
  }
  getScanEngine(): ScanEngine {
    return this.scanEngine;
  }
  getFileStorage(): FileStorage {
    return this.fileStorage;
  }
}
