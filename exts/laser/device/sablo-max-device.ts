import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { DeviceLink } from '@/ext-framework/contract/ext';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';
import { endStages, jobStages, LONGEST_REST_MS } from '@/ext-framework/contract/job-stages';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { ConnectionType, Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { resetFactory } from '@/ext-framework/core/base/reset-factory';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { machineFolder } from '@/ext-framework/core/files/machine-folder';
import { isProcessingState } from '@/ext-framework/core/job/processing-state';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import { type CloudMessage, handleSocketInfo } from '@/ext-framework/core/reports/machine-reports';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import { ModeDataMap } from '@/ext-framework/core/state/mode-data-map';
import { defaultPageViewConfig } from '@/ext-framework/core/state/ui-state';
import type { JobMachine } from '@/ext-framework/processing/controller/processing-ext';
import { JobDelivery } from '@/ext-framework/processing/delivery/job-delivery';
import { isSeenToEnd, isSeenToPause } from '@/ext-framework/processing/delivery/seen-end';
import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import { commonApp } from '@/ext-framework/widgets/settings-page/common-app';
import type { GenerateResult } from '@/gcode/context';
import type { WalkBorderParams } from '@/gcode/job/types';
import { startCommands } from '@/gcode/series/lr/head-tail';
import { installCalibrations, type LaserCalibrations } from '../calibration/install-calibrations';
import { laserRuns } from '../calibration/laser-runs';
import { LaserCamera } from '../camera/laser-camera';
import { rotaryStart } from '../canvas/canvas-plugins';
import { laserCheckCodes } from '../checks/check-keys';
import { type LaserChecker, sabloMaxChecker } from '../checks/checker';
import { withDeviceChecks } from '../checks/guard';
import { endWithMachine } from '../control/end-with-machine';
import { JobHeight } from '../control/job-height';
import { LaserDeviceControl } from '../control/laser-device-control';
import { PowerFailure } from '../control/power-failure';
import { sabloMaxBaseDefinition, sabloMaxPictures } from '../definition/base-definition';
import type { LaserDefinition } from '../definition/laser-definition';
import {
  deviceDataValues,
  elementDataValues,
  processingModes,
  processingTypes,
} from '../definition/parameters';
import type { ResourceFile } from '../definition/resource-path';
import { SabloMaxDeviceEvents } from '../events/device-events';
import { checkLaserFirmware, LaserFirmware, startLaserUpdate } from '../firmware/laser-firmware';
import { Flames } from '../flames/flames';
import { isFlammable } from '../flames/flammability';
import { SabloMaxGcodeBuilder } from '../job/gcode-builder';
import { showJobDoneTip } from '../job/job-done-tip';
import { JobUsage } from '../job/job-usage';
import { SabloMaxProcessManager } from '../job/process-manager';
import { SabloMaxProcessing } from '../job/processing';
import { SabloMaxProcessor } from '../job/processor';
import { showGapModal } from '../lid/show-gap-modal';
import { laserMessages } from '../messages/laser-messages';
import type { LaserPictures } from '../pictures/pictures';
import { takeCloudMessage, takeKeptAlarms, takeLanReport } from '../reports/take-reports';
import { convertingLight, convertLightFromeConfig } from '../series/fill-light';
import { describeMachine } from '../series/machine-info';
import { LaserSettings } from '../settings/laser-settings';
import { uiApp } from '../settings/setting-pages';
import { CalibrationFiles } from './calibration-files';
import { defaultDeviceInfo } from './device-defaults';
import { DeviceReader } from './device-reader';
import { LaserCalls } from './laser-calls';

/** The host's contexts, with the record of a model that derives from this one. */
export interface LaserContexts extends ExtContexts {
  config?: LaserDefinition;
}

/** The faults that alarms have reported since the machine was connected. */
interface ErrorStatus {
  uAxisAbnormality?: boolean;
  zAxisAbnormality?: boolean;
  boardFan?: boolean;
  redLaserOverheated?: boolean;
  blueLaserAbnormality?: boolean;
  uvLaserAbnormality?: boolean;
  uvLaserTempHigh?: boolean;
  boardFanInstall?: boolean;
}

const updateChecks = withDeviceChecks('startFirmwareUpdate');

/** One laser of the series. Models derive from it with a record of their own and replace single parts. */
export class SabloMaxDevice extends LaserCalls implements JobMachine {
  declare config: LaserDefinition;
  override lang = laserMessages;
  override commonApp = commonApp;
  override uiApp = uiApp;
  override pageViewConfig = {
    ...defaultPageViewConfig(),
    isProcessBtnEnabledDependsOnWalkBorder: false,
    isShowBackUp: true,
    processCompleteHandler: () => showJobDoneTip(this),
  };
  override processingModes = processingModes;
  override processingTypes = processingTypes;
  override deviceDataValues = deviceDataValues;
  override elementDataValues = elementDataValues;
  override customData = new ModeDataMap();

  // What is known of the machine and its job, beside `deviceInfo`.
  errorStatus: ErrorStatus = {};
  /** The faults of the last connection on which the machine has told them, and those reported since. */
  knownFaults?: ErrorStatus;
  /** Counts how often the machine has reported its state. */
  statusReports = 0;
  isWarmingAhead = false;
  private reportedTaskId = '';
  /** When the user was last told that the photo of the bed no longer fits. */
  photoOfferedAt = Number.NEGATIVE_INFINITY;
  hasRelief = false;
  noRoute = false;

  // Its parts.
  checker: LaserChecker = sabloMaxChecker;
  readonly reader = new DeviceReader(this);
  readonly calibrationFiles = new CalibrationFiles(this);
  /** The light conversions with the model's own mapping. */
  readonly utils = {
    convertingLight: (value: unknown, fromDevice = false) =>
      convertingLight(value, fromDevice, this.config.fillLightPercentMapping),
    convertLightFromeConfig: <T extends LaserInfo>(config: T) =>
      convertLightFromeConfig(config, this.config.fillLightPercentMapping),
  };
  readonly deviceSettings = new LaserSettings(this);
  readonly flames = new Flames(this);
  readonly jobUsage = new JobUsage(this);
  declare gcodeBuilder: SabloMaxGcodeBuilder;
  declare firmware: LaserFirmware;
  override events: SabloMaxDeviceEvents = new SabloMaxDeviceEvents(this);
  readonly control: LaserDeviceControl = new LaserDeviceControl(this);
  readonly jobHeight = new JobHeight(this);
  readonly camera: LaserCamera = new LaserCamera(this);
  readonly powerFailure = new PowerFailure(this);
  readonly delivery: JobDelivery = new JobDelivery(this, {
    stop: 'cancelPrint',
    stopFrame: 'stopWalkBorder',
    pause: 'pausePrint',
    isStopped: () => isSeenToEnd(this),
    isPaused: (hasReported) => isSeenToPause(this, hasReported),
    taskAtWork: () => this.realtimeTaskId,
  });
  processor: SabloMaxProcessor = new SabloMaxProcessor(this);
  override processManager: SabloMaxProcessManager;
  override minimizedProcessManager: MinimizedProcessManager = new MinimizedProcessManager(this);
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

  // The model.

  get subType(): '001' | '004' {
    return '004';
  }
  get res(): LaserPictures {
    return sabloMaxPictures;
  }
  override get seriesCheckCodeMap(): Readonly<Record<string, string>> {
    return laserCheckCodes;
  }
  /** A finished job also prevents a reset, as the machine still shows it. */
  get blocksResetFactoryOnFinishProcess(): boolean {
    return true;
  }
  /** Converts the power that the user has set into the one that the laser needs. */
  mapPower(params: WalkBorderParams): WalkBorderParams {
    return { ...params, power: this.config.process.convertLightPower(params.power) };
  }
  /** Reads the temperature on which the frames of some models depend. */
  getBlueLaserNTC?(): Promise<unknown>;

  // This machine.

  /** The machine's own files, relative to the app data folder. */
  get snResourcePath(): Readonly<Record<ResourceFile, string>> {
    const folder = machineFolder(this);
    const paths = Object.entries(this.config.resourcePath).map(([key, name]) => [key, `${folder}/${name}`]);
    return Object.fromEntries(paths);
  }
  /** The machine has the cheaper camera. */
  get isCostReduction(): boolean {
    return this.deviceInfo.cameraType === 1;
  }
  /** Photos of the bed are taken at half their size. */
  get needHalfResolution(): boolean {
    return !this.isCostReduction && Boolean(this.config.halvesPhotos);
  }

  // The machine's state.

  /** A job is prepared, running or paused. */
  get isInGrave(): boolean {
    return isProcessingState(this);
  }
  get isFrame(): boolean {
    const { currentStatus } = this.deviceInfo;
    return currentStatus === 'FRAME_READY' || currentStatus === 'FRAME_WORKING';
  }
  get isSleep(): boolean {
    return this.deviceInfo.currentStatus === 'SLEEP';
  }
  override get isInProcessing(): boolean {
    return this.isInGrave || this.isFrame;
  }
  /** The job that the machine last reported. */
  get realtimeTaskId(): string {
    return this.reportedTaskId;
  }
  set realtimeTaskId(taskId: unknown) {
    this.reportedTaskId = typeof taskId === 'string' ? taskId.trim() : '';
  }

  // What the machine answers when it is asked.

  override async init(link: DeviceLink, type: ConnectionType): Promise<{ info: LaserInfo }> {
    this.errorStatus = {};
    const answer = await super.init(link, type);
    this.overrideApis({
      // With this, the interrupted job goes on, whichever job the phone has shown last.
      setPowerResume: async (send, { delivery }, request) => {
        if (request?.params?.action !== 'start') return this.powerFailure.giveUp(() => send!(request));
        const resume = () => {
          delivery.noteResume();
          return send!(request);
        };
        const answer = await this.powerFailure.goOn((check) => delivery.start(resume, { taskId: '', check }));
        void this.accessories?.purifier.jobGear.followResumedJob();
        return answer;
      },
    });
    return answer;
  }

  override async initDeviceInfo(): Promise<LaserInfo> {
    const { device, statusReports } = this;
    const info = await this.reader.read();
    // The old connection has ended meanwhile: its answer must not pass for the state of the next one.
    if (this.device !== device) return info;
    // What the machine has reported meanwhile is newer than its answer.
    if (this.statusReports !== statusReports) delete info.currentStatus;
    else if (!info.currentStatus && this.isInProcessing) {
      // In some modes the machine doesn't tell the state of its job. While it starts up, it has none.
      delete info.currentStatus;
      this.emit('STATE_DOUBTED', LONGEST_REST_MS);
    }
    // While nobody was connected, the machine may have begun another job.
    else if (info.taskId && jobStages.includes(info.currentStatus ?? '')) this.realtimeTaskId = info.taskId;
    // The last job has ended without a report.
    else if (endStages.includes(info.currentStatus ?? '')) this.realtimeTaskId = '';
    this.updateDeviceInfo(info);
    this.emitDeviceInfoUpdate();
    void this.accessories?.purifier.lookForAccessories();
    return info;
  }

  override onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void {
    const wasLocal = Boolean(this.deviceInfo.localConnected);
    super.onConnectStatusChange(localConnected, cloudConnected);
    if (localConnected === wasLocal || !this.connected) return;
    // After a short loss of power, only the LAN may have been lost, and a fault may be mended. And if the machine saw a
    // flame while the phone slept and changed its network, that was reported on neither connection.
    void this.getError();
    if (!localConnected) return;
    // Through the cloud alone, the machine sends no files, and doesn't tell what is open or plugged in.
    this.calibrationFiles.renew();
    askTogether(this, () => this.getAddonStatus()).catch((error) => this.logError('getAddonStatus', error));
    void this.reader.renewHeight();
  }

  /** Also for a key that was put back without a report. */
  override updateDeviceInfo(info: LaserInfo): void {
    super.updateDeviceInfo(info);
    if (info.UsbKeyLockStatus) this.deviceErrorManager.withdrawError('MACHINE_LOCK');
  }

  /** Adds to the machine's own record what pages ask for. */
  handleDeviceInfo(info: LaserInfo): LaserInfo {
    return info.deviceName ? describeMachine(info, String(this.config.firmwareContentId)) : info;
  }

  // What the machine reports by itself.

  deviceCmdParsing({ data }: { data?: DeviceReport }): void {
    if (data) takeLanReport(this, data);
  }
  deviceMqttMsgParsing(message?: CloudMessage): void {
    takeCloudMessage(this, message);
  }
  handleSocketInfo(report: DeviceReport, shouldRaise = true): void {
    handleSocketInfo(this, report, shouldRaise);
  }
  getError(): Promise<void> {
    return takeKeptAlarms(this);
  }

  /** A machine that was moved, or has seen a flame, stops by itself. Its alarm asks the user to start again. */
  override onReceiveError(error: DeviceException): void {
    if (error.code === 'GYRO_SENSOR' || error.isProcessAutoStopped) endWithMachine(this);
    super.onReceiveError(error);
  }

  // The job.

  override checkIsFlammability(): boolean {
    return isFlammable(this.programs.design?.elementsData ?? []);
  }
  override checkIsFlameAlarmOpen(): boolean {
    return Boolean(this.deviceInfo.flameAlarm);
  }
  override renewSettings(): Promise<void> {
    return this.reader.renewSettings();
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
  calibrationFor(design: JobDesign): string {
    return this.gcodeBuilder.calibrationFor(design);
  }
  /** Of the job that is timed: the prepared one, also while another one runs. */
  get workingType(): number {
    const { prepared, sent } = this.programs;
    return (prepared ?? sent)?.design?.workingType ?? 0;
  }

  /** Machines with a button for frames get the frame before its job. */
  override async generatePrograms(
    isFrameOnly: boolean,
    make: () => Promise<GenerateResult>,
  ): Promise<GenerateResult> {
    const { processor, programs } = this;
    this.firstAnswers.assertComplete();
    await processor.beforeGenerate();
    processor.updateWalkBorderGcode('');
    const result = await super.generatePrograms(isFrameOnly, make);
    processor.updateWalkBorderGcode(await programs.read(result.border!));
    return result;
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

  // For these the machine must be idle.

  ensureIdle(): void {
    if (this.isInUse) raiseCommonError(CommonError.BUSY);
  }
  override ensureAccessoryUpgradeAllowed(): void {
    if (this.isSleep) raiseCommonError(CommonError.DEVICE_SLEEPING);
    this.ensureIdle();
  }
  async resetFactory(): Promise<true> {
    // The cloud may have lost the report that another phone's job has begun.
    await this.delivery.hearState();
    await resetFactory(this);
    this.reader.forgetAlignment();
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
