/*
 * Assembles one connected laser machine from parts that each hold a reference to it, and routes
 * calls, reports and state between them. Reports arrive as frames, are parsed into a key and go to
 * the purifier and then to the command handler, while the reactive store holds what pages show.
 * Changes of the connection decide what has to be read again, since reports may be lost in
 * between. Creating a task, estimating it, updating the firmware and resetting each pass through
 * checks or parts in a fixed order before or after the base class does its work.
 */
import { failureText } from '@/common/failure-text';
import { buildInstanceId } from '@/common/instance-id';
import { askPatiently } from '@/common/timing';
import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import type { ElementDefaults } from '@/ext-framework/contract/ext';
import { jobStages } from '@/ext-framework/contract/job-stages';
import type { Platform } from '@/ext-framework/contract/platform';
import type { ImageType, ProcessMode } from '@/ext-framework/contract/processing';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { orderReset } from '@/ext-framework/core/base/reset-factory';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { SpeedElement } from '@/ext-framework/core/job/speed-table';
import { pageTextOf } from '@/ext-framework/core/messages/native-warning';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import type { PathValues } from '@/ext-framework/core/state/path-store';
import { JobDelivery } from '@/ext-framework/processing/delivery/job-delivery';
import { isSeenToEnd, isSeenToPause } from '@/ext-framework/processing/delivery/seen-end';
import { commonApp } from '@/ext-framework/widgets/settings-page/common-app';
import { parseReportFrame } from '../../LR310/reports';
import { fennowMarks } from '../calibration/fennow-marks';
import { HeadSerial } from '../calibration/head-serial';
import { LaserCalibration } from '../calibration/laser-calibration';
import { FittedParts } from '../checks/fitted-parts';
import { Flames } from '../checks/flames';
import { actionGuards, fennowCheckCodes } from '../checks/guards';
import { type FennowDefinition, fennowMaxDefinition } from '../definition';
import { findDeviceError, reportKey } from '../device-errors';
import { Focus } from '../focus/focus';
import { HeadMoves } from '../focus/head-moves';
import { openHeightSetting } from '../focus/height';
import { LaserPower } from '../heads/laser-power';
import { MountedHead } from '../heads/mounted-head';
import { FennowJob } from '../job/fennow-job';
import { FennowMaxGcodeBuilder } from '../job/gcode-builder';
import { JobPreview } from '../job/job-preview';
import { JobSteps } from '../job/job-steps';
import { FennowMaxProcessing } from '../job/processing';
import { FennowMaxProcessor } from '../job/processor';
import { FennowMaxWalkBorder } from '../job/walk-border';
import { fennowMessages } from '../messages/fennow-messages';
import {
  applyPowerDefaults,
  deviceDataValues,
  elementDefaults,
  processingModes,
  processingTypes,
} from '../parameters';
import { FennowMaxEvents } from '../reports/device-events';
import { MachineWork } from '../reports/machine-work';
import { FennowMaxCmdHandler } from '../reports/report-handler';
import { MachineSettings } from '../settings/machine-settings';
import { uiApp } from '../settings/setting-pages';
import { FennowCalls } from './fennow-calls';
import type { FennowInfo } from './fennow-info';
import { FennowMaxFirmware } from './firmware';
import { FennowMaxReactiveStore, type FennowUiState, fennowMaxDefaultReactiveData } from './ui-state';

/**
 * What a part of the extension may use: the machine, what is known of it, and what the user is told. A part names whatever
 * else it needs.
 */
export type PartExt<Others extends keyof FennowMaxExt = never> = Pick<
  FennowMaxExt,
  | 'apis'
  | 'deviceInfo'
  | 'emitError'
  | 'logError'
  | 'logInfo'
  | 'page'
  | 'updateDeviceInfo'
  | 'updateReactiveData'
  | Others
>;

/** One Fennow Max: a machine whose laser head can be exchanged. Each of its parts has one subject. */
export class FennowMaxExt extends FennowCalls {
  /**
   * Declared without a value on purpose of the language: an ordinary field would be initialised
   * after super() and could overwrite what the base constructor has put there. The same holds for
   * gcodeBuilder and processing.
   */
  declare config: FennowDefinition;
  declare gcodeBuilder: FennowMaxGcodeBuilder;
  declare processing: FennowMaxProcessing;
  override lang = fennowMessages;
  override processingModes = processingModes;
  override processingTypes = processingTypes;
  override deviceDataValues = deviceDataValues;
  override commonApp = commonApp;
  override uiApp = uiApp;

