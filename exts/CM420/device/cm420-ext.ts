import { failureText } from '@/common/failure-text';
import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { jobStages } from '@/ext-framework/contract/job-stages';
import type { Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { UnansweredError } from '@/ext-framework/core/errors/order-failures';
import { TopicWaits } from '@/ext-framework/core/reports/topic-waits';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import { ToldOfJob } from '@/ext-framework/core/state/told-of-job';
import { mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import type { PageUpload } from '@/ext-framework/processing/controller/processing-ext';
import { JobDelivery } from '@/ext-framework/processing/delivery/job-delivery';
import { otherJob } from '@/ext-framework/processing/delivery/meant-job';
import { isSeenToPause } from '@/ext-framework/processing/delivery/seen-end';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import { publishJob } from '@/ext-framework/processing/process-manager/publish-job';
import { commonApp } from '@/ext-framework/widgets/settings-page/common-app';
import type { IdleOptions } from '../../cloud-reports/cloud-frames';
import { cm420Traits } from '../api/answers';
import type { Cm420Apis } from '../api/requests';
import { isCameraCalibrated } from '../calibration/camera-calibration';
import { readMaxZDistance, readTouchShift } from '../calibration/head-calibration';
import { accurateMeasure, type MeasureResult, selfRepairZAxis } from '../calibration/measuring';
import { BackdropRenewal } from '../camera/backdrop-renewal';
import { type Area, Cm420Camera, type PhotoOptions, type PhotoPoint } from '../camera/cm420-camera';
import { checker, codeOfCheck, type LaserTempVerdict } from '../checks';
import { type Cm420Definition, cm420Definition } from '../definition';
import { testInkjetHead } from '../inkjet/head-test';
import { InkjetHead } from '../inkjet/inkjet-head';
import { assertJobForHead, jobFilesOf, printFiles, refuseOtherHead } from '../job/job-files';
import { JobThickness } from '../job/job-thickness';
import { Cm420ProcessManager } from '../job/process-manager';
import { Cm420Processing } from '../job/processing';
import { Cm420Frame } from '../job/walk-border';
import { cm420Messages } from '../messages/cm420-messages';
import { Cm420MqttRouter } from '../reports/mqtt-router';
import type { MqttReport } from '../reports/normalize-report';
import type { AwaitedTopic } from '../reports/topics';
import { MachineSettings } from '../settings/machine-settings';
import { uiApp } from '../settings/setting-pages';
import { headStates, idleStates, stageOfWorkState } from '../states';
import { AlarmReports } from './alarm-reports';
import { Cm420Calls } from './cm420-calls';
import type { Cm420Info } from './cm420-info';
import { Cm420DeviceEvents } from './device-events';
import { readDeviceInfo, shapeDeviceInfo } from './device-info';
import { fetchDeviceLog } from './device-log';
import { Cm420FirmwareUpdater } from './firmware-updater';
import { gavroRuns } from './gavro-runs';
import { MachineStatus } from './machine-status';
import { Motion, type Point } from './motion';
import { MountedHead } from './mounted-head';
import { checkIdle } from './order-checks';
import { Readings } from './readings';
import { watchUnheardPause } from './unheard-pause';
import { UserOperation } from './user-operation';

interface Cm420Contexts extends ExtContexts {
  config?: Cm420Definition;
}

/**
 * What a part of the extension may use: the machine, what is known of it, and what the native screens are told. A part names
 * whatever else it needs.
 */
export type PartExt<Others extends keyof Cm420Ext = never> = Pick<
  Cm420Ext,
  | 'apis'
  | 'deviceInfo'
  | 'emitExtMsg'
  | 'instanceId'
  | 'logError'
  | 'logInfo'
  | 'logWarn'
  | 'updateDeviceInfo'
  | Others
>;

/** One Gavro. Its native screens make the jobs and control it. */
export class Cm420Ext extends Cm420Calls {
  declare config: Cm420Definition;
  declare apis: Cm420Apis | null;
  declare firmware: Cm420FirmwareUpdater;
  declare processing: Cm420Processing;
  override lang = mergeCatalogues(sharedMessages, cm420Messages);
  override commonApp = commonApp;
  override uiApp = uiApp;
  readonly checker = checker;
  lastLaserTempVerdict?: LaserTempVerdict;
  private liveCamera = '';
  readonly nativeTypes = new ToldOfJob<string>(this, 'nativeTypes');

  readonly reports = new TopicWaits<AwaitedTopic, unknown>(this);
  override events = new Cm420DeviceEvents(this);
  readonly socketHandler = new Cm420MqttRouter(this);
  readonly alarms: AlarmReports = new AlarmReports(this);
  readonly status: MachineStatus = new MachineStatus(this);
  readonly readings: Readings = new Readings(this);
  readonly settings: MachineSettings = new MachineSettings(this);
  readonly head: MountedHead = new MountedHead(this);
  readonly inkjet: InkjetHead = new InkjetHead(this);
  readonly motion: Motion = new Motion(this);
  readonly operation: UserOperation = new UserOperation(this);
  readonly camera = new Cm420Camera(this);
  private readonly backdrop = new BackdropRenewal(this);
  private readonly jobThickness = new JobThickness(this);
  override readonly delivery: JobDelivery = new JobDelivery(this, {
    stop: 'cancelPrint',
    pause: 'pausePrint',
    askState: () => this.processManager.renewWorkState(),
    isStopped: () => this.processManager.isDeviceReleased(),
    isPaused: (hasReported) => isSeenToPause(this, hasReported, () => this.processManager.renewWorkState()),
    taskAtWork: () => this.status.reportedTaskId,
    // The machine reports a frame like a job, but without a task.
    isFraming: () => !this.status.reportedTaskId && jobStages.includes(this.deviceInfo.currentStatus ?? ''),
    isResting: () => this.isInProcessing && idleStates.includes(this.deviceInfo.status?.workStatus ?? ''),
  });
  private readonly walkBorder: Cm420Frame = new Cm420Frame(this);
  override processManager: Cm420ProcessManager;
  override minimizedProcessManager: MinimizedProcessManager;

  constructor({ config = cm420Definition, ...contexts }: Cm420Contexts, platform: Platform) {
    super(config, contexts, platform, {
      firmware: (ext) => new Cm420FirmwareUpdater(ext),
      processing: (ext) => new Cm420Processing(ext as Cm420Ext),
      runs: (ext) => new MachineRuns(ext, gavroRuns(ext as Cm420Ext)),
    });
    installAccessoryService(this);
    this.processManager = new Cm420ProcessManager(this);
    this.minimizedProcessManager = new MinimizedProcessManager(this);
    publishJob(this, this.processManager);
    watchUnheardPause(this);
  }

  get res() {
    return { cover: this.config.cover };
  }
  override get reportTraits() {
    return cm420Traits;
  }
  override resolveCheckCode(key: string): string | undefined {
    return codeOfCheck(key, this) ?? super.resolveCheckCode(key);
  }

  /** For work whose result nobody waits for: a failure is only logged. */
  runQuietly(name: string, run: () => Promise<unknown>): void {
    run().catch((error) => this.logWarn(name, failureText(error)));
  }

  // What the machine reports.

  deviceCmdParsing(message?: MqttReport): void {
    this.socketHandler.handleDeviceMqttMessage(message);
  }
  deviceMqttMsgParsing(message?: MqttReport): void {
    this.socketHandler.handleDeviceMqttMessage(message);
  }
  override handleDeviceInfo = shapeDeviceInfo;
  /** The lid may also have been closed while the machine was disconnected. */
  override updateDeviceInfo(info: Cm420Info): void {
    const { lidState: wasOpen } = this.deviceInfo;
    super.updateDeviceInfo(info);
    if (wasOpen && info.lidState === false) this.backdrop.noteLidClosed();
  }
  override async initDeviceInfo(): Promise<Cm420Info> {
    await readDeviceInfo(this);
    return this.deviceInfo;
  }
  override onConnectStatusChange(local: boolean, cloud: boolean): void {
    const { connected: wasConnected } = this.deviceInfo;
    super.onConnectStatusChange(local, cloud);
    if (!local) this.frame.session.stop();
    const isConnected = local || cloud;
    if (wasConnected && !isConnected) {
      this.alarms.reportResetState(false);
      // A disconnected machine can't report whether its idleness was only a moment between two steps.
      this.status.clear();
    }
    if (!wasConnected && isConnected) void this.status.reseed();
  }

  // The machine must be free for these.

  checkIdle = (options?: IdleOptions) => checkIdle(this, options);
  async clearDeviceData(): Promise<boolean> {
    await this.checkIdle();
    try {
      await this.apis!.clearDeviceData!();
      return true;
    } catch (error) {
      this.logError('clearDeviceData', failureText(error));
      return false;
    }
  }
  prePrintHeadTest = (options?: { acknowledgeInkLow?: boolean }) => testInkjetHead(this, options);

  /** The machine reports a frame like a waiting job, but without a task. */
  override get isMoving(): boolean {
    const { currentStatus, status } = this.deviceInfo;
    const mayFrame = currentStatus === 'BEFORE_START' && !this.status.reportedTaskId;
    return super.isMoving || mayFrame || headStates.includes(status?.workStatus ?? '');
  }

  // Flames.

  confirmAfterFlame(): void {
    try {
      this.deviceErrorManager.confirmFlame();
    } catch (error) {
      this.logError('confirmAfterFlame', failureText(error));
    }
  }
  async continueProcessingAfterFlame(): Promise<void> {
    this.confirmAfterFlame();
    const { delivery, processManager } = this;
    const { flamedTask } = this.alarms;
    // Somebody may have dealt with the flame from another phone: by now the next job may wait for its button, or be paused.
    if (delivery.isJobWaiting) raiseCommonError(otherJob);
    // The question may have been asked before the app was started anew: then it can only have been about the app's own job.
    if (flamedTask === undefined && !processManager.state.isLocalTask) raiseCommonError(otherJob);
    delivery.assertStillAt(flamedTask ?? '', flamedTask);
    try {
      await processManager.continueProcess();
    } catch (error) {
      // Without an answer the order is withdrawn, and the machine paused.
      if (error instanceof UnansweredError) throw error;
      // The machine only pauses for a grave flame: if it still runs, there was nothing to continue.
      const state = await processManager.readDeviceRunningState();
      if (stageOfWorkState(state ?? '') !== 'START_PROCESS') throw error;
    }
  }
  /** The alarm goes only after the cancel, as until then the job burns on. */
  async cancelProcessingAfterFlame(): Promise<void> {
    await this.processManager.cancelProcessing();
    this.confirmAfterFlame();
  }

  // Jobs and frames.

  readonly printFiles = printFiles;
  async assertSameParts(taskId: string): Promise<void> {
    if (await this.processManager.isForAnotherHead(taskId)) refuseOtherHead();
    await this.jobThickness.assertSame(taskId);
  }
  override async genTaskIdApp(taskId?: string): Promise<void> {
    await (taskId ? this.assertSameParts(taskId) : assertJobForHead(this));
    await this.tasks.begin({ repeated: taskId, names: jobFilesOf(this) });
    if (taskId) return;
    await this.jobThickness.note();
    await this.processing.noteTypes();
  }
  /** The processing types of the prepared job. */
  get taskProcessingTypes(): string[] {
    return this.nativeTypes.get();
  }
  syncProcessingTypes(types: unknown): void {
    this.nativeTypes.set(types);
  }
  // The form in which the host's pages call it.
  readonly uploadGCode: PageUpload = (onAllowed, onRefused, { onProgress, repeated }) =>
    this.processManager.uploadGCode(onAllowed, onRefused, { onProgress, repeated });

  override get frame(): Cm420Frame {
    return this.walkBorder;
  }
  get isWalkBorder(): boolean {
    return this.frame.session.active;
  }
  startWalkBorder = (program: string) => this.frame.start(program);
  override stopWalkBorder(): Promise<void> {
    return this.frame.end();
  }

  // Measuring and pictures.

  cancelActiveOperation = () => this.operation.cancel();
  accurateMeasure(point?: Point & { isCancel?: boolean }): Promise<MeasureResult> {
    return this.operation.run((signal) => accurateMeasure(this, point, { signal }));
  }
  selfRepairZAxis(): Promise<MeasureResult> {
    return this.operation.run((signal) => selfRepairZAxis(this, signal));
  }
  getZDistance = () => readMaxZDistance(this);
  getInkjetTouchShift = () => readTouchShift(this);
  checkCameraCalibrated = () => isCameraCalibrated(this);
  setBackGroundImg(isTold = true): Promise<string | undefined> {
    return this.operation.photograph((signal) => this.camera.setBackGroundImg(isTold, signal));
  }
  correctBgImgWithThickness = (thickness?: number) => this.camera.correctBgImgWithThickness(thickness);
  takeLocalPhoto(point?: PhotoPoint, options?: PhotoOptions) {
    return this.operation.photograph((signal) => this.camera.takeLocalPhoto(point, { ...options, signal }));
  }
  fetchMultiple(area?: Area) {
    return this.operation.run((signal) => this.camera.fetchMultiple(area, signal));
  }
  async setCameraLive(name: string, action: 'start' | 'stop'): Promise<void> {
    this.liveCamera = action === 'start' ? name : '';
    if (action === 'start') {
      return this.showLivePicture(name).catch((error) => {
        this.liveCamera = '';
        throw error;
      });
    }
    const tell = async () => this.apis!.setCameraLive!({ params: { name, action } });
    // A disconnected machine can't be stopped, but the stream is still ended here. Otherwise the next connection would bring
    // the picture back.
    await Promise.all([tell(), this.camera.streamLive(name, action).catch(() => undefined)]);
  }
  private async showLivePicture(name: string): Promise<void> {
    await this.apis!.setCameraLive!({ params: { name, action: 'start' } });
    // The user may have closed the picture meanwhile.
    if (this.liveCamera === name) await this.camera.streamLive(name, 'start').catch(() => undefined);
  }
  /** After a restart the machine no longer sends the picture: the last image would stand still, and pass for live. */
  async renewLivePicture(): Promise<void> {
    if (this.liveCamera) await this.showLivePicture(this.liveCamera);
  }
  /** For a machine that is no longer the current one, as the native screens can only end the current machine's picture. */
  async endLivePicture(): Promise<void> {
    if (this.liveCamera) await this.setCameraLive(this.liveCamera, 'stop');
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
  /** Without the installed version, nobody can tell whether an update is newer. */
  private async ensureFirmwareInfoSeeded(): Promise<void> {
    if (String(this.deviceInfo.version ?? '').trim()) return;
    try {
      const version = await this.firmware.getCurrentFirmwareVersion();
      if (version.trim()) this.updateDeviceInfo(this.versionFields(version));
      else this.logWarn('the machine tells no firmware version');
    } catch (error) {
      this.logError('ensureFirmwareInfoSeeded', error);
    }
  }
  startFirmwareUpdate = (found?: FirmwareCheckResult | null) => this.firmware.begin(found);
  override async getDeviceLog(asFile?: unknown): Promise<File | string> {
    const { file, path } = await fetchDeviceLog(this);
    return asFile ? file : path;
  }

  override dispose(): void {
    this.status.clear();
    this.operation.cancel();
    this.processManager.destroy();
    super.dispose();
  }
}
