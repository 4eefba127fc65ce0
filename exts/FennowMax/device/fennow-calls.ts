import { EstimatedTimeId } from '@/ext-framework/contract/algorithm';
import { rectInsideArea } from '@/ext-framework/core/checks/area-collision';
import { DeviceExt } from '@/ext-framework/device-ext';
import type { GuardedRequest, JobMachine } from '@/ext-framework/processing/controller/processing-ext';
import type { JobDelivery } from '@/ext-framework/processing/delivery/job-delivery';
import type { JobDataParser } from '@/gcode/job/data-parser';
import type { FennowApis } from '../api/requests';
import type { CalibrationSource, HeadSerial } from '../calibration/head-serial';
import type { LaserCalibration } from '../calibration/laser-calibration';
import type { FittedParts } from '../checks/fitted-parts';
import type { Flames } from '../checks/flames';
import { actionGuards, type CheckAnswers, processGuards } from '../checks/guards';
import type { Focus } from '../focus/focus';
import type { HeadMoves, Position } from '../focus/head-moves';
import type { OffsetQuery } from '../heads/head-table';
import type { LaserPower } from '../heads/laser-power';
import type { MountedHead } from '../heads/mounted-head';
import type { FennowJob } from '../job/fennow-job';
import type { JobPreview } from '../job/job-preview';
import type { JobSteps } from '../job/job-steps';
import type { FennowMaxProcessor, UploadOptions } from '../job/processor';
import type { FennowMaxWalkBorder } from '../job/walk-border';
import type { MachineWork } from '../reports/machine-work';
import type { MachineSettings } from '../settings/machine-settings';
import type { FennowInfo } from './fennow-info';
import type { FennowMaxFirmware } from './firmware';

type GuardedCall = Parameters<GuardedRequest>;
const nothing = () => undefined;

/**
 * What native screens, the host and pages call on a Fennow Max. The checks are made here, and other parts do the work. No
 * check may keep a cancel or the end of a frame from the machine.
 */
export abstract class FennowCalls extends DeviceExt<FennowInfo> implements JobMachine {
  declare apis: FennowApis | null;
  declare firmware: FennowMaxFirmware;
  declare md?: undefined;
  abstract readonly fitted: FittedParts;
  abstract readonly head: MountedHead;
  abstract readonly power: LaserPower;
  abstract readonly serial: HeadSerial;
  abstract readonly calibration: LaserCalibration;
  abstract readonly moves: HeadMoves;
  abstract readonly focus: Focus;
  abstract readonly settings: MachineSettings;
  abstract readonly flames: Flames;
  abstract readonly steps: JobSteps;
  abstract readonly preview: JobPreview;
  abstract override readonly delivery: JobDelivery;
  abstract readonly processor: FennowMaxProcessor;
  abstract readonly work: MachineWork;
  abstract override get job(): FennowJob;
  abstract override get frame(): FennowMaxWalkBorder;

  // What is fitted.

  updateConnectInfo = () => this.fitted.updateConnectInfo();
  updateBoardInfo = () => this.fitted.updateBoardInfo();

  // The head and its power.

  getHeadType = (options?: { checkHeadError?: boolean }) => this.head.getHeadType(options);
  getCurrentHeadCache = () => this.head.getCurrentHeadCache();
  updateHeadParams = (key: string) => this.head.updateHeadParams(key);
  checkHeadError = (headCode: number) => this.head.checkHeadError(headCode);
  refreshHead = () => actionGuards.getProcessingHead.runPaired(this, () => this.head.refresh());
  getLaserPowerCache = () => this.power.getLaserPowerCache();
  getDevicePower = () => this.power.getDevicePower();
  applyLaserPower = () => this.power.applyLaserPower();
  checkDefaultParam = (elements: readonly { id: string }[]) => this.power.checkDefaultParam(elements);
  laserChangeFn = () => this.power.laserChangeFn();
  checkLaserTip = (headCode: number, persist?: boolean) => this.power.checkLaserTip(headCode, persist);

  // Its calibration.

  calibCheck = () => actionGuards.calibProcess.runPaired(this, nothing);
  checkHeadSnCode = () => this.serial.checkHeadSnCode();
  calibProcessTip = (calibType: string) => this.serial.calibProcessTip(calibType);
  openCalibration = (calibType: string, source: CalibrationSource) =>
    this.serial.openCalibration(calibType, source);
  getLaserCalibStatus = () => this.serial.getLaserCalibStatus();
  writeSnCode = (type: string, key?: string) => this.serial.writeSnCode(type, key);
  writeLaserCalibSn = () => this.serial.writeLaserCalibSn();
  uploadCalibLaserGcode = (focalLen: number) => this.calibration.uploadCalibLaserGcode(focalLen);
  uploadGcodeByHTTP = (gcode: string, toolType: string) =>
    this.calibration.uploadGcodeByHTTP(gcode, toolType);
  getCalibData = (query?: OffsetQuery) => this.calibration.getCalibData(query);
  setCalibData = (offset: string, type: string) => this.calibration.storeOffset(offset, type);
  getLaserCalibPoints = () => this.calibration.getLaserCalibPoints();
  getRedCrossCalibData = () => this.calibration.getRedCrossCalibData();
  getOffsetDataForCorrect = (focalLen: number) => this.calibration.getOffsetDataForCorrect(focalLen);