  /**
   * The fields from here on are set after super() returns, from top to bottom. A part's
   * constructor can therefore use only those above it; the store comes first because page and
   * reactiveData read from it.
   */
  readonly reactive = new FennowMaxReactiveStore(this, fennowMaxDefaultReactiveData());
  override events: FennowMaxEvents = new FennowMaxEvents(this);
  readonly deviceCmdHandler = new FennowMaxCmdHandler(this);
  readonly work: MachineWork = new MachineWork(this);
  readonly fitted: FittedParts = new FittedParts(this);
  readonly head: MountedHead = new MountedHead(this);
  readonly power: LaserPower = new LaserPower(this);
  readonly serial: HeadSerial = new HeadSerial(this);
  readonly calibration: LaserCalibration = new LaserCalibration(this);
  readonly moves: HeadMoves = new HeadMoves(this);
  readonly focus: Focus = new Focus(this);
  readonly settings: MachineSettings = new MachineSettings(this);
  readonly flames: Flames = new Flames(this);
  readonly steps: JobSteps = new JobSteps(this);
  readonly preview: JobPreview = new JobPreview(this);
  readonly delivery: JobDelivery = new JobDelivery(this, {
    stop: 'cancelPrint',
    pause: 'pausePrint',
    // These callbacks look up the parts when they are called, not when the delivery is built, so
    // they see the state of that moment.
    askState: () => this.processing.readState(),
    isStopped: () => isSeenToEnd(this, () => this.processing.readState()),
    isPaused: (hasReported) => isSeenToPause(this, hasReported, () => this.processing.readState()),
    taskAtWork: () => this.work.reportedTaskId,
    // The machine reports a frame like a job, but without a task.
    isFraming: () => !this.work.reportedTaskId && jobStages.includes(this.deviceInfo.currentStatus ?? ''),
  });
  private readonly ownJob = new FennowJob(this);
  readonly processor = new FennowMaxProcessor(this);
  readonly walkBorder: FennowMaxWalkBorder = new FennowMaxWalkBorder(this);

  /**
   * The factories get the extension typed as its base, hence the casts. If one runs during
   * super(), the fields of this class are not yet set, so it may keep the reference but must not
   * use the parts yet.
   */
  constructor(contexts: ExtContexts, platform: Platform) {
    super(fennowMaxDefinition, contexts, platform, {
      processing: (ext) => new FennowMaxProcessing(ext as FennowMaxExt),
      gcodeBuilder: (ext) => new FennowMaxGcodeBuilder(ext as FennowMaxExt),
      firmware: (ext) => new FennowMaxFirmware(ext),
      runs: (ext) => new MachineRuns(ext, { states: [fennowMarks(ext as FennowMaxExt)] }),
    });
    installAccessoryService(this);
    // The status is copied, so later changes to the run's own object do not alter deviceInfo
    // unnoticed.
    this.updateDeviceInfo({ shouldShowGuide: true, fmUpdateStatus: { ...this.firmware.run.status } });
  }

  static getConfig(): FennowDefinition {
    return fennowMaxDefinition;
  }

  /**
   * Uses the id of the definition when no deviceCode is set, joined with the serial number of this
   * machine.
   */
  override get instanceId(): string {
    const { deviceCode, id } = this.config;
    return buildInstanceId(deviceCode || id, this.deviceInfo.snCode);
  }
  override get seriesCheckCodeMap() {
    return fennowCheckCodes;
  }
  /**
   * The machine has no other mode. A project that was made for another machine would keep its mode, in which fewer things
   * are checked here.
   */
  override get processingMode(): ProcessMode {
    return 'LASER_PLANE';
  }
  /** Ignores the mode of such a project: a relief would be burnt with values that no form shows here. */
  override getProcessingTypes({ imageType }: { imageType?: ImageType } = {}) {
    return super.getProcessingTypes({ imageType });
  }
  /** Ignores it here, too: with rollers lines are burnt slowly, and this machine has none. */
  override getSpeedScope(_: object, element: SpeedElement) {
    return super.getSpeedScope({ mode: this.processingMode }, element);
  }

  // What pages show, and what the user is told.

