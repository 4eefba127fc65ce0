import { failureText } from '@/common/failure-text';
import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import { dueStages } from '@/ext-framework/contract/job-stages';
import type { Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import type { GuardedRequest, JobMachine } from '@/ext-framework/processing/controller/processing-ext';
import { JobDelivery } from '@/ext-framework/processing/delivery/job-delivery';
import { parseReportFrame } from '../../LR310/reports';
import { actionGuards, type CheckAnswers, processGuards } from '../checks/guards';
import { type FennowDefinition, fennowMaxDefinition } from '../definition';
import { deviceErrorKeys, deviceExceptions, reportKey } from '../device-errors';
import { isLaserHeadCode } from '../heads/head-table';
import { FennowJob } from '../job/fennow-job';
import { FennowMaxGcodeBuilder } from '../job/gcode-builder';
import { FennowMaxProcessing } from '../job/processing';
import { FennowMaxProcessor, type UploadOptions } from '../job/processor';
import { FennowMaxWalkBorder } from '../job/walk-border';
import { FennowMaxEvents } from '../reports/device-events';
import { FennowMaxCmdHandler } from '../reports/report-handler';
import { commonApp, uiApp } from '../settings/setting-pages';
import { reportStateMap } from '../states';
import { FennowJobs } from './fennow-jobs';

/** The old protocol tells the versions of the machine and its accessories in one list. */
export class FennowMaxFirmware extends FirmwareService {
  override useMultiPackages = true;

  override async getCurrentFirmwareVersion(): Promise<string | undefined> {
    const version = (await super.getCurrentFirmwareVersion()) as unknown;
    return Array.isArray(version) ? version[0]?.contentVersion : (version as string | undefined);
  }
}

type GuardedCall = Parameters<GuardedRequest>;

/** One Fennow Max: a machine whose laser head can be exchanged. */
export class FennowMaxExt extends FennowJobs implements JobMachine {
  declare gcodeBuilder: FennowMaxGcodeBuilder;
  declare processing: FennowMaxProcessing;
  declare firmware: FennowMaxFirmware;
  declare md?: undefined;
  override events: FennowMaxEvents = new FennowMaxEvents(this);
  override commonApp = commonApp;
  override uiApp = uiApp;
  readonly deviceCmdHandler = new FennowMaxCmdHandler(this);
  readonly delivery = new JobDelivery(this, {
    stop: 'cancelPrint',
    pause: 'pausePrint',
    taskAtWork: () => this.reportedTaskId,
    // The machine tells of a frame as of a job, but names no task.
    isFraming: () => !this.reportedTaskId && dueStages.includes(this.deviceInfo.currentStatus ?? ''),
  });
  private readonly ownJob = new FennowJob(this);
  readonly processor = new FennowMaxProcessor(this);
  readonly walkBorder = new FennowMaxWalkBorder(this);
  /** The job was cancelled since the last upload. */
  hasCancelProcess = false;
  get walkBorderData() {
    return this.walkBorder.data;
  }
  /** What runs is a frame. */
  isWalkBorder = false;
  /** The next end that the machine reports is that of a cancel. */
  isStopRequested = false;

  constructor(contexts: ExtContexts, platform: Platform) {
    super(fennowMaxDefinition, contexts, platform, {
      processing: (ext) => new FennowMaxProcessing(ext as FennowMaxExt),
      gcodeBuilder: (ext) => new FennowMaxGcodeBuilder(ext as FennowMaxExt),
      firmware: (ext) => new FennowMaxFirmware(ext),
    });
    installAccessoryService(this);
    this.updateDeviceInfo({ shouldShowGuide: true, fmUpdateStatus: { ...this.firmware.run.status } });
  }

  static getConfig(): FennowDefinition {
    return fennowMaxDefinition;
  }

  // What the machine tells by itself.

  deviceCmdParsing(frame: unknown): void {
    const report = parseReportFrame(frame, Date.now());
    if (!report) return;
    const { module, type, info } = report.data;
    const key = reportKey(module, type, info);
    this.accessories?.purifier.takeReport(report.data);
    this.deviceCmdHandler.handleSocketMessage(module, type, info ?? '', key, deviceExceptions[key]);
  }

  deviceMqttMsgParsing(message?: { data?: unknown }): void {
    if (!message?.data) return;
    try {
      this.deviceCmdParsing(message);
    } catch (error) {
      this.logError('deviceMqttMsgParsing', failureText(error));
    }
  }

  checkHeadError(headCode: number): void {
    if (!isLaserHeadCode(headCode)) return;
    const [module, type] = deviceErrorKeys.Qx_laser_eeppom!.split('.');
    this.deviceCmdParsing({ module, type });
  }

  override onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void {
    const wasLocal = this.deviceInfo.localConnected;
    super.onConnectStatusChange(localConnected, cloudConnected);
    if (localConnected && !wasLocal && this.apis) void this.refreshHardwareStateFromLocal();
  }

  /** The other road may have lost reports. */
  async refreshHardwareStateFromLocal(): Promise<void> {
    await this.updateConnectInfo();
    await this.getHeadType({ checkHeadError: false });
    this.updateBoardInfo();
  }

  /** A machine without a process manager tells its job by its state alone, so that follows every report. */
  handleProcessingStatusChange(type: string): void {
    let state = reportStateMap[type];
    if (state === 'BEFORE_START') this.isStopRequested = false;
    if (state === 'CANCEL_PROCESS') {
      this.hasCancelProcess = true;
      this.isStopRequested = true;
    }
    if (state === 'CANCEL_PROCESS' || state === 'FINISH_PROCESS') this.noteTask('');
    // Only the machine's own word closes the sheet of a frame that could not be stopped.
    if (state === 'CANCEL_PROCESS') this.updateReactiveData('walkBorder.visible', false);
    if (state === 'FINISH_PROCESS' && this.isStopRequested) {
      this.isStopRequested = false;
      this.updateReactiveData('walkBorder.visible', false);
      if (this.isWalkBorder) {
        this.endFrame();
        return;
      }
      state = 'CANCEL_PROCESS';
    }
    if (state === 'FINISH_PROCESS') this.onWorkFinished();
    if (!state) return;
    this.updateCurrentStatus(state);
    this.updateReactiveData('processing.stepId', state);
    this.executeCmdResolveMap(state);
  }

  private endFrame(): void {
    this.isWalkBorder = false;
    this.walkBorder.confirmEnd().catch((error) => this.logError('the frame goes on', failureText(error)));
  }

  /** Older firmware frames one round at a time. */
  private onWorkFinished(): void {
    if (this.isWalkBorder) {
      this.walkBorder.repeat().catch((error) => {
        this.updateReactiveData('walkBorder.visible', false);
        this.logError('the frame is not repeated', failureText(error));
      });
    } else {
      this.updateTaskFinish();
      this.reportWhenWorkFinished();
    }
  }

  reportWhenWorkFinished(): void {
    this.logInfo('work finished', this.deviceInfo.taskId);
  }

  // The job. No check keeps a cancel or the end of a frame from the machine.

  override get job(): FennowJob {
    return this.ownJob;
  }
  uploadGCode(
    onPass: (transfer: () => Promise<true>) => unknown,
    onFail: (key: string) => unknown,
    options?: UploadOptions,
  ): Promise<unknown> {
    const ordered = this.orders.begin('job');
    const send = (job?: UploadOptions) =>
      this.processor.uploadGCode({ ...job, upload: this.delivery.beginJob(ordered) });
    return actionGuards.uploadGCodeProcess.runSoft(this, send, onPass, onFail, options);
  }
  checkDataBeforeProcess = (answers: CheckAnswers = {}) =>
    actionGuards.uploadGCode.run(this, (_: CheckAnswers) => undefined, answers);
  pauseProcessing(...args: GuardedCall): Promise<unknown> {
    return actionGuards.pauseProcessing.runSoft(this, () => this.job.pause(), ...args);
  }
  /** A paused job goes on by the machine's own button. */
  restartProcessing(...args: GuardedCall): Promise<unknown> {
    const pass = async () => this.logInfo('restartProcessing: the checks have passed');
    return actionGuards.continueProcess.runSoft(this, pass, ...args);
  }
  async uploadGcodeByHTTP(gcode: string, toolType: string): Promise<unknown> {
    const upload = this.delivery.beginJob(this.orders.begin('job'));
    const { signal } = upload;
    await this.apis!.setToolType!({ params: { type: toolType } });
    upload.throwIfCancelled();
    const params = { gcodeType: 'txt', operate: 'normal' };
    return this.delivery.transferJob(upload, '', (onOrder) =>
      this.apis!.uploadGcode!({ data: gcode, params, signal, onOrder }),
    );
  }

  // Its pages.

  override intoProcessing(): Promise<void> {
    return processGuards.process.run(this, () => super.intoProcessing());
  }
  // Framing.

  override get frame(): FennowMaxWalkBorder {
    return this.walkBorder;
  }
  startWalkBorder(gcode: string): Promise<void> {
    return this.frame.start(gcode);
  }
  override stopWalkBorder(): Promise<void> {
    return this.frame.end();
  }
  changeWalkBorderModal(isVisible: boolean): void {
    this.updateReactiveData('walkBorder.tipModalVisible', isVisible);
    this.emit('UPDATE_WALK_BORDER_TIP_MODAL_VISIBLE', isVisible);
  }

  // Firmware, homing and reset.

  override checkFirmwareShouldUpdate(isManual = false, isDelayed = false): Promise<unknown> {
    return actionGuards.updateFireWare.run(this, () => super.checkFirmwareShouldUpdate(isManual, isDelayed));
  }
  checkBeforeStartFirmwareUpdate = () => actionGuards.firmwareUpdate.run(this, () => undefined);
  /** Answers once the update has begun; how it goes stands in `fmUpdateStatus`. */
  async startFirmwareUpdate(): Promise<void> {
    if (this.firmware.lock.isHeld) throw { code: 2, message: 'Failed to start upgrade' };
    void this.firmware.run.start();
  }

  ensureIdle(): void {
    if (this.isInProcessing) raiseCommonError(CommonError.BUSY);
  }
  override ensureAccessoryUpgradeAllowed(): void {
    this.ensureIdle();
  }
  async resetFactory(): Promise<true> {
    this.ensureIdle();
    const reset = this.apis?.resetFactory;
    if (!reset) this.logError('resetFactory: the machine does not know it');
    try {
      await reset!();
    } catch (error) {
      this.logError('resetFactory', failureText(error));
      raiseCommonError(CommonError.RESET_FAIL);
    }
    this.clearDeviceInfo();
    this.device?.closeConnect();
    return true;
  }
  clearDeviceInfo(): void {
    this.updateDeviceInfo({ thickness: undefined });
  }

  resetHome(): Promise<void> {
    return actionGuards.resetHome.run(this, async () => {
      this.updateDeviceInfo({ loadingResetHomeButton: true });
      try {
        await this.apis!.resetOrigin!();
      } catch (error) {
        this.logError('resetHome', failureText(error));
        this.updateDeviceInfo({ loadingResetHomeButton: false });
        throw error;
      }
    });
  }

  // Accessories and the log.

  async getAccessoriesHeadCmd(): Promise<string> {
    return (await this.getAccessoriesGcode()).head;
  }
  override exportLog(fileName = 'Orvel_fennowmax_log.gz'): Promise<void> {
    return super.exportLog(fileName);
  }
  override async getDeviceLog(onProgress?: (fraction: number) => void): Promise<File> {
    const log = await super.getDeviceLog(onProgress);
    return new File([log], 'Orvel_fennowmax_log.tar.gz', { type: 'application/gzip' });
  }
}