  // Its moves.

  /** The steps of a focus. It already has the head, so they don't wait for other moves. */
  readonly focusSteps = {
    measure: (place: Position, signal: AbortSignal) =>
      actionGuards.measure.run(this, () => this.focus.measureAt(place, signal)),
    goTo: ({ x, y }: Position, signal: AbortSignal) =>
      actionGuards.moveHead.run(this, () =>
        // Somebody may have opened the lid during the other checks.
        actionGuards.lid.run(this, () => {
          signal.throwIfAborted();
          return this.moves.goTo({ waitTime: 1000, x, y });
        }),
      ),
  };
  moveGoTo = (position: Position) => this.runs.move(() => this.moves.moveGoTo(position));
  moveGoToWithCheck = (place: Position) =>
    this.runs.move(({ signal }) => this.focusSteps.goTo(place, signal));
  moveRelative = (delta: Position) => this.runs.move(() => this.moves.moveRelative(delta));
  checkResetInterrupt = () => this.moves.checkResetInterrupt();
  homingStatus = () => this.moves.homingStatus();
  resetOriginHomeStatus = () => this.moves.resetOriginHomeStatus();
  resetHome = () =>
    this.runs.move((run) =>
      actionGuards.resetHome.run(this, () => {
        run.signal.throwIfAborted();
        return this.moves.home(run);
      }),
    );
  closeResetHomeModal = () => this.updateDeviceInfo({ resetInterrupt: false });

  // The height of the material.

  measure = (place: Position = {}) => this.runs.move(({ signal }) => this.focusSteps.measure(place, signal));
  autoFocus = () => this.focus.autoFocus();
  handFocus = (thickness: number, warn?: boolean) => this.focus.handFocus(thickness, warn);
  getOffset = () => this.focus.getOffset();
  get handFocusLoadingRef() {
    return this.focus.handFocusLoadingRef;
  }
  get focusedHeight(): number | undefined {
    return this.focus.height;
  }

  // These only run the checks, as the action itself happens elsewhere.

  checkHeightMove = () => actionGuards.checkHeightMove.run(this, nothing);
  checkOverRange = () => actionGuards.checkOverRange.run(this, nothing);
  checkHeightSetting = () => actionGuards.heightSetting.run(this, nothing);
  autoMeasureHeight = () => actionGuards.autoMeasureHeight.run(this, nothing);
  checkProcessMeasure = () => actionGuards.processMeasure.runPaired(this, nothing);
  checkMeasureSafety = (onPass: (action: () => void) => unknown, onFail: (key: string) => unknown) =>
    actionGuards.autoMeasure.runSoft(this, nothing, onPass, onFail);
  checkProcessTaskParam = () => actionGuards.processTaskParam.run(this, nothing);
  checkBeforeStartFirmwareUpdate = () => actionGuards.firmwareUpdate.run(this, nothing);
  checkDataBeforeProcess = (answers: CheckAnswers = {}) =>
    actionGuards.uploadGCode.run(this, (_: CheckAnswers) => undefined, answers);

  // The job.

