import type { PlainRecord } from '@/common/records';
import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { dueStages } from '@/ext-framework/contract/job-stages';
import type { Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import type { MachineRun } from '@/ext-framework/core/runs/machine-run';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import { mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import type { PageUpload } from '@/ext-framework/processing/controller/processing-ext';
import { JobDelivery } from '@/ext-framework/processing/delivery/job-delivery';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import { isCameraCalibrated } from '../calibration/camera-calibration';
import { loadHeadCalibration, maxZDistance } from '../calibration/head-calibration';
import { accurateMeasure, type MeasureResult, selfRepairZAxis } from '../calibration/measuring';
import { type Area, Cm420Camera, type PhotoOptions, type PhotoPoint } from '../camera/cm420-camera';
import { checker, codeOfCheck, type LaserTempVerdict } from '../checks';
import { type Cm420Definition, cm420Definition } from '../definition';
import { type HeadTestResult, testInkjetHead } from '../inkjet/head-test';
import { jobFilesOf } from '../job/job-files';
import { Cm420ProcessManager } from '../job/process-manager';
import { reseedRunningStatus } from '../job/reseed';
import { maxSmokeFanSpeed } from '../job/smoke-fan';
import { Cm420Frame, WalkBorderTracker, type WeakLaserAnswer } from '../job/walk-border';
import { cm420Messages } from '../messages/cm420-messages';
import { Cm420MqttRouter } from '../reports/mqtt-router';
import type { MqttReport } from '../reports/normalize-report';
import { commonApp, uiApp } from '../settings/setting-pages';
import { stageOfWorkState } from '../states';
import { settleFlame } from './alarm-reports';
import { gavroStates, offerToEndMeasuring } from './borrowed-states';
import type { Cm420Info } from './cm420-info';
import { Cm420Speaker } from './cm420-speaker';
import { Cm420DeviceEvents } from './device-events';
import { readByCloud, readByLan } from './device-info';
import { fetchDeviceLog } from './device-log';
import { Cm420FirmwareUpdater } from './firmware-updater';
import type { Point } from './motion';
import { publishJob } from './native-messages';
import { StatusSync } from './status-sync';

export interface Cm420Contexts extends ExtContexts {
  config?: Cm420Definition;
}

type StateListener = (workState: string) => void;

/** One Gavro: its native screens make the jobs and drive it. */
export class Cm420Ext extends Cm420Speaker {
  declare config: Cm420Definition;
  declare firmware: Cm420FirmwareUpdater;
  override lang = mergeCatalogues(sharedMessages, cm420Messages);
  override commonApp = commonApp;
  override uiApp = uiApp;
  readonly checker = checker;
  lastLaserTempVerdict?: LaserTempVerdict;
  readonly walkBorderSession = new WalkBorderTracker();
  private readonly walkBorder = new Cm420Frame(this);
  /** Of the job that is prepared. */
  taskProcessingTypes: string[] = [];
  firmwareUpgradeDeviceStateListener: StateListener | null = null;
  readonly delivery: JobDelivery = new JobDelivery(this, {
    stop: 'cancelPrint',
    pause: 'pausePrint',
    isStopped: () => this.processManager.isDeviceReleased(),
    taskAtWork: () => this.reportedTaskId,
    // The machine tells of a frame as of a job, but names no task.
    isFraming: () => this.isNamelessWork && dueStages.includes(this.deviceInfo.currentStatus ?? ''),
  });
  override events = new Cm420DeviceEvents(this);
  readonly socketHandler = new Cm420MqttRouter(this);
  readonly camera = new Cm420Camera(this);
  override processManager: Cm420ProcessManager;
  override minimizedProcessManager: MinimizedProcessManager;
  private readonly statusSync = new StatusSync(this);
  /** The task that the machine itself has named last. */
  private reportedTaskId = '';
  private isNamelessWork = false;
  private isReseeding = false;
  private aiming?: MachineRun;

  constructor({ config = cm420Definition, ...contexts }: Cm420Contexts, platform: Platform) {
    super(config, contexts, platform, {
      firmware: (ext) => new Cm420FirmwareUpdater(ext),
      runs: (ext) => new MachineRuns(ext, { states: Object.values(gavroStates(ext as Cm420Ext)) }),
    });
    installAccessoryService(this);
    this.processManager = new Cm420ProcessManager(this);
    this.minimizedProcessManager = new MinimizedProcessManager(this);
    publishJob(this);
  }

  get res() {
    return { cover: this.config.cover };
  }

  // What the machine tells.

  deviceCmdParsing(message?: MqttReport): void {
    this.socketHandler.handleDeviceMqttMessage(message);
  }
  deviceMqttMsgParsing(message?: MqttReport): void {
    this.socketHandler.handleDeviceMqttMessage(message);
  }

  override async initDeviceInfo(): Promise<Cm420Info> {
    await (this.connector?.isMqttConnected ? readByCloud(this) : readByLan(this));
    this.syncProcessingStatus(this.deviceInfo.status?.workStatus);
    return this.deviceInfo;
  }

  syncProcessingStatus(workState = '', patch?: Cm420Info): void {
    this.statusSync.take(workState, patch);
  }
  applyDeviceProcessEvent(action: string, taskId: string): void {
    if (taskId) this.reportedTaskId = taskId;
    // Nor does some firmware name the task of a job.
    if (action === 'ready') this.isNamelessWork = !taskId && !this.processManager.state.isLocalTask;
    this.processManager.ensureTaskId(taskId);
    this.statusSync.takeAction(action);
  }

  override onConnectStatusChange(local: boolean, cloud: boolean): void {
    const { connected: wasConnected } = this.deviceInfo;
    super.onConnectStatusChange(local, cloud);
    if (!local) this.walkBorderSession.stop();
    const isConnected = local || cloud;
    if (wasConnected && !isConnected) {
      this.reportResetState(false);
      // What would have followed a moment's idleness is not heard.
      this.statusSync.clear();
    }
    if (!wasConnected && isConnected) void this.reseedStatus();
  }
  private async reseedStatus(): Promise<void> {
    if (this.isReseeding) return;
    this.isReseeding = true;
    await reseedRunningStatus({
      getRunningStatus: this.apis?.getRunningStatus,
      applyWorkStatus: (workStatus) => this.takeWorkState(workStatus),
      applyResetting: (isResetting) => this.reportResetState(isResetting),
      getCurrentStatus: () => this.deviceInfo.currentStatus,
      isStillConnected: () => this.deviceInfo.connected === true,
      retries: 2,
      log: (...values) => this.logWarn(...values),
    });
    this.isReseeding = false;
  }
  private takeWorkState(workStatus: string): void {
    this.syncProcessingStatus(workStatus, { status: { ...this.deviceInfo.status, workStatus } });
  }

  override resolveCheckCode(key: string): string | undefined {
    return codeOfCheck(key, this) ?? super.resolveCheckCode(key);
  }

  // Flames.

  confirmAfterFlame(): void {
    settleFlame(this);
  }
  async continueProcessingAfterFlame(): Promise<void> {
    this.confirmAfterFlame();
    try {
      await this.processManager.continueProcess();
    } catch (error) {
      // It stops for a grave flame only.
      const state = await this.processManager.readDeviceRunningState();
      if (stageOfWorkState(state ?? '') !== 'START_PROCESS') throw error;
    }
  }
  /** While the job burns on, the alarm stays. */
  async cancelProcessingAfterFlame(): Promise<void> {
    await this.processManager.cancelProcessing();
    this.confirmAfterFlame();
  }

  // The inkjet head.

  ensureIdleForPrinterTest(): Promise<void> {
    return this.checkIdle();
  }
  prePrintHeadTest(options?: { acknowledgeInkLow?: boolean }): Promise<HeadTestResult> {
    return testInkjetHead(this, options);
  }

  // Jobs and frames.

  override async genTaskIdApp(taskId?: string): Promise<void> {
    await this.tasks.begin({ repeated: taskId, names: jobFilesOf(this) });
  }
  syncProcessingTypes(types: unknown): void {
    this.taskProcessingTypes = Array.isArray(types) ? [...types] : [];
  }
  getMaxSmokeFanSpeed(): Promise<number> {
    return maxSmokeFanSpeed(this);
  }
  // As the pages of the host call them.
  readonly uploadGCode: PageUpload = (onAllowed, onRefused, { onProgress }) =>
    this.processManager.uploadGCode(onAllowed, onRefused, { onProgress });

  get isWalkBorder(): boolean {
    return this.walkBorderSession.active;
  }
  override get frame(): Cm420Frame {
    return this.walkBorder;
  }
  startWalkBorder(program: string): Promise<void> {
    return this.frame.start(program);
  }
  override stopWalkBorder(): Promise<void> {
    return this.frame.end();
  }
  applyWalkBorderWeakLaser(answer: WeakLaserAnswer): void {
    if (answer) this.runQuietly('weakLaser', () => (answer === 'enable' ? this.aim() : this.endAiming()));
  }
  /** A frame that is ended at the machine after a lost link leaves it to the next connection to switch the laser off. */
  private aim(): Promise<void> {
    this.aiming ??= this.runs.begin('aiming', { second: 'beside', stop: async () => this.endAiming() });
    return this.aiming.borrow(gavroStates(this).aimingLaser, true);
  }
  private async endAiming(): Promise<void> {
    const { aiming } = this;
    this.aiming = undefined;
    await (aiming ? aiming.end() : this.weakLaser(false));
  }

  protected override onBusy(state?: string): void {
    offerToEndMeasuring(this, state);
  }

  // Measuring and pictures.

  async accurateMeasure(point?: Point & { isCancel?: boolean }): Promise<MeasureResult> {
    await this.checkIdle();
    return this.runCancelable((signal) => accurateMeasure(this, point, { signal }));
  }
  async selfRepairZAxis(): Promise<MeasureResult> {
    await this.checkIdle();
    return selfRepairZAxis(this);
  }
  async getZDistance(): Promise<number> {
    await loadHeadCalibration(this);
    return maxZDistance(this);
  }
  /** Where the inkjet head touches the material, seen from the laser. */
  async getInkjetTouchShift(): Promise<{ x: unknown; y: unknown } | null> {
    const { touch_offset_x: x, touch_offset_y: y } = (await loadHeadCalibration(this)) ?? ({} as PlainRecord);
    return x === undefined || y === undefined ? null : { x, y };
  }
  checkCameraCalibrated(): Promise<boolean> {
    return isCameraCalibrated(this);
  }
  async setBackGroundImg(isTold = true): Promise<string | undefined> {
    await this.checkIdle();
    return this.camera.setBackGroundImg(isTold);
  }
  correctBgImgWithThickness(thickness?: number): Promise<string | undefined> {
    return this.camera.correctBgImgWithThickness(thickness);
  }
  async takeLocalPhoto(point?: PhotoPoint, options?: PhotoOptions) {
    await this.checkIdle();
    return this.camera.takeLocalPhoto(point, options);
  }
  async fetchMultiple(area?: Area) {
    await this.checkIdle();
    return this.runCancelable((signal) => this.camera.fetchMultiple(area, signal));
  }
  async setCameraLive(name: string, action: 'start' | 'stop'): Promise<void> {
    await this.apis!.setCameraLive!({ params: { name, action } });
    await this.camera.streamLive(name, action).catch(() => undefined);
  }
  setProcessThickness(thickness: number): void {
    this.updateDeviceInfo({ thickness: thickness > 0 ? thickness : undefined });
  }
  backfillProcessThickness(thickness: number): void {
    this.setProcessThickness(thickness);
    if (thickness < 0) return;
    this.emitExtMsg('ext:cm420:processThickness', { instanceId: this.instanceId, thickness });
  }

  // Firmware and log.

  override async checkFirmwareHasUpdate(): Promise<FirmwareCheckResult | null> {
    await this.ensureFirmwareInfoSeeded();
    return this.firmware.checkHasUpdate();
  }
  /** Without the installed version nobody can tell what is newer. */
  async ensureFirmwareInfoSeeded(): Promise<void> {
    if (String(this.deviceInfo.version ?? '').trim()) return;
    try {
      const version = await this.firmware.getCurrentFirmwareVersion();
      if (version.trim()) this.updateDeviceInfo(this.versionFields(version));
      else this.logWarn('the machine tells no firmware version');
    } catch (error) {
      this.logError('ensureFirmwareInfoSeeded', error);
    }
  }
  startFirmwareUpdate(found?: FirmwareCheckResult | null): Promise<void> {
    return this.firmware.begin(found);
  }
  setFirmwareUpgradeDeviceStateListener(listener: StateListener | null): void {
    this.firmwareUpgradeDeviceStateListener = listener;
  }
  dispatchFirmwareUpgradeDeviceState(workState: string): void {
    try {
      this.firmwareUpgradeDeviceStateListener?.(workState);
    } catch (error) {
      this.logError('firmwareUpgradeDeviceStateListener', error);
    }
    this.takeWorkState(workState);
  }
  override async getDeviceLog(asFile?: unknown): Promise<File | string> {
    const { file, path } = await fetchDeviceLog(this);
    return asFile ? file : path;
  }

  override dispose(): void {
    this.statusSync.clear();
    this.cancelActiveOperation();
    this.processManager.destroy();
    super.dispose();
  }
}
