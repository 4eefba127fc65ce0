import type { PurifierRecord } from '@/ext-framework/accessories/accessory-service';
import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import { purifierOf } from '@/ext-framework/accessories/purifier/purifier-record';
import type { DeviceLink } from '@/ext-framework/contract/ext';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { jobStages } from '@/ext-framework/contract/job-stages';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { ConnectionType, Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { resetFactory } from '@/ext-framework/core/base/reset-factory';
import { isCloudOnlyLink } from '@/ext-framework/core/checks/common-check-rules';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { doUntilEvents } from '@/ext-framework/core/reports/event-waiter';
import {
  type CloudMessage,
  handleSocketInfo,
  parseCloudMessage,
  parseLanReport,
} from '@/ext-framework/core/reports/machine-reports';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import { reportHalt } from '@/ext-framework/core/reports/work-reports';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import type {
  GuardedRequest,
  JobMachine,
  PageUpload,
} from '@/ext-framework/processing/controller/processing-ext';
import type { DeliveredFrame } from '@/ext-framework/processing/delivery/delivered-frame';
import { JobDelivery } from '@/ext-framework/processing/delivery/job-delivery';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import type { GenerateResult } from '@/gcode/context';
import type { WalkBorderParams } from '@/gcode/job/types';
import { startCommands } from '@/gcode/series/lr/head-tail';
import { mergeInfos } from '../api/answers';
import { installCalibrations, type LaserCalibrations } from '../calibration/install-calibrations';
import { laserRuns } from '../calibration/laser-runs';
import { LaserCamera } from '../camera/laser-camera';
import { rotaryStart } from '../canvas/canvas-plugins';
import { withCheckKeys, withDataChecks, withDeviceChecks } from '../checks/guard';
import { LaserDeviceControl } from '../control/laser-device-control';
import { answerPowerResume } from '../control/power-resume';
import { sabloMaxBaseDefinition } from '../definition/base-definition';
import type { LaserDefinition } from '../definition/laser-definition';
import { SabloMaxDeviceEvents } from '../events/device-events';
import { checkLaserFirmware, LaserFirmware, startLaserUpdate } from '../firmware/laser-firmware';
import { SabloMaxGcodeBuilder } from '../job/gcode-builder';
import { SabloMaxProcessManager } from '../job/process-manager';
import { SabloMaxProcessing } from '../job/processing';
import { SabloMaxProcessor } from '../job/processor';
import { showGapModal } from '../lid/show-gap-modal';
import type { MdModeManager } from '../safety-key/md-mode-manager';
import { describeMachine } from '../series/machine-info';
import { commonApp, uiApp } from '../settings/setting-pages';
import { downLoadConfig, getCalibJsonPath } from './calibration-files';
import { defaultDeviceInfo } from './device-defaults';
import {
  type CloudRecord,
  debugSetFirstCalibrationFlag,
  ensureSecondOffsetFlag,
  readDevice,
} from './device-reader';
import { LaserFlames } from './laser-flames';

/** The host's contexts, with the record of a model that derives from this one. */
export interface LaserContexts extends ExtContexts {
  config?: LaserDefinition;
}

/** How long the machine may take to report what it was told to do. */
const REPORT_MS = 10_000;

const linkChecks = withCheckKeys('connect');
const whenIdle = withCheckKeys('connect', 'isWorking');
const jobChecks = withDataChecks('process');
const restartChecks = withDeviceChecks('restartProcessing');
const processingChecks = withDeviceChecks('checkProcessing');
const updateChecks = withDeviceChecks('startFirmwareUpdate');

/** One laser of the series. Models derive from it with a record of their own and replace single parts. */
export class SabloMaxDevice extends LaserFlames implements JobMachine {
  declare gcodeBuilder: SabloMaxGcodeBuilder;
  declare firmware: LaserFirmware;
  override events: SabloMaxDeviceEvents = new SabloMaxDeviceEvents(this);
  override readonly control: LaserDeviceControl = new LaserDeviceControl(this);
  override readonly camera: LaserCamera = new LaserCamera(this);
  readonly delivery = new JobDelivery(this, {
    stop: 'cancelPrint',
    stopFrame: 'stopWalkBorder',
    pause: 'pausePrint',
    taskAtWork: () => this.realtimeTaskId,
    onHaltedByCloud: (halt) => reportHalt(this, halt),
  });
  processor: SabloMaxProcessor = new SabloMaxProcessor(this);
  override processManager: SabloMaxProcessManager;
  override minimizedProcessManager: MinimizedProcessManager = new MinimizedProcessManager(this);
  declare md?: MdModeManager;
  override commonApp = commonApp;
  override uiApp = uiApp;
  declare readonly redBlueCalibration: LaserCalibrations['redBlueCalibration'];
  declare readonly redBlueCalibrationV2: LaserCalibrations['redBlueCalibrationV2'];
  declare readonly focusCalibration: LaserCalibrations['focusCalibration'];
  declare readonly consistencyCalibration: LaserCalibrations['consistencyCalibration'];

  constructor({ config = sabloMaxBaseDefinition, ...contexts }: LaserContexts, platform: Platform) {
    super(config, contexts, platform, {
      processing: (ext) => new SabloMaxProcessing(ext as SabloMaxDevice),
      gcodeBuilder: (ext) => new SabloMaxGcodeBuilder(ext as SabloMaxDevice),
      firmware: (ext) => new LaserFirmware(ext),
      runs: (ext) => new MachineRuns(ext, laserRuns(ext as SabloMaxDevice)),
    });
    installAccessoryService(this);
    this.updateDeviceInfo(defaultDeviceInfo(this));
    this.processManager = new SabloMaxProcessManager(this);
    installCalibrations(this);
  }

  // What the machine tells when it is asked.

  override async init(link: DeviceLink, type: ConnectionType): Promise<{ info: LaserInfo }> {
    this.errorStatus = {};
    const answer = await super.init(link, type);
    this.overrideApis({
      // An interrupted job goes on with it, whichever the phone has shown last.
      setPowerResume: (send, { delivery }, request) =>
        answerPowerResume(this, () =>
          request?.params?.action === 'start' ? delivery.start(() => send!(request), '') : send!(request),
        ),
    });
    return answer;
  }

  override async initDeviceInfo(): Promise<LaserInfo> {
    const { device, statusReports } = this;
    const info = await readDevice(this);
    // What a connection answers after its end would pass for the state of the next one.
    if (this.device !== device) return info;
    // What the machine has reported meanwhile is newer than its answer.
    if (this.statusReports !== statusReports) delete info.currentStatus;
    // It may have begun another job while nobody was connected.
    else if (info.taskId && jobStages.includes(info.currentStatus ?? '')) this.realtimeTaskId = info.taskId;
    this.updateDeviceInfo(info);
    this.emitDeviceInfoUpdate();
    void this.getAccessories();
    return info;
  }

  /** Reads the temperature by which some models frame. */
  getBlueLaserNTC?(): Promise<unknown>;

  /** Adds to the machine's own record what pages ask for. */
  handleDeviceInfo(info: LaserInfo): LaserInfo {
    return info.deviceName ? describeMachine(info, String(this.config.firmwareContentId)) : info;
  }

  ensureSecondOffsetFlag(): Promise<boolean | undefined> {
    return ensureSecondOffsetFlag(this);
  }

  debugSetFirstCalibrationFlag(isNeeded: boolean): Promise<boolean | undefined> {
    return linkChecks.run(this, () => debugSetFirstCalibrationFlag(this, isNeeded));
  }

  /** Takes a record that the cloud has given to the host. */
  override updateMqttDeviceInfo({ deviceInfo = {}, configInfo }: CloudRecord): LaserInfo {
    this.logInfo('lr系列 updateMqttDeviceInfo');
    const version = deviceInfo.firmware?.package_version ?? '1.0.0';
    const contentId = String(this.config.firmwareContentId);
    const accessoriesFirmware = [{ contentId, contentVersion: version }];
    this.updateDeviceInfo({ ...deviceInfo, ...configInfo, accessoriesFirmware, version });
    return this.deviceInfo;
  }

  /** What is plugged in or open; a machine that only the cloud reaches does not tell. */
  async getAddonStatus(): Promise<LaserInfo> {
    if (isCloudOnlyLink(this)) {
      const { isLocalConnected, isCloudConnected } = this.connector!;
      this.logInfo('getAddonStatus:', { isLocalConnected, isCloudConnected });
      return {};
    }
    const { purifierInfo, gapStatus, machineLock } = this.apis!;
    const questions = [purifierInfo!, gapStatus!, machineLock!];
    return mergeInfos(await Promise.all(questions.map((ask) => ask<LaserInfo>())));
  }

  /** What was known stays when nobody can tell. */
  override async getAccessories(): Promise<PurifierRecord | null> {
    await this.accessories!.purifier.refreshAccessoryList();
    return purifierOf(this) ?? null;
  }

  getMachineLock(): Promise<LaserInfo> {
    return this.apis!.machineLock!();
  }

  downLoadConfig(shouldSkipExisting = true): Promise<void> {
    return downLoadConfig(this, shouldSkipExisting);
  }

  getCalibJsonPath(): Promise<string> {
    return getCalibJsonPath(this);
  }

  // What it reports by itself.

  deviceCmdParsing({ data }: { data?: DeviceReport }): void {
    if (!data) return;
    try {
      parseLanReport(this, data);
      this.accessories?.purifier.takeReport(data);
    } catch (error) {
      this.logError('Sablo max socket 数据返回异常', error);
    }
    this.md?.handleDeviceCmdParsing(data);
  }

  deviceMqttMsgParsing(message?: CloudMessage): void {
    this.logInfo('deviceMqttMsgParsing==>', message?.url);
    try {
      if (message) parseCloudMessage(this, message);
      if (message?.data) this.accessories?.purifier.takeReport(message.data);
    } catch (error) {
      this.logError('deviceMqttMsgParsing', error);
    }
  }

  /** Takes in the alarms that the machine has kept, without showing them again. */
  async getError(): Promise<void> {
    try {
      const { alarm } = await this.apis!.getError!<{ alarm?: DeviceReport[] }>();
      for (const report of alarm ?? []) handleSocketInfo(this, report, false);
    } catch (error) {
      this.logError('getError', error);
    }
  }

  // The job.

  uploadGCode(...args: Parameters<PageUpload>): Promise<unknown> {
    return this.processor.uploadGCode(...args);
  }
  cancelUploadGCode(): Promise<void> {
    return this.processManager.cancelUpload();
  }
  cancelProcessing(onAllowed: Parameters<GuardedRequest>[0]): Promise<unknown> {
    return onAllowed(() => this.processManager.cancel());
  }
  cancelProcessingCore(): Promise<void> {
    return this.delivery.cancel();
  }
  pauseProcessing(onAllowed: Parameters<GuardedRequest>[0]): Promise<unknown> {
    return onAllowed(() => this.processManager.pause());
  }
  pauseProcessingCore(): Promise<unknown> {
    const paused = { name: 'WORK_PAUSED', timeout: REPORT_MS } as const;
    return doUntilEvents(this, () => this.delivery.pause(), [paused]);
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
  startProcess(...args: Parameters<SabloMaxProcessor['startProcess']>) {
    return this.processor.startProcess(...args);
  }
  async mdStartProcess(): Promise<void> {
    await this.md?.startProcessForBridge();
  }
  writeProjectReportData(...args: Parameters<SabloMaxProcessor['writeProjectReportData']>) {
    return this.processor.writeProjectReportData(...args);
  }
  uploadProjectPackage(...args: Parameters<SabloMaxProcessor['uploadProjectPackage']>) {
    return this.processor.uploadProjectPackage(...args);
  }
  async getProcessAccessoriesGcode(): Promise<{ head: string; tail: string }> {
    const { head } = await this.getAccessoriesGcode();
    return { head: startCommands(this.id, head), tail: '' };
  }

  /** Of a job in the rotary attachment. */
  get centralAxis() {
    const centralAxisPosition = rotaryStart(this);
    return centralAxisPosition && { centralAxisPosition };
  }

  // Framing.

  override get frame(): DeliveredFrame<SabloMaxDevice> {
    return this.processor;
  }
  startWalkBorder(program: string): Promise<void> {
    return this.frame.start(program);
  }
  replaceWalkBorder(program: string): Promise<void> {
    return this.frame.replace(program);
  }
  updateWalkBorderGcode(program: string): void {
    this.processor.updateWalkBorderGcode(program);
  }
  stopWalkBorderInProcess(): Promise<void> {
    return this.processor.stopWalkBorderInProcess();
  }
  override stopWalkBorder(): Promise<void> {
    return this.frame.end();
  }
  /** The frame goes ahead of its job to machines that have a button for it. */
  override async generatePrograms(
    isFrameOnly: boolean,
    make: () => Promise<GenerateResult>,
  ): Promise<GenerateResult> {
    const { processor, programs } = this;
    await processor.beforeGenerate();
    processor.updateWalkBorderGcode('');
    const result = await super.generatePrograms(isFrameOnly, make);
    processor.updateWalkBorderGcode(await programs.read(result.border!));
    return result;
  }
  /** From the power that the user sets to the one that the laser needs. */
  mapPower(params: WalkBorderParams): WalkBorderParams {
    return { ...params, power: this.config.process.convertLightPower(params.power) };
  }

  /** Asks the user to close the lid; `gapBreak` says that it was opened while the machine worked. */
  showGapModal(gapBreak = false): void {
    showGapModal(this, gapBreak);
  }

  // Firmware.

  override checkFirmwareHasUpdate(): Promise<FirmwareCheckResult | null> {
    return checkLaserFirmware(this);
  }
  startFirmwareUpdate(): Promise<void> {
    return updateChecks.run(this, () => startLaserUpdate(this));
  }

  // What the machine must be at rest for.

  ensureIdle(): void {
    if (this.isInProcessing) raiseCommonError(CommonError.BUSY);
  }
  override ensureAccessoryUpgradeAllowed(): void {
    if (this.isSleep) raiseCommonError(CommonError.DEVICE_SLEEPING);
    this.ensureIdle();
  }
  /** A finished job is still shown by the machine. */
  get blocksResetFactoryOnFinishProcess(): boolean {
    return true;
  }
  async resetFactory(): Promise<true> {
    await resetFactory(this);
    this.clearDeviceInfo();
    return true;
  }
  clearDeviceInfo(): void {
    this.updateDeviceInfo({ thickness: undefined });
  }

  override dispose(): void {
    this.processManager.destroy();
    this.md?.destroy();
    this.control.dispose();
    super.dispose();
  }
}