  async uploadGCode(
    onPass: (transfer: () => Promise<true>) => unknown,
    onFail: (key: string) => unknown,
    options?: UploadOptions,
  ): Promise<unknown> {
    const ordered = this.orders.begin('job');
    // The repeated job may be older than this start of the app, and is checked with its own design.
    if (options?.repeated) await this.tasks.recall(options.repeated);
    const release = await this.programs.hold(ordered, { told: this.flames.nativeParams });
    const send = async (job?: UploadOptions) => {
      const upload = this.delivery.beginJob(ordered);
      await this.genTaskIdApp(job?.repeated);
      release();
      const transfer = (answers?: UploadOptions) => this.processor.uploadGCode({ ...answers, upload });
      return actionGuards.transferJob.run(this, transfer, job);
    };
    return actionGuards.uploadGCodeProcess.runSoft(this, send, onPass, onFail, options).finally(release);
  }
  cancelUploadGCode = () => this.job.cancelUpload();
  cancelProcessing = (onAllowed: GuardedCall[0] = async (cancel) => cancel?.()): Promise<unknown> =>
    onAllowed(() => this.job.cancel());
  pauseProcessing = (...callbacks: Partial<GuardedCall>): Promise<unknown> =>
    this.runFor(callbacks, 'pauseProcessing', () => this.job.pause());
  /** Only runs the checks, as a paused job is continued with the machine's own button. */
  restartProcessing = (...callbacks: Partial<GuardedCall>): Promise<unknown> => {
    const pass = async () => this.logInfo('restartProcessing: the checks have passed');
    return this.runFor(callbacks, 'continueProcess', pass);
  };
  /** Without callbacks, a refusal fails the call. */
  private runFor(
    [onAllowed, onRefused = nothing]: Partial<GuardedCall>,
    name: 'pauseProcessing' | 'continueProcess',
    action: () => Promise<void>,
  ): Promise<unknown> {
    const guard = actionGuards[name];
    return onAllowed ? guard.runSoft(this, action, onAllowed, onRefused) : guard.run(this, action);
  }
  startWalkBorder = (gcode: string) => this.frame.start(gcode);
  override stopWalkBorder(): Promise<void> {
    return this.frame.end();
  }
  changeWalkBorderModal(isVisible: boolean): void {
    this.updateReactiveData('walkBorder.tipModalVisible', isVisible);
    this.emit('UPDATE_WALK_BORDER_TIP_MODAL_VISIBLE', isVisible);
  }
  estimatedTimeByGcodePath(gcodePath?: string): Promise<number> {
    const id = EstimatedTimeId[this.id];
    return this.calCulateEstimatedTime({ id, useNewMotionVersion: true, gcodePath });
  }
  getCurrentStatus = () => this.work.getCurrentStatus();
  /** During a frame the machine still names its last task. */
  async getDeviceTaskId(): Promise<string | undefined> {
    const { isFrame } = await this.work.askState();
    return isFrame ? undefined : this.apis!.getTaskId!<string | undefined>();
  }
  correctionProcessingTime = (): Promise<unknown> => this.apis!.processing!();

  /** The commands that accessories need before a program. */
  getAccessoriesHeadCmd = async () => (await this.getAccessoriesGcode()).head;

  // What the prepared job consists of, for pages and the viewer of its programs.

  get currentTask(): number[] {
    return this.steps.currentTask;
  }
  isLaserTask = () => this.steps.isLaserTask();
  get isNotLaserTask(): boolean {
    return this.steps.isNotLaserTask;
  }
  initProcessTask = () => this.steps.initProcessTask();
  updateTaskFinish = () => this.steps.updateTaskFinish();
  get processWorkspaceData() {
    return this.preview.processWorkspaceData;
  }
  getCurrentManifestPath = () => this.preview.getCurrentManifestPath();
  postOriginGcode2GcodeViewer = () => this.preview.postOriginGcode2GcodeViewer();
  updatePreviewData = () => this.preview.updatePreviewData();
  onGcodePreviewShow = () => this.preview.onGcodePreviewShow();

  // Its page.

  override intoProcessing(): Promise<void> {
    return processGuards.process.run(this, () => super.intoProcessing());
  }
  async setProcessingVisible(options: { visible?: boolean; enableDataSource?: boolean } = {}): Promise<void> {
    const { visible, enableDataSource } = options;
    const show = () => {
      if (typeof visible === 'boolean') this.updateReactiveData('processing.visible', visible);
    };
    if (visible === false || enableDataSource === false) show();
    else await processGuards.process.run(this, show);
  }
  checkNeedPreviewStep = (step: string) => step === 'PREVIEW' || step === 'CUSTOM_CONFIRM';
  filterByMode = <T>(elements: readonly T[]): T[] => [...elements];
  checkCollision(parser: Pick<JobDataParser, 'boundingRect'> | undefined = this.dataParser): boolean {
    const { current } = this.getCurrentArea(this.processingMode);
    return parser !== undefined && rectInsideArea(parser.boundingRect, current);
  }

  // Settings and flames.

  override renewSettings(): Promise<void> {
    return this.settings.renew();
  }
  setPurifierTimeout = (seconds: number) => this.settings.setPurifierTimeout(seconds);
  setFillLight = (percent: number) => this.settings.setFillLight(percent);
  setStopMove = (isOn: boolean) => this.settings.setStopMove(isOn);
  setBeepEnable = (isOn: boolean) => this.settings.setBeepEnable(isOn);
  setPurifierSpeed = (gear: number) => this.settings.setPurifierSpeed(gear);
  setFlameAlarm = (level: number) => this.flames.setAlarm(level);
  handleControlFlame = (level?: number) => this.flames.setAlarm(level);
  setFireRange = () => this.flames.setFireRange();
  override openFlameAlarm(): Promise<void> {
    return this.flames.setAlarm();
  }
  override checkIsFlameAlarmOpen(): boolean {
    return this.flames.isAlarmOn;
  }
  override checkIsFlammability(): boolean {
    return this.flames.checkIsFlammability();
  }
  setNativeProcessingParams = (params: unknown) => this.flames.setNativeProcessingParams(params);
  async confirmAfterFlame(): Promise<void> {
    try {
      this.deviceErrorManager.confirmFlame();
    } catch (error) {
      this.logError('confirmAfterFlame', error);
    }
  }
}
