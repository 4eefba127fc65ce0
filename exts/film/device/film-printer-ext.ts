import type { PlainRecord } from '@/common/records';
import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { DeviceAlarm } from '@/ext-framework/contract/ext-messages';
import type { Platform } from '@/ext-framework/contract/platform';
import { drawnPrintOf } from '@/ext-framework/contract/prepared-files';
import type { DeviceFormValues } from '@/ext-framework/contract/project-data';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import type { SettingsForm } from '@/ext-framework/core/base/write-settings';
import { registerTrackPage } from '@/ext-framework/core/log/track-usage';
import { pageTextOf } from '@/ext-framework/core/messages/native-warning';
import type { CloudMessage } from '@/ext-framework/core/reports/machine-reports';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import type { PathValues } from '@/ext-framework/core/state/path-store';
import { mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import { commonApp } from '@/ext-framework/widgets/settings-page/common-app';
import { PrinterExt } from '../../printer-core/printer-ext';
import { type CloudCopy, type PrinterRecord, readPrinter } from '../api/answers';
import type { FilmApis } from '../api/requests';
import { calibrationMode, offerToEndCalibration } from '../calibration/calibration-mode';
import { FilmCalibrationController } from '../calibration/film-calibration-controller';
import { NativeCalibration } from '../calibration/native-calibration';
import { debugFormValues } from '../debug/form-values';
import type { FilmDefinition } from '../definition/film-definition';
import { FilmPrinterEvents } from '../events/device-events';
import {
  type FilmInfo,
  hasFilmInWork,
  initialInfo,
  isBakingOnly,
  isMovingOrHot,
  isPrinting,
} from '../film-info';
import type { AvailabilityOptions, FilmPrinter } from '../film-printer';
import { checkFilmFirmware, FilmPrinterFirmware, startFilmUpdate } from '../firmware/film-firmware';
import { filmMessages } from '../messages/film-messages';
import { type FilmPictures, pv210DarkRes, pv210LightRes } from '../pictures/film-pictures';
import { FilmPrinterProcessing } from '../print/film-printer-processing';
import { FilmPrintProcessor } from '../print/print-processor';
import { FilmProcessManager } from '../process/film-process-manager';
import { readCloudFields, takeReport } from '../reports/report-routing';
import { FilmSocketHandler } from '../reports/socket-handler';
import { PrintProcessUtils } from '../rip-files/print-process-utils';
import { DeviceSettings, FilmDebug } from '../settings/setting-pages';
import type { FilmBusyState } from '../tables/busy-states';
import { FilmDeviceStatus } from '../tables/device-status';
import type { FilmOperation } from '../tables/operations';
import {
  filmDefaultPrintParams,
  filmElementDataValues,
  filmProcessingModes,
  filmProcessingTypes,
} from '../tables/print-defaults';
import { forgottenWithLan } from '../task-list/device-status';
import type { FilmTaskRecord } from '../task-list/film-task';
import { FilmTaskController } from '../task-list/film-task-controller';
import { offerToEndLeft, readPrintingTime } from '../task-list/printer-queue';
import { ProcessingTaskBridge } from '../task-list/processing-task-bridge';
import { isAtPrinter } from '../task-list/reconcile';
import { Availability, isResting } from './availability';
import { readClientId } from './client-id';
import { filmFeed, powderFlow } from './drive';
import { HeadCare } from './head-care';
import { computeInkVolume } from './ink-estimate';
import { PrinterMotion } from './motion';
import { Peripherals } from './peripherals';
import { updateRoasterInfo, updateWorkingInfo } from './readings';
import { assertAwake, Standby } from './standby';
import { usageOf } from './usage';

/** The host's contexts, with the record of the model. */
interface FilmContexts extends ExtContexts {
  config: FilmDefinition;
}

const borrowedStates = (ext: FilmPrinterExt) => [calibrationMode(ext), filmFeed(ext), powderFlow(ext)];

/** One film printer. Its abilities are in its parts; callers from outside find all of them here. */
export class FilmPrinterExt extends PrinterExt<FilmInfo, FilmOperation> implements FilmPrinter {
  declare config: FilmDefinition;
  declare apis: FilmApis | null;
  declare firmware: FilmPrinterFirmware;
  override lang = mergeCatalogues(sharedMessages, filmMessages);
  readonly noRoute = true;
  readonly supports_5G_WIFI = true;
  /** The native screens drive the jobs and show the calibration. */
  readonly isKwsService: boolean = true;
  override processingModes = filmProcessingModes.map(({ value }) => value);
  override processingTypes = filmProcessingTypes;
  override elementDataValues = () => filmElementDataValues;
  override deviceDataValues = structuredClone(filmDefaultPrintParams);
  override commonApp = commonApp;
  override uiApp = { DeviceSetting: DeviceSettings, Debug: FilmDebug };

  isCuttingFlag = false;
  isMovePapelFlag = false;
  isProcessDebug = false;
  readonly clientId = readClientId(this.storage);

  // Its places in the app's folder.

  /** For the open project. */
  readonly tempProjectPath = `temp_project/${this.appContext.projectId ?? this.id}`;
  readonly commonPath = `${this.basePath}/${this.tempProjectPath}`;
  readonly workDesPath = `${this.commonPath}/workDes.json`;
  readonly preTaskPath = `${this.commonPath}/preTask.zip`;
  readonly printInfoPath = `${this.commonPath}/printInfoOut.json`;
  readonly ripPreviewPath = `${this.basePath}/${drawnPrintOf(this.id)}`;
  readonly ripIccPath = `${this.basePath}/${this.id}/icc`;

  /** What the printer has reported since it was last asked for its state. */
  private reported: FilmInfo = {};
  modeSince = 0;

  // Its parts.

  override events: FilmPrinterEvents = new FilmPrinterEvents(this);
  readonly availability: Availability = new Availability(this, () => offerToEndCalibration(this));
  readonly standby: Standby = new Standby(this);
  readonly headCare: HeadCare = new HeadCare(this);
  readonly motion: PrinterMotion = new PrinterMotion(this);
  readonly peripherals: Peripherals = new Peripherals(this);
  readonly calibration: FilmCalibrationController = new FilmCalibrationController(this);
  readonly nativeCalibration: NativeCalibration = new NativeCalibration(this);
  readonly socketHandler: FilmSocketHandler = new FilmSocketHandler(this);
  readonly processUtils: PrintProcessUtils = new PrintProcessUtils(this);
  readonly processor: FilmPrintProcessor = new FilmPrintProcessor(this);
  readonly taskController: FilmTaskController = new FilmTaskController(this);
  readonly processingTaskBridge: ProcessingTaskBridge = new ProcessingTaskBridge(this);
  override processManager: FilmProcessManager;
  override minimizedProcessManager: MinimizedProcessManager = new MinimizedProcessManager(this);

  constructor({ config, ...contexts }: FilmContexts, platform: Platform) {
    super(config, contexts, platform, {
      firmware: (ext) => new FilmPrinterFirmware(ext),
      processing: (ext) => new FilmPrinterProcessing(ext as FilmPrinterExt),
      runs: (ext) => new MachineRuns(ext, { states: borrowedStates(ext as FilmPrinterExt) }),
    });
    installAccessoryService(this);
    this.updateDeviceInfo({ ...initialInfo });
    this.processManager = new FilmProcessManager(this);
  }

  // What it tells when it is asked.

  override async initDeviceInfo(): Promise<DeviceInfo> {
    this.reported = {};
    // Both at once, so that a printer at work doesn't look idle even for a moment.
    const [info] = await Promise.all([super.initDeviceInfo(), this.taskController.refreshRunningStatus()]);
    void this.getAccessories();
    void this.updateWorkingInfo();
    return info;
  }
  handleDeviceInfo = (record?: PrinterRecord): FilmInfo => readPrinter(record, this.config);
  updateRoasterInfo = () => updateRoasterInfo(this);
  updateWorkingInfo = () => updateWorkingInfo(this);

  protected override readSettings(kv: string | readonly string[]): Promise<PlainRecord> {
    return this.apis!.getConfig({ data: { kv } });
  }
  override get settingsForm(): SettingsForm {
    return { operation: 'setConfig', data: (kv) => ({ kv }) };
  }

  // What it reports by itself.

  /** Takes what the cloud knows of the printer. What that has reported itself since it was asked is newer. */
  override updateMqttDeviceInfo(copy: CloudCopy): void {
    this.updateDeviceInfo({ ...readCloudFields(copy), ...this.reported });
  }
  override updateDeviceInfo(fields: FilmInfo): void {
    const { curStatus } = this.deviceInfo;
    super.updateDeviceInfo(fields);
    if (this.deviceInfo.curStatus !== curStatus) this.modeSince = Date.now();
  }
  takeReported(fields: FilmInfo): void {
    Object.assign(this.reported, fields);
    this.updateDeviceInfo(fields);
  }
  deviceCmdParsing = (message?: CloudMessage) => takeReport(this, message);
  deviceMqttMsgParsing = (message?: CloudMessage) => takeReport(this, message);
  handleDeviceAlarm = (alarm: DeviceAlarm) => this.emitExtMsg('ext:device:alarm', alarm);

  override onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void {
    const { localConnected: wasLocal } = this.deviceInfo;
    super.onConnectStatusChange(localConnected, cloudConnected);
    if (wasLocal && !localConnected) this.updateDeviceInfo(forgottenWithLan);
  }

  // Whether it can take an order now.

  get isDeviceBusy(): boolean {
    const { deviceBusy, curStatus } = this.deviceInfo;
    return Boolean(deviceBusy) || curStatus !== FilmDeviceStatus.P_IDLE;
  }
  get isDeviceStartup(): boolean {
    return this.deviceInfo.curStatus === FilmDeviceStatus.P_STARTUP;
  }
  get isInPVProcessing(): boolean {
    return this.connected && (this.deviceInfo.curStatus === FilmDeviceStatus.P_WORK || isResting(this));
  }
  /** While a film only bakes, the printer may still report that it works. */
  override get isHeadAtJob(): boolean {
    return isPrinting(this.deviceInfo) && !isBakingOnly(this.deviceInfo);
  }
  override get isMoving(): boolean {
    return isMovingOrHot(this.deviceInfo) || isResting(this);
  }
  get isCloudOnly(): boolean {
    return Boolean(this.connector?.isMqttConnected);
  }
  getBusyDescTips = (state: FilmBusyState) => this.availability.getBusyDescTips(state);
  getBusyTipsForAction = (operation: FilmOperation) => this.availability.getBusyTipsForAction(operation);
  validateDeviceStatus = (operation: FilmOperation, isShown?: boolean) =>
    this.availability.validateDeviceStatus(operation, isShown);
  isDeviceAvailable = (options: AvailabilityOptions) => this.availability.isDeviceAvailable(options);
  materialCheck = () => this.availability.materialCheck();
  gapOpenCheck = () => this.availability.gapOpenCheck();
  isCanUpgradeFirmware = (isShowBusyTips = true) =>
    this.availability.isDeviceAvailable({ action: 'upgrade', isShowBusyTips });

  protected override findBusyReason(operation: FilmOperation): string {
    const tip = this.getBusyTipsForAction(operation);
    if (tip) offerToEndCalibration(this);
    return tip;
  }

  // What it can be told to do, beside printing.

  toggoleSleepOrWake = (status: 'P_IDLE' | 'P_SLEEP') => this.standby.toggoleSleepOrWake(status);
  wake = (timeoutMs?: number) => this.standby.wake(timeoutMs);

  cleanPrintHead = (cleaning: { action?: string; head?: number }) => this.headCare.clean(cleaning);
  waitForCleaningStarted = (ms: number) => this.headCare.waitForStart(ms);
  inkExtraction = () => this.headCare.extractInk();
  cancelInkExtraction = () => this.headCare.cancelExtraction();

  motionAlwaysGo = (axis: string, dir: number) => this.motion.motionAlwaysGo(axis, dir);
  motionStop = () => this.motion.motionStop();
  lowerInkSta = () => this.motion.lowerInkSta();
  movePrintHead = (axis: string, dir: number) => this.motion.movePrintHead(axis, dir);
  resetHead = () => this.motion.resetHead();
  computeHeadPostion = (isToEnd: boolean) => this.motion.computeHeadPostion(isToEnd);

  knifeReset = () => this.peripherals.knifeReset();
  papelDetection = () => this.peripherals.papelDetection();
  roasterFeedPapel = (value: number) => this.peripherals.roasterFeedPapel(value);
  roasterStopMotion = () => this.peripherals.roasterStopMotion();
  powderLoop = (action: string, type: string) => this.peripherals.powderLoop(action, type);
  setHeaterTemp = (temperature: number | string) => this.peripherals.setHeaterTemp(temperature);
  setFillLight = (percent: number | string) => this.peripherals.setFillLight(percent);
  setSpeaker = (volume: number | string) => this.peripherals.setSpeaker(volume);
  switchCuttingEnable = (autoKnifeCut: boolean) => this.setDeviceConfig({ autoKnifeCut });

  startAutoCalibration = () => this.nativeCalibration.start();
  cancelCalibration = () => this.nativeCalibration.cancel();
  checkFirstCalibration = () => this.nativeCalibration.checkFirst();

  override async resetFactory(): Promise<true> {
    if (!this.isDeviceDisconnected()) await assertAwake(this);
    return super.resetFactory();
  }

  // Its prints.

  /** Counts the tasks of all phones. */
  async checkDeviceIsBusy(isShown = true): Promise<boolean> {
    const { printTasks, tasks } = await this.taskController.getDeviceAllTasks();
    // Through the cloud alone the printer doesn't tell its tasks.
    const isBusy = printTasks?.some(({ status }) => status !== 'FINISHED') ?? this.isInPVProcessing;
    if (isBusy && isShown) {
      this.message.warning('device.process.device_is_working');
      offerToEndLeft(this, tasks.find(isAtPrinter));
    }
    return isBusy;
  }
  hasDeviceProcessingTask = () => this.checkDeviceIsBusy(false);

  protected override readPrintingTime(): Promise<unknown> {
    return readPrintingTime(this);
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
  /** The printer reports by itself what maintenance it needs. */
  checkDeviceMaintenance(): void {}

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
  computeInkVolume = () => computeInkVolume(this);

  // What pages show and choose.

  getMacAddress = () => this.clientId;
  getRes(): FilmPictures {
    return this.appContext.isDarkMode?.value ? pv210DarkRes : pv210LightRes;
  }

  /** The print parameters in force. */
  getDeviceFormValuesResolved(): DeviceFormValues {
    if (this.isProcessDebug) return { ...debugFormValues(this) };
    return this.dataSource?.currentModeData ?? {};
  }

  override updateReactiveData(path: string, value: unknown): void;
  override updateReactiveData(values: PathValues): void;
  override updateReactiveData(path: string | PathValues, value?: unknown): void {
    const values: PathValues = typeof path === 'string' ? [[path, value]] : path;
    super.updateReactiveData(values);
    this.calibration?.onReactiveDataChanged(values.map(([key]) => key));
  }

  updateIntenstityAndHead = () => this.headCare.showLastChoice();

  /** `message` is a key or a text. Of toasts with the same id one is shown. */
  showToast(icon: 'info' | 'success' | 'warning', message: string, uniqueId?: string): void {
    const toast = {
      icon,
      message: pageTextOf(this, message),
      renderType: 'html',
      uniqueId,
      wordBreak: 'break-word',
    };
    this.ui.showOvdToast(toast);
  }

  // Firmware.

  override checkFirmwareHasUpdate() {
    return checkFilmFirmware(this);
  }
  startFirmwareUpdate = () => startFilmUpdate(this);
  override get hasUntoldJob(): boolean {
    return hasFilmInWork(this.deviceInfo);
  }
  override ensureAccessoryUpgradeAllowed(): void {
    this.assertNotBusy('upgrade');
  }
  override async checkFirmwareShouldUpdate(isManual = false, isDelayed = false): Promise<unknown> {
    const result = await super.checkFirmwareShouldUpdate(isManual, isDelayed);
    if (!this.isKwsService || this.config.looksForFirstCalibration) this.nativeCalibration.lookAhead();
    return result;
  }

  override exportLog(): Promise<void> {
    return super.exportLog(this.config.logName);
  }
  updateGtmDeviceInfo = () => registerTrackPage({ deviceInfo: usageOf(this) });

  override dispose(): void {
    this.taskController.stopTaskLoop();
    this.processManager.destroy();
    super.dispose();
  }
}
