import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import { purifierOf } from '@/ext-framework/accessories/purifier/purifier-record';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceAlarm } from '@/ext-framework/contract/ext-messages';
import type { Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { registerTrackPage } from '@/ext-framework/core/log/track-usage';
import type { CloudMessage } from '@/ext-framework/core/reports/machine-reports';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import type { CloudCopy } from '../api/answers';
import { calibrationMode, offerToEndCalibration } from '../calibration/calibration-mode';
import { FilmCalibrationController } from '../calibration/film-calibration-controller';
import type { FilmDefinition } from '../definition/film-definition';
import { FilmPrinterEvents } from '../events/device-events';
import type { FilmInfo } from '../film-info';
import type { FilmPrinter } from '../film-printer';
import { checkFilmFirmware, FilmPrinterFirmware, startFilmUpdate } from '../firmware/film-firmware';
import { FilmPrinterProcessing } from '../print/film-printer-processing';
import { FilmPrintProcessor } from '../print/print-processor';
import { FilmProcessManager } from '../process/film-process-manager';
import { readStatus, takeReport } from '../reports/report-routing';
import { FilmSocketHandler } from '../reports/socket-handler';
import { PrintProcessUtils } from '../rip-files/print-process-utils';
import { commonApp, DeviceSettings, FilmDebug } from '../settings/setting-pages';
import type { FilmOperation } from '../tables/operations';
import type { FilmTaskRecord } from '../task-list/film-task';
import { FilmTaskController } from '../task-list/film-task-controller';
import { ProcessingTaskBridge } from '../task-list/processing-task-bridge';
import { computeInkVolume } from './ink-estimate';
import { PrinterOrders } from './printer-orders';
import { updateRoasterInfo, updateWorkingInfo } from './readings';
import { usageOf } from './usage';
import { assertAwake } from './wake';

/** The host's contexts, with the record of the model. */
export interface FilmContexts extends ExtContexts {
  config: FilmDefinition;
}

/** What is known of a printer that nobody has heard of yet. */
const initialInfo: FilmInfo = {
  inkStatus: 'idle',
  isPVDevice: true,
  deviceBusy: false,
  isCompensation: false,
  hiddenAutoPurifyLevel: true,
  curStatus: 'P_IDLE',
  power: 0,
  cleaningState: { status: 'idle', totalSeconds: 0 },
};

/** One film printer. */
export class FilmPrinterExt extends PrinterOrders implements FilmPrinter {
  declare firmware: FilmPrinterFirmware;
  override events: FilmPrinterEvents = new FilmPrinterEvents(this);
  readonly calibration: FilmCalibrationController = new FilmCalibrationController(this);
  readonly socketHandler: FilmSocketHandler = new FilmSocketHandler(this);
  readonly processUtils: PrintProcessUtils = new PrintProcessUtils(this);
  readonly processor: FilmPrintProcessor = new FilmPrintProcessor(this);
  readonly taskController: FilmTaskController = new FilmTaskController(this);
  readonly processingTaskBridge: ProcessingTaskBridge = new ProcessingTaskBridge(this);
  override processManager: FilmProcessManager;
  override minimizedProcessManager: MinimizedProcessManager = new MinimizedProcessManager(this);
  /** Found out ahead of the native screens, which are told once. */
  private firstCalibration?: Promise<boolean>;
  override commonApp = commonApp;
  override uiApp = { DeviceSetting: DeviceSettings, Debug: FilmDebug };

  constructor({ config, ...contexts }: FilmContexts, platform: Platform) {
    super(config, contexts, platform, {
      firmware: (ext) => new FilmPrinterFirmware(ext),
      processing: (ext) => new FilmPrinterProcessing(ext as FilmPrinterExt),
      runs: (ext) => new MachineRuns(ext, { states: [calibrationMode(ext as FilmPrinterExt)] }),
    });
    installAccessoryService(this);
    this.updateDeviceInfo({ ...initialInfo });
    this.processManager = new FilmProcessManager(this);
  }

  // What it tells when it is asked.

  override async initDeviceInfo(): Promise<DeviceInfo> {
    // Nobody must take a printer at work for an idle one, not even for a moment.
    const [info] = await Promise.all([super.initDeviceInfo(), this.taskController.refreshRunningStatus()]);
    void this.getAccessories();
    void this.updateWorkingInfo();
    return info;
  }

  /** What was known stays when nobody can tell. */
  override async getAccessories() {
    await this.accessories!.purifier.refreshAccessoryList();
    return purifierOf(this) ?? null;
  }

  updateRoasterInfo(): Promise<void> {
    return updateRoasterInfo(this);
  }
  updateWorkingInfo(): Promise<void> {
    return updateWorkingInfo(this);
  }

  /** What the cloud last heard of it. */
  override updateMqttDeviceInfo({ deviceInfo, configInfo, statusInfo }: CloudCopy): void {
    const { curMode, tempHumidty } = statusInfo;
    this.updateDeviceInfo({
      ...deviceInfo,
      ...configInfo,
      ...(curMode && { curStatus: curMode.mode, subMode: curMode.subMode }),
      humity: tempHumidty?.humity,
      temp: tempHumidty?.temp,
      ...readStatus(statusInfo),
    });
  }

  // What it reports by itself.

  deviceCmdParsing(message?: CloudMessage): void {
    takeReport(this, message);
  }
  deviceMqttMsgParsing(message?: CloudMessage): void {
    takeReport(this, message);
  }
  handleDeviceAlarm(alarm: DeviceAlarm): void {
    this.emitExtMsg('ext:device:alarm', alarm);
  }

  // What the native screens ask. They get a refusal as a failure.

  protected override findBusyReason(operation: FilmOperation): string {
    const tip = this.getBusyTipsForAction(operation);
    if (tip) offerToEndCalibration(this);
    return tip;
  }

  /** How the calibration goes on comes as messages. */
  async startAutoCalibration(): Promise<void> {
    if (!this.connected) raiseCommonError(CommonError.DISCONNECTED);
    if (this.isCloudOnly) raiseCommonError(CommonError.CLOUD_ONLY);
    this.assertNotBusy('calibration');
    const { calibration } = this;
    await calibration.startAutoCalibrationForNative();
    await calibration.answered;
    const isRefused = calibration.calibrationAbort && this.reactiveData.calibErrorCode;
    if (isRefused) raiseCommonError(CommonError.OPERATION_FAIL);
  }
  async cancelCalibration(): Promise<void> {
    this.calibration.completePrintCalib('failed');
    if (!(await this.calibration.stopped)) raiseCommonError(CommonError.OPERATION_FAIL);
  }

  async checkFirstCalibration(): Promise<boolean> {
    if (!this.connected) return false;
    const { firstCalibration } = this;
    this.firstCalibration = undefined;
    return (await firstCalibration) || this.calibration.checkFirstCalibration();
  }

  override async resetFactory(): Promise<true> {
    if (!this.isDeviceDisconnected()) await assertAwake(this);
    return super.resetFactory();
  }

  // Its jobs.

  /** Those of all phones count. */
  async checkDeviceIsBusy(isShown = true): Promise<boolean> {
    const { printTasks = [] } = await this.taskController.getDeviceAllTasks();
    const isBusy = printTasks.some(({ status }) => status !== 'FINISHED');
    if (isBusy && isShown) this.message.warning('device.process.device_is_working');
    return isBusy;
  }
  hasDeviceProcessingTask(): Promise<boolean> {
    return this.checkDeviceIsBusy(false);
  }

  /** Of this phone's job. */
  protected override async readPrintingTime(): Promise<unknown> {
    const { clientId } = this;
    const { tasks, noTaskData } = await this.taskController.getDeviceTasks();
    if (noTaskData) throw new Error(`[${this.id}] correctionProcessingTime: 设备未返回任务列表`);
    const task = tasks.find(
      ({ clientId: owner, currentStatus }) =>
        owner === clientId && currentStatus !== 'WAIT_PRINT' && currentStatus !== 'CANCEL_PROCESS',
    );
    return task?.processingTime;
  }

  /** The tasks are kept here, not in the host's main view. */
  override async postMessageToMain<T = unknown>(name: string, payload?: unknown): Promise<T | undefined> {
    const { isKwsService, processingTaskBridge } = this;
    const isOwn = isKwsService && ProcessingTaskBridge.isGetProcessTaskInfoEvent(name, this);
    if (!isOwn) return super.postMessageToMain(name, payload);
    await processingTaskBridge.ingestProcessTaskInfoFromDevice(payload as FilmTaskRecord);
    return undefined;
  }

  // A print is no program, and its tasks are in a list of their own.
  override async generateProcessingTask(): Promise<void> {}
  override async killGcodeWorker(): Promise<void> {}

  // The pictures of the design that the page has drawn last.
  get previewImagePath(): string {
    return this.processUtils.previewImagePath;
  }
  get previewThumbImagePath(): string {
    return this.processUtils.previewThumbImagePath;
  }
  get previewColorStripPath(): string {
    return this.processUtils.previewColorStripPath;
  }
  get whiteLayerImagePath(): string {
    return this.processUtils.whiteLayerImagePath;
  }

  computeInkVolume(): Promise<void> {
    return computeInkVolume(this);
  }

  // Firmware.

  override checkFirmwareHasUpdate() {
    return checkFilmFirmware(this);
  }
  startFirmwareUpdate(): Promise<void> {
    return startFilmUpdate(this);
  }
  override ensureAccessoryUpgradeAllowed(): void {
    this.assertNotBusy('upgrade');
  }
  override async checkFirmwareShouldUpdate(isManual = false, isDelayed = false): Promise<unknown> {
    const result = await super.checkFirmwareShouldUpdate(isManual, isDelayed);
    const isWanted = !this.isKwsService || this.config.looksForFirstCalibration;
    if (isWanted && this.connected) this.firstCalibration = this.checkFirstCalibration();
    return result;
  }

  override dispose(): void {
    this.taskController.stopTaskLoop();
    this.processManager.destroy();
    super.dispose();
  }

  override exportLog(): Promise<void> {
    return super.exportLog(this.config.logName);
  }
  updateGtmDeviceInfo(): void {
    registerTrackPage({ deviceInfo: usageOf(this) });
  }
}
