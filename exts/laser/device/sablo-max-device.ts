import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceLink } from '@/ext-framework/contract/ext';
import type { ConnectionType, Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import type { GuardedRequest, JobMachine } from '@/ext-framework/processing/controller/processing-ext';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import type { WalkBorderParams } from '@/gcode/job/types';
import { startCommands } from '@/gcode/series/lr/head-tail';
import { mergeInfos } from '../api/answers';
import { withCheckKeys, withDataChecks, withDeviceChecks } from '../checks/guard';
import { sabloMaxBaseDefinition } from '../definition/base-definition';
import type { LaserDefinition } from '../definition/laser-definition';
import { SabloMaxDeviceEvents } from '../events/device-events';
import { SabloMaxGcodeBuilder } from '../job/gcode-builder';
import { SabloMaxProcessManager } from '../job/process-manager';
import { SabloMaxProcessing } from '../job/processing';
import { SabloMaxProcessor } from '../job/processor';
import { type CloudMessage, parseCloudMessage } from '../reports/cloud-reports';
import { handleSocketInfo, parseLanReport } from '../reports/lan-reports';
import type { MdModeManager } from '../safety-key/md-mode-manager';
import { isFlammable } from '../series/flammability';
import { describeMachine } from '../series/machine-info';
import { downLoadConfig } from './calibration-files';
import { defaultDeviceInfo } from './device-defaults';
import { ensureSecondOffsetFlag, readDevice } from './device-reader';
import { doUntilEvents } from './event-waiter';
import { FlamePhotos } from './flame-photos';
import { LaserSettings } from './laser-settings';
import { resetFactory } from './reset-factory';

/** The host's contexts, with the record of a model that derives from this one. */
export interface LaserContexts extends ExtContexts {
  config?: LaserDefinition;
}

/** How long the machine may take to report what it was told to do. */
const REPORT_MS = 10_000;

const whenConnected = withCheckKeys('connect');
const whenIdle = withCheckKeys('connect', 'isWorking');
const jobChecks = withDataChecks('process');
const restartChecks = withDeviceChecks('restartProcessing');
const processingChecks = withDeviceChecks('checkProcessing');
const flameAlarmChecks = withDeviceChecks('openFlameAlarm');

/** One laser of the series. Models derive from it with a record of their own and replace single parts. */
export class SabloMaxDevice extends LaserSettings implements JobMachine {
  declare gcodeBuilder: SabloMaxGcodeBuilder;
  override events: SabloMaxDeviceEvents = new SabloMaxDeviceEvents(this);
  processor: SabloMaxProcessor = new SabloMaxProcessor(this);
  override processManager: SabloMaxProcessManager;
  override minimizedProcessManager: MinimizedProcessManager = new MinimizedProcessManager(this);
  declare md?: MdModeManager;
  private readonly flamePhotos = new FlamePhotos(this);

  constructor({ config = sabloMaxBaseDefinition, ...contexts }: LaserContexts, platform: Platform) {
    super(config, contexts, platform, {
      processing: (ext) => new SabloMaxProcessing(ext as SabloMaxDevice),
      gcodeBuilder: (ext) => new SabloMaxGcodeBuilder(ext as SabloMaxDevice),
    });
    this.deviceInfo = defaultDeviceInfo(this);
    this.processManager = new SabloMaxProcessManager(this);
  }

  // What the machine tells when it is asked.

  override async init(link: DeviceLink, type: ConnectionType): Promise<{ info: DeviceInfo }> {
    this.errorStatus = {};
    return super.init(link, type);
  }

  override async initDeviceInfo(): Promise<DeviceInfo> {
    const { device, statusReports } = this;
    const info = await readDevice(this);
    // What a connection answers after its end would pass for the state of the next one.
    if (this.device !== device) return info;
    // What the machine has reported meanwhile is newer than its answer.
    if (this.statusReports !== statusReports) delete info.currentStatus;
    this.deviceInfo = info;
    this.emitDeviceInfoUpdate();
    return info;
  }

  /** Reads the temperature by which some models frame. */
  getBlueLaserNTC?(): Promise<unknown>;

  /** Adds to the machine's own record what pages ask for. */
  handleDeviceInfo(info: DeviceInfo): DeviceInfo {
    return info.deviceName ? describeMachine(info, String(this.config.firmwareContentId)) : info;
  }

  ensureSecondOffsetFlag(): Promise<boolean | undefined> {
    return ensureSecondOffsetFlag(this);
  }

  /** What is plugged in or open; a machine that only the cloud reaches does not tell. */
  async getAddonStatus(): Promise<DeviceInfo> {
    if (isCloudOnlyLink(this)) return {};
    const { purifierInfo, gapStatus, machineLock } = this.apis!;
    const questions = [purifierInfo!, gapStatus!, machineLock!];
    return mergeInfos(await Promise.all(questions.map((ask) => ask<DeviceInfo>())));
  }

  getMachineLock(): Promise<DeviceInfo> {
    return this.apis!.machineLock!();
  }

  downLoadConfig(shouldSkipExisting = true): Promise<void> {
    return downLoadConfig(this, shouldSkipExisting);
  }

  // What it reports by itself.

  deviceCmdParsing({ data }: { data?: DeviceReport }): void {
    if (!data) return;
    try {
      parseLanReport(this, data);
    } catch (error) {
      this.logError('Sablo max socket 数据返回异常', error);
    }
    this.md?.handleDeviceCmdParsing(data);
  }

  deviceMqttMsgParsing(message?: CloudMessage): void {
    this.logInfo('deviceMqttMsgParsing==>', message?.url);
    try {
      if (message) parseCloudMessage(this, message);
    } catch (error) {
      this.logError('deviceMqttMsgParsing', error);
    }
  }

  /** Takes in the alarms that the machine has kept, without showing them again. */
  async getError(): Promise<void> {
    try {
      const { alarm = [] } = await this.apis!.getError!<{ alarm?: DeviceReport[] }>();
      for (const report of alarm) handleSocketInfo(this, report, false);
    } catch (error) {
      this.logError('getError', error);
    }
  }

  // The job. The requests of pages name the check that refuses them.

  uploadGCode(...args: Parameters<JobMachine['uploadGCode']>): Promise<unknown> {
    return this.processor.uploadGCode(...args);
  }
  cancelUploadGCode(): Promise<void> {
    return this.processor.cancelUploadGCode();
  }
  cancelProcessing(...args: Parameters<GuardedRequest>): Promise<unknown> {
    this.processor.withdraw();
    return whenConnected.runSoft(this, () => this.cancelProcessingCore(), ...args);
  }
  cancelProcessingCore(): Promise<void> {
    return this.processor.cancelProcessingCore();
  }
  pauseProcessing(...args: Parameters<GuardedRequest>): Promise<unknown> {
    return whenConnected.runSoft(this, () => this.pauseProcessingCore(), ...args);
  }
  pauseProcessingCore(): Promise<unknown> {
    const paused = { name: 'WORK_PAUSED', timeout: REPORT_MS } as const;
    return doUntilEvents(this, () => this.apis!.pausePrint!(), [paused]);
  }
  /** A paused job goes on by the machine's own button. */
  restartProcessing(...args: Parameters<GuardedRequest>): Promise<unknown> {
    return restartChecks.runSoft(this, async () => this.logInfo('点击继续加工'), ...args);
  }
  async checkProcessing(): Promise<void> {
    await processingChecks.run(this, () => undefined);
  }
  checkDeviceIdle(...args: Parameters<GuardedRequest>): Promise<unknown> {
    return whenIdle.runSoft(this, async () => true, ...args);
  }
  override intoProcessing(): Promise<void> {
    return jobChecks.run(this, () => super.intoProcessing());
  }
  override exportGcode(program: string): Promise<void> {
    return jobChecks.run(this, () => super.exportGcode(program));
  }
  override estimatedTime(): Promise<number> {
    return this.processor.estimatedTime();
  }
  getEstimatedTime(): Promise<number> {
    return this.estimatedTime();
  }
  correctionProcessingTime(): Promise<unknown> {
    return this.apis!.processing!();
  }
  uploadProjectPackage(...args: Parameters<SabloMaxProcessor['uploadProjectPackage']>) {
    return this.processor.uploadProjectPackage(...args);
  }
  async getProcessAccessoriesGcode(): Promise<{ head: string; tail: string }> {
    const { head } = await this.getAccessoriesGcode();
    return { head: startCommands(this.id, head), tail: '' };
  }

  // Framing.

  startWalkBorder(program: string): Promise<void> {
    return this.processor.startWalkBorder(program);
  }
  replaceWalkBorder(program: string): Promise<void> {
    return this.processor.replaceWalkBorder(program);
  }
  updateWalkBorderGcode(program: string): void {
    this.processor.updateWalkBorderGcode(program);
  }
  /** Also ends a frame that is still on its way. While the machine frames, its own report counts. */
  override async stopWalkBorder(): Promise<void> {
    const frame = this.processor.frames.cancel();
    const ends = (['WORK_FINISHED', 'WORK_STOPED'] as const).map((name) => ({ name, timeout: REPORT_MS }));
    await doUntilEvents(this, () => super.stopWalkBorder(), this.isFrame ? ends : []);
    await frame?.openOutcome;
  }
  /** From the power that the user sets to the one that the laser needs. */
  mapPower(params: WalkBorderParams): WalkBorderParams {
    return { ...params, power: this.config.process.convertLightPower(params.power) };
  }

  // Flames.

  override checkIsFlammability(): boolean {
    return isFlammable(this.dataParser?.elementsData ?? []);
  }
  override checkIsFlameAlarmOpen(): boolean {
    return Boolean(this.deviceInfo.flameAlarm);
  }
  override openFlameAlarm(): Promise<void> {
    return flameAlarmChecks.run(this, async () => {
      if (!(await this.updateDeviceConfigKV(this.flameAlarmOn))) raiseCommonError(CommonError.OPERATION_FAIL);
      this.message.success('app_v2_2.fire_detection_enabled');
    });
  }
  uploadFlames(): Promise<void> {
    return this.flamePhotos.upload();
  }
  /** The user has seen to the alarm; the machine takes its own notice away. */
  confirmAfterFlame(): void {
    this.deviceErrorManager.handleConfirmEvent();
    this.apis!.displayControl!({ data: { action: 'flameClear' } }).catch((error) =>
      this.logError('sendFlameClear error', error),
    );
  }
  continueProcessingAfterFlame(): void {
    this.confirmAfterFlame();
  }
  /** While the job burns on, alarm and notice stay. */
  async cancelProcessingAfterFlame(): Promise<void> {
    await this.processManager.cancelProcessing();
    this.confirmAfterFlame();
  }

  // What the machine must be at rest for.

  ensureIdle(): void {
    if (this.isInProcessing) raiseCommonError(CommonError.BUSY);
  }
  override ensureAccessoryUpgradeAllowed(): void {
    if (this.deviceInfo.currentStatus === 'SLEEP') raiseCommonError(CommonError.DEVICE_SLEEPING);
    this.ensureIdle();
  }
  /** A finished job is still shown by the machine. */
  get blocksResetFactoryOnFinishProcess(): boolean {
    return true;
  }
  resetFactory(): Promise<true> {
    return resetFactory(this);
  }

  override dispose(): void {
    this.processManager.destroy();
    this.md?.destroy();
    super.dispose();
  }
}