  get page(): FennowUiState {
    return this.reactive.state;
  }
  override get reactiveData(): Record<string, unknown> {
    return this.reactive.data;
  }
  /**
   * Takes either one path with its value or a list of pairs, which are written in the given order.
   * The result of a write is not awaited, so a caller gets no sign of when it has settled.
   */
  override updateReactiveData(path: string | PathValues, value?: unknown): void {
    const values: PathValues = typeof path === 'string' ? [[path, value]] : path;
    for (const pair of values) void this.reactive.updateByPath(...pair);
  }

  /** Shows a message, and answers its text. */
  emitError(key: string, type = 'info', args: Record<string, unknown> = {}, extra: object = {}): string {
    const filled = this.handleArgs({ ...args });
    this.showMessage({ key, contentI18nKey: pageTextOf(this, key, filled), type, args: filled, ...extra });
    // The message is already shown at this point; a text that can't be formatted only makes the
    // answer fall back to the key.
    try {
      return this.formatMsg(key, filled);
    } catch {
      return key;
    }
  }
  emitErrorByCmd(code: string, msg: string): void {
    this.onReceiveError({ code, msg });
  }

  // What the machine reports by itself.

  deviceCmdParsing(frame: unknown): void {
    const report = parseReportFrame(frame, Date.now());
    // A frame that can't be parsed into a report is dropped without a message.
    if (!report) return;
    const { module, type, info } = report.data;
    const key = reportKey(module, type, info);
    // The purifier sees the report before the handler does, whether or not its key stands for an
    // error.
    this.accessories?.purifier.takeReport(report.data);
    // The same key serves to dispatch the report and to find its error. A missing info reaches the
    // handler as an empty text, but the key is built from the original value.
    this.deviceCmdHandler.handleSocketMessage(module, type, info ?? '', key, findDeviceError(key));
  }
  deviceMqttMsgParsing(message?: { data?: unknown }): void {
    if (!message?.data) return;
    try {
      // The whole message is parsed, not just its data. An error while handling it is logged, so
      // that one bad report does not break the receiving of the next.
      this.deviceCmdParsing(message);
    } catch (error) {
      this.logError('deviceMqttMsgParsing', failureText(error));
    }
  }
  override onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void {
    // Read before the base class handles the change, so that the comparison below is with the
    // earlier state.
    const wasLocal = this.deviceInfo.localConnected;
    super.onConnectStatusChange(localConnected, cloudConnected);
    if (!this.apis) return;
    // Gaining the LAN reads everything again. Losing it while the cloud remains reads only the
    // state of the job, and losing both does nothing, as there is no way left to ask.
    if (localConnected && !wasLocal) void this.refreshHardwareStateFromLocal();
    else if (wasLocal && !localConnected && cloudConnected) this.readStateByCloud();
  }
  /** After the loss of the LAN: the report that the job has ended may have been lost with it. */
  private readStateByCloud(): void {
    const { device, processing } = this;
    askPatiently(
      () => processing.readState(),
      () => this.device === device,
    ).catch((error) => this.logError('the state was not read', failureText(error)));
  }
  /** After the LAN is back: reports through the cloud may have got lost. */
  async refreshHardwareStateFromLocal(): Promise<void> {
    // Not awaited, so the position of the head may arrive while the steps below are running. Those
    // steps do wait for each other, and one that rejects ends the refresh there.
    void this.events.tellHeadPosition();
    await this.moves.checkHoming();
    await this.processing.onActive();
    // Comes after the state of the job has been read. A frame that is still running here keeps its
    // state.
    if (!this.frame.isRunning) this.work.leaveFrame();
    await this.fitted.updateConnectInfo();
    // Follows updateConnectInfo, so these two work with what has just been read about the fitted
    // parts.
    this.deviceCmdHandler.withdrawUnheard();
    this.deviceCmdHandler.tellUnheardRiser();
    // Asks without raising the alarm for a faulty head, as this is a refresh and not a report of a
    // change.
    await this.head.getHeadType({ checkHeadError: false });
    this.fitted.updateBoardInfo();
  }

  // The head, its power and its calibration.

  override updateUsedDevice(fields: FennowInfo): void {
    super.updateUsedDevice(fields);
    this.updateDeviceInfo(fields);
    const { historyLaserPower } = fields;
    // A missing or zero power leaves the shown one in place instead of clearing it.
    if (historyLaserPower) this.updateReactiveData('laserPower', historyLaserPower);
  }
  async emitRpcUpdateUsedDevice(_source: unknown, fields: FennowInfo): Promise<void> {
    // Runs before the fields are stored, so the check still sees the earlier head. The false asks
    // it not to persist.
    if (fields.headCode) await this.power.checkLaserTip(fields.headCode, false);
    this.updateDeviceInfo(fields);
  }
  /**
   * The head code is kept between sessions, while the power is only passed on to other listeners.
   */
  getPersistKeys() {
    return [
      { key: 'historyHeadCode', broadcast: true, persistence: true },
      { key: 'power', broadcast: true, persistence: false },
    ];
  }
  openHeightSetting = () => openHeightSetting(this);
  /**
   * Reads the power at each call, so new elements follow the head that is in at that time.
   */
  override elementDataValues = (): ElementDefaults =>
    applyPowerDefaults(elementDefaults, this.power.getLaserPowerCache());

  // The job.

  override get job(): FennowJob {
    return this.ownJob;
  }
  override get frame(): FennowMaxWalkBorder {
    return this.walkBorder;
  }
  assertSameParts(taskId: string): Promise<void> {
    return this.processor.assertSameParts(taskId);
  }
  /** A job also runs without its pictures, so a failure is only logged. */
  override async genTaskIdApp(taskId?: string): Promise<void> {
    // A task that already has an id is compared first; when the parts differ this rejects, and
    // neither the pictures nor the task are touched.
    if (taskId) await this.assertSameParts(taskId);
    await this.preview
      .beforeCreateTaskHook()
      .catch((error) => this.logError('beforeCreateTaskHook', failureText(error)));
    await super.genTaskIdApp(taskId);
    // Reached only when the base class has succeeded, and only for a call without a task id, so a
    // failed attempt is not noted as sent.
    if (!taskId) this.flames.nativeParams.noteSent();
  }
  override async estimatedTime(): Promise<number> {
    // The viewer is told before the estimate starts, so it need not wait for the calculation. The
    // steps then get the number as it is, without rounding.
    this.preview.updatePreviewData();
    const seconds = await this.estimatedTimeByGcodePath();
    this.steps.takeEstimate(seconds);
    return seconds;
  }

  // Firmware, reset and the log.

  override checkFirmwareShouldUpdate(isManual = false, isDelayed = false): Promise<unknown> {
    // The guards decide first; the base class looks for an update only if they let the action run.
    return actionGuards.updateFireWare.run(this, () => super.checkFirmwareShouldUpdate(isManual, isDelayed));
  }
  /** Settles once the update has begun. `fmUpdateStatus` shows its progress. */
  async startFirmwareUpdate(): Promise<void> {
    // Throws a plain object with a code, not an Error, so a caller has to look at code and message
    // and can't rely on instanceof.
    if (this.firmware.lock.isHeld) throw { code: 2, message: 'Failed to start upgrade' };
    // Not awaited, which is why this settles at the beginning of the update and not at its end.
    void this.firmware.run.start();
  }
  /**
   * Throws the common busy error, so callers stop simply by not catching it; resetFactory and
   * accessory upgrades share it.
   */
  ensureIdle(): void {
    if (this.isInUse) raiseCommonError(CommonError.BUSY);
  }
  override ensureAccessoryUpgradeAllowed(): void {
    this.ensureIdle();
  }
  async resetFactory(): Promise<true> {
    // The cloud may have lost the report that another phone's job has begun.
    await this.delivery.hearState();
    this.ensureIdle();
    // If the order fails, the steps below are skipped: the thickness stays known and the
    // connection stays open. The connection is closed last, since the order has to travel over it.
    await orderReset(this);
    this.updateDeviceInfo({ thickness: undefined });
    this.device?.closeConnect();
    return true;
  }
  override exportLog(fileName = 'Orvel_fennowmax_log.gz'): Promise<void> {
    return super.exportLog(fileName);
  }
  override async getDeviceLog(onProgress?: (fraction: number) => void): Promise<File> {
    const log = await super.getDeviceLog(onProgress);
    // Wraps the same bytes under a fixed name and type; nothing is packed again here.
    return new File([log], 'Orvel_fennowmax_log.tar.gz', { type: 'application/gzip' });
  }
}
