/*
 * Ties the services of one UV printer together and holds the state that they share. Frames from
 * the machine go to the socket handler, while the cloud's records and the values set here go
 * through `updateDeviceInfo`, which also notes when a task has ended. The order of construction
 * matters: first the base class with its three factories, then the fields from top to bottom, then
 * the process managers in the constructor's body. `dispose` lets go of the parts made here before
 * the base class ends.
 */
import { failureRecord } from '@/common/failure-text';
import { isRecord, type PlainRecord } from '@/common/records';
import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import type { ExtDefinition } from '@/ext-framework/contract/definition';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { hostPage } from '@/ext-framework/contract/host-page';
import type { Platform } from '@/ext-framework/contract/platform';
import { drawnPrintOf } from '@/ext-framework/contract/prepared-files';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { plainConfig, type SettingsForm } from '@/ext-framework/core/base/write-settings';
import { askTogether } from '@/ext-framework/core/reports/ask-together';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import { publishJob } from '@/ext-framework/processing/process-manager/publish-job';
import { commonApp } from '@/ext-framework/widgets/settings-page/common-app';
import { PrinterExt } from '../../printer-core/printer-ext';
import { borrowedStates } from '../calibration/borrowed-states';
import type { CaptureOptions } from '../capture/capture-checks';
import { CLEANING } from '../care/clean-service';
import type { CleanOrder } from '../care/guided-printer';
import type { HeadWakeRequest } from '../care/head-wake';
import { findBusyKey, findBusyText, isAllowed, isAtPrint, isAvailable } from '../checks/busy';
import { headTypeOf } from '../checks/checked-printer';
import { computeHeadTempStatus } from '../checks/heads';
import { getCurrentPallet } from '../checks/plates';
import type { PrecheckNotes } from '../checks/precheck-notes';
import { waitForMode } from '../checks/settle';
import { assertAwake, wakerOf } from '../checks/sleeping';
import { pv220Definition } from '../definition';
import type { PollRequest } from '../heat/polling';
import type { NozzleInspectionOptions } from '../inspection/nozzle-inspection';
import { CanvasHelper } from '../job/canvas-helper';
import { type InkModeRequest, OpenProject } from '../job/open-project';
import { type PreparingPrinter, Processing } from '../job/processing';
import { uvMessages } from '../messages/uv-messages';
import type { UvDeviceAction } from '../model/device-actions';
import { MOVING_MODES } from '../model/device-states';
import { deviceFolderOf, sharedFolders, uvFolders } from '../model/files';
import type { PalletKind } from '../model/hardware';
import { DeviceControl } from '../motion/device-control';
import { type AxisMove, ManualMoves, type StepMove } from '../motion/manual-moves';
import { MeasuredHeight } from '../motion/measured-height';
import { ProcessManager } from '../process/process-manager';
import type { PushFrame } from '../push/expand-frame';
import { UvSocketHandler } from '../push/socket-handler';
import {
  cancelQueued,
  cancelTransfer,
  readPrintingTime,
  readQueue,
  type TaskChoice,
} from '../queue/queue-calls';
import { TaskQueue } from '../queue/task-queue';
import { terminalTaskStatuses } from '../queue/task-status';
import { CalibDataManager } from '../scan/calib-data-manager';
import { CisScanManager } from '../scan/cis-scan-manager';
import { normaliseAllDeviceInfo } from '../state/all-info';
import { ModeWatch } from '../state/mode-watch';
import { uvPushHandlers } from '../state/push-handlers';
import { ShownPrint } from '../state/shown-print';
import type { MachineRecord, UvInfo } from '../uv-info';
import type { UvApis } from '../uv-printer';
import { UvServices } from '../uv-services';
import { UvDeviceEvents } from './device-events';
import { readMachineRecord } from './machine-record';
import { uiApp } from './pages';
import { initUVDeviceInfo, reportWifiIdentity, UNTOLD_PARTS, updateWorkingInfo } from './readings';
import { checkUvFirmware, startUvUpdate, UvFirmwareService } from './uv-firmware';

/**
 * Without a `config`, the constructor takes `pv220Definition`.
 */
export interface UvContexts extends ExtContexts {
  config?: ExtDefinition<never>;
}

type ModeListener = (mode: string) => void;

/** One for the preview that is shown, and one for the next. */
const PREVIEW_SLOTS = 2;
/**
 * How long `initDeviceInfo` waits in the background for a first mode before it turns to the
 * onboarding.
 */
const MODE_MS = 5000;

/**
 * A UV printer: its parts, and the calls that the host, the native screens and the parts make on the printer itself. Each
 * call is passed on to the part that handles it.
 */
export class UvPrinterExt extends PrinterExt<UvInfo, UvDeviceAction> implements PreparingPrinter {
  /**
   * `declare` makes no field of its own. An ordinary field would be set anew after `super`
   * returns, and would wipe out what the base constructor had stored under the same name.
   */
  declare apis: UvApis | null;
  declare firmware: UvFirmwareService;
  declare processing: Processing;
  override lang = uvMessages;
  override commonApp = commonApp;
  override uiApp = uiApp;
  /** Whether the native screens are there, which then show all refusals. */
  readonly isKwsService: boolean = hostPage.KWS !== undefined;

  // The printer's folders in the app's folder.
  readonly cisScanResPath = `${this.basePath}/${sharedFolders.scanResults}`;
  previewPath = `${this.basePath}/${drawnPrintOf(this.id)}`;
  readonly preview3dPath = `${deviceFolderOf(this)}/${uvFolders.preview3d}`;
  private preview3dRoundSeq = 0;
  /**
   * The count is read first and then raised, so the calls give the slots 0, 1, 0, 1 and so on: a
   * new preview never gets the path of the one just before it. Each call moves on, so a caller has
   * to ask once per preview and keep the path.
   */
  nextPreview3dSlotPath = () => `${this.preview3dPath}/${this.preview3dRoundSeq++ % PREVIEW_SLOTS}`;
  /** The kit takes paths unchanged. */
  transformPath = (path: string) => path;

  // What the printer is doing, as far as its parts have to know of each other.
  inMeasureSession = false;
  inCalibrationSession = false;
  activeCancellationTask: unknown = null;
  cisSessionAbort: AbortController | null = null;
  /**
   * A number to compare, not to read: work that waits notes it before, and gives up if it has
   * changed after. `findBoardHeight` does so around the homing of the axes.
   */
  cisCancelSeq = 0;
  designImageData: PlainRecord = {};
  /**
   * The id of the task that ended last. `updateDeviceInfo` empties `taskId` at the end of a task,
   * and keeps the id here for those who still need it.
   */
  endedTaskId = '';
  readonly modeWatch = new ModeWatch();
  readonly shownAlarms = new Set<string>();
  readonly precheck: PrecheckNotes = {};

  // The printer's parts.
  override events: UvDeviceEvents = new UvDeviceEvents(this);
  /**
   * The fields are filled from top to bottom. `deviceControl` therefore has to stand above `moves`
   * and `cisScanManager`, which are given it, and `cisScanResPath` above `calibDataManager`. A
   * part whose constructor reads a field further down finds undefined there.
   */
  readonly canvasHelper: CanvasHelper = new CanvasHelper(this);
  readonly project: OpenProject = new OpenProject(this);
  readonly socketHandler: UvSocketHandler<UvPrinterExt> = new UvSocketHandler<UvPrinterExt>(
    this,
    uvPushHandlers,
  );
  readonly calibDataManager: CalibDataManager = new CalibDataManager(this, this.cisScanResPath);
  readonly height: MeasuredHeight = new MeasuredHeight(this);
  readonly deviceControl: DeviceControl = new DeviceControl(this);
  readonly moves: ManualMoves = new ManualMoves(this, this.deviceControl);
  readonly cisScanManager: CisScanManager = new CisScanManager(this, this.deviceControl);
  /**
   * Has to stand above the fields at the end of the class, such as `inkGuide` and `onboarding`,
   * which take their service out of it once. A service that was exchanged in here later would not
   * show in them.
   */
  readonly services: UvServices = new UvServices(this);
  readonly shownPrint: ShownPrint = new ShownPrint(this);
  readonly taskQueue: TaskQueue = new TaskQueue(this);
  override processManager: ProcessManager;
  override minimizedProcessManager: MinimizedProcessManager;
  private firmwareUpgradeDeviceStateListener: ModeListener | null = null;

  constructor({ config = pv220Definition, ...contexts }: UvContexts, platform: Platform) {
    // The fields of this class are filled only after `super` returns. What a factory makes while
    // `super` still runs must therefore not read `deviceControl`, `services` or `taskQueue` in its
    // constructor, but only later, when it is called.
    super(config, contexts, platform, {
      firmware: (ext) => new UvFirmwareService(ext),
      processing: (ext) => new Processing(ext as UvPrinterExt),
      runs: (ext) => new MachineRuns(ext, { states: borrowedStates(ext as UvPrinterExt) }),
    });
    installAccessoryService(this);
    // First values, for those who read before the printer has answered. The `status` here is not
    // the `currentStatus` that ends a task in `updateDeviceInfo`.
    this.updateDeviceInfo({
      hiddenStopTimes: true,
      status: 'Idle',
      power: 0,
      isPV220Device: true,
      rotaryOrient: 'top',
      static: UNTOLD_PARTS,
    } as object as UvInfo);
    // Has to be there before `bindProcessManagerToAppMessages`, which hands it to `publishJob`.
    this.processManager = new ProcessManager(this);
    this.minimizedProcessManager = new MinimizedProcessManager(this);
    this.taskQueue.bindCleanupOnTerminalState();
    // Passed as a function, so that the queue is looked at when the question comes up and not once
    // at construction.
    this.turns.follow('make', () => this.taskQueue.isBringingPrint);
    this.bindProcessManagerToAppMessages();
    const design = this.getMockVyxName();
    // A constructor can't wait, so the design is still being opened when the printer is handed
    // out.
    if (design) void this.setupMockData(design);
  }

  bindProcessManagerToAppMessages(): void {
    publishJob(this, this.processManager);
  }

  /**
   * The base class comes last, so that the parts let go while the printer under them still stands.
   */
  override dispose(): void {
    this.height.forget();
    this.taskQueue.dispose();
    this.processManager.destroy();
    super.dispose();
  }

  // What the printer tells when it is asked.

  override async initDeviceInfo(): Promise<DeviceInfo> {
    const info = await super.initDeviceInfo();
    // The cloud may not know the model, and an answer may come empty: prints would be made for a printer with other heads.
    if (this.deviceInfo.sku === undefined) {
      // The spread makes an object of an empty answer as well, since `{ ...undefined }` is `{}`.
      // So the merge below gets something it can take, whatever the printer says.
      const asked = askTogether(this, async () => ({ ...(await this.apis!.deviceInfo<UvInfo>()) }));
      // The printer's own answer wins over what the base class has found. A failed question is
      // only logged, and the start goes on with the fields known so far.
      Object.assign(info, await asked.catch((error) => this.logError('deviceInfo', failureRecord(error))));
    }
    // What the cloud has stored may be older than the printer's last report.
    if (this.connected) this.events.syncState();
    // Not waited for, so that a slow accessory doesn't hold up the start. The answer of this
    // method waits only for the steps with `await`.
    void this.accessories?.purifier.lookForAccessories();
    await this.initUVDeviceInfo();
    void this.updateWorkingInfo();
    // The printer tells its mode last, and may be at work for another phone.
    void waitForMode(this, Boolean, MODE_MS).then(() => {
      // The result of the wait isn't looked at: the onboarding gets its turn even when no mode has
      // come in time. The connection is read anew, because it may have been lost during the wait.
      if (this.connected) this.services.onboarding.emitAutoStartIfNeeded();
    });
    return info;
  }
  /**
   * Inside the function, the bare name is the imported function and not this field, which is
   * reached only through `this`. So the call doesn't run in a circle. The two fields below work in
   * the same way.
   */
  initUVDeviceInfo = (): Promise<void> => initUVDeviceInfo(this);
  updateWorkingInfo = (): Promise<void> => updateWorkingInfo(this);
  reportWifiIdentity = (mac: string, ip: string): void => reportWifiIdentity(this, mac, ip);

  /**
   * One of the two marks is enough: a record with `sn` but without `firmware` is still read. The
   * empty object for all others changes nothing when it is merged into what is known.
   */
  handleDeviceInfo(record?: MachineRecord): UvInfo {
    // An answer without serial number and firmware is empty, and tells nothing about the heads either.
    if (!record?.sn && !record?.firmware) return {};
    return readMachineRecord(record, this.firmware!.mainFirmware, this.deviceInfo.extPluginData);
  }
  /**
   * Never passes an error on. When nothing could be read, the key `deviceInfo` is missing
   * altogether instead of being undefined, so that a merge of the result doesn't overwrite known
   * readings.
   */
  takeAllDeviceInfo(answer: unknown): { deviceInfo?: UvInfo } {
    try {
      const deviceInfo = normaliseAllDeviceInfo(this, answer);
      return deviceInfo ? { deviceInfo } : {};
    } catch (error) {
      console.error('getAllDeviceInfo: Unexpected error', error, answer);
      return {};
    }
  }

  /**
   * The time stamp stands after the spread, so one that comes in `fields` doesn't count. The task
   * id is read after the merge, but the status only from `fields`: a report that brings both a new
   * id and its end is handled at once, while a later report without a status ends nothing.
   */
  override updateDeviceInfo(fields: UvInfo): void {
    super.updateDeviceInfo({ ...fields, deviceInfoUpdatedAt: Date.now() });
    const { taskId, noRasterEnable } = this.deviceInfo;
    const { currentStatus = '' } = fields;
    if (terminalTaskStatuses.includes(currentStatus) && taskId) {
      this.logInfo('[PV220 任务归属]', 'clearTaskIdOnTerminalStatus', { currentStatus, taskId });
      this.endedTaskId = taskId;
      // With the id gone, a repeated report of the same end finds no task and leaves `endedTaskId`
      // as it is.
      super.updateDeviceInfo({ taskId: '' });
    }
    if (noRasterEnable !== undefined) {
      // The printer may tell a boolean, a number or a text: true, 1 and "1" are on, while false, 0
      // and "0" are off. The result is written back as a boolean, and stays the same when the next
      // update comes through here.
      const isOn = noRasterEnable === true || Number(noRasterEnable) === 1;
      this.updateReactiveData('deviceInfo.noRasterEnable', isOn);
    }
  }

  // What the printer reports by itself.

  deviceCmdParsing(frame?: PushFrame | null): void {
    this.socketHandler.handleDeviceMqttMessage(frame);
  }
  deviceMqttMsgParsing(frame?: PushFrame | null): void {
    // Frames from either call end in the same handler, which isn't told by which of the two they
    // came.
    this.socketHandler.handleDeviceMqttMessage(frame);
  }
  /** What the cloud has last heard from the printer. */
  override updateMqttDeviceInfo(report: {
    deviceInfo?: object;
    configInfo?: object;
    statusInfo?: object;
  }): void {
    const { deviceInfo, configInfo, statusInfo } = report;
    // Where records name the same field, the later one wins: a `currentDeviceMode` in `statusInfo`
    // replaces one in `deviceInfo`. Missing records are left out. All go in as one update, so that
    // a final status and its task id are seen together.
    const told = [deviceInfo, configInfo, statusInfo].filter(isRecord);
    this.updateDeviceInfo(Object.assign({}, ...told) as UvInfo);
  }
  override onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void {
    // Has to be read before the call to the base class, which may store the new state. The
    // comparison below would then find no change.
    const { localConnected: wasLocal = false } = this.deviceInfo;
    super.onConnectStatusChange(localConnected, cloudConnected);
    // Only a change of the local connection counts, and only while the cloud is there: from false
    // to true with the cloud connected is told, while the loss of both at once is not.
    if (localConnected !== wasLocal && cloudConnected) this.events.onLocalChange(localConnected);
  }

  // The printer's settings.

  protected override readSettings(names: string | readonly string[]): Promise<PlainRecord> {
    // Takes one name or a list: "a" becomes ["a"], and ["a", "b"] stays as it is.
    return this.apis!.getConfigs({ data: { kv: [names].flat() } });
  }
  override get settingsForm(): SettingsForm {
    return plainConfig;
  }
  override async setDeviceName(name: string): Promise<void> {
    await super.setDeviceName(name);
    // Reached only after the base class has taken the name, so a refused one leaves the old name
    // on show. A name of nothing but spaces isn't shown either.
    if (name.trim()) this.updateDeviceInfo({ name, deviceName: name });
  }

  // Whether the printer can take an order now.

  readonly wake = wakerOf(this);
  isDeviceAvailable = ({ action }: { action?: UvDeviceAction } = {}): boolean => isAvailable(this, action);
  validateDeviceStatus = (action: UvDeviceAction): boolean => isAllowed(this, action);
  /**
   * Null means that nothing stands in the way. `assertUpdatable` relies on this, and otherwise
   * puts the text into the error that it raises.
   */
  resolveActionBlockReason = (action: UvDeviceAction): string | null => findBusyText(this, action);
  override get isHeadAtJob(): boolean {
    return isAtPrint(this);
  }
  override get isMoving(): boolean {
    const { currentDeviceMode, currentStatus } = this.deviceInfo;
    // A print may also rest before its first step.
    return super.isMoving || MOVING_MODES.includes(currentDeviceMode) || currentStatus === 'BEFORE_START';
  }
  isCanUpgradeFirmware = (): boolean => this.isDeviceAvailable({ action: 'upgrade' });
  protected override findBusyReason(action: UvDeviceAction): string | undefined {
    return findBusyKey(this, action);
  }
  getCurrentPallet = (): Promise<PalletKind> => getCurrentPallet(this);

  // The open project.

  get currentModeData(): PlainRecord {
    // The project holds the data and the printer keeps no copy, so both always show the same.
    return this.project.modeData;
  }
  set currentModeData(data: PlainRecord) {
    this.project.modeData = data;
  }
  updateCurrentModeData = () => this.project.readModeData();
  getProcessingData = () => this.canvasHelper.getProcessingData();
  getInkModeFromVyx = (request: InkModeRequest) => this.project.findInkMode(request);
  getMockVyxName = () => localStorage.getItem('mock_vyx') ?? '';
  setupMockData = (name: string) => this.project.openMock(name);

  // The printer's prints. Without a task, a command is for the one that the printer is working on.

  startPrintingCheck = (type = 'RIP_DEVICE') => this.processing.startPrintingCheck(type);
  /**
   * An empty id counts as none, and the command then goes to the current print. `updateDeviceInfo`
   * leaves such an empty id in `deviceInfo` when a task has ended.
   */
  cancelProcessing = (taskId?: string) =>
    taskId ? this.processManager.tasks.cancel(taskId) : this.processManager.cancelCurrent();
  pauseProcessing = (taskId?: string) =>
    taskId ? this.processManager.tasks.pause(taskId) : this.processManager.pauseCurrent();
  /**
   * For a named task, to go on is the same call as to start it.
   */
  continueProcess = (taskId?: string) =>
    taskId ? this.processManager.tasks.start(taskId) : this.processManager.continueCurrent();
  protected override readPrintingTime(): Promise<unknown> {
    return readPrintingTime(this);
  }

  prepareResume = () => this.taskQueue.prepareResume();
  startPowerDownResume = () => this.taskQueue.startPowerDownResume();
  cancelUploadRipSource = (taskId?: string) => cancelTransfer(this, taskId);
  fetchProcessingQueueTasks = () => readQueue(this);
  /**
   * Reads the whole queue anew for each call and keeps only the id, so a caller that needs both
   * should use `fetchProcessingQueueTasks` once.
   */
  fetchProcessingQueueTaskId = async () => (await readQueue(this)).processingTaskId;
  cancelProcessingQueueTask = (task?: TaskChoice) => cancelQueued(this, task);

  // The head, moved by hand.

  deviceCtrlStepMove = (move: StepMove) => this.moves.step(move);
  deviceCtrlStartMove = (move: AxisMove) => this.moves.start(move);
  deviceCtrlHomeAxis = ({ axis }: Pick<AxisMove, 'axis'>) => this.moves.home(axis);
  deviceCtrlHomeAll = () => this.moves.homeAll();
  deviceCtrlStopMove = () => {
    // A print that is just starting would go on with its checks, measure the height, and begin.
    if (this.processManager.isStarting) this.processManager.abandon();
    this.services.capture.withdraw();
    // Goes out last. If the stop came before the two calls above, the starting print or the
    // capture could still order a movement behind it.
    return this.deviceControl.stopMotion();
  };
  deviceCtrlGetPosition = () => this.deviceControl.getAxisPosition();

  // The heat of the heads. Without a head type, the heads of the prepared print are warmed up.

  startHeating = (headType?: number, targetTemp?: number) =>
    this.deviceControl.startHeating(headType ?? headTypeOf(this), targetTemp);
  stopHeating = () => this.deviceControl.stopHeating();
  getHeadTempStatus = () => computeHeadTempStatus(this);
  getHeadTempCoolingState = () => this.services.headTemp.getState();
  refreshHeadCoolingDoorStatus = () => this.services.headTemp.refreshDoorStatus();
  startHeadCooling = () => this.services.headTemp.startCooling();
  stopHeadCooling = () => this.services.headTemp.stopCooling();
  headTempContinueProcess = () => this.services.headTemp.continueProcess();
  simulateHeadOverheat = () => this.services.headTemp.simulateOverheatAlarm();
  startHeadTempPolling = (request: PollRequest) => this.services.headTemp.startPolling(request);
  stopHeadTempPolling = (request: PollRequest) => this.services.headTemp.stopPolling(request);

  // The nozzles.

  cleanPrintHead = (order: CleanOrder) => this.services.clean.run(order);
  wakePrintHead = (order: HeadWakeRequest) => this.services.wake.run(order);
  /**
   * Runs the same service as `wakePrintHead` and passes the request on unchanged, so a difference
   * between the two can come only from the request.
   */
  switchMoisturizingInk = (order: HeadWakeRequest) => this.services.wake.run(order);
  /**
   * Answers undefined when no parking is under way, and `await` then goes on at once. Otherwise
   * the promise is that of the `CLEANING` run, under which the parking is waited for.
   */
  whenParked = () => (this.services.wake.isParking ? this.runs.whenOver(CLEANING) : undefined);
  nozzleInspection = (order: NozzleInspectionOptions) => this.services.nozzle.run(order);
  cancelNozzleInspection = () => this.services.nozzle.cancel();

  // The picture of the plate behind the design.

  setBackgroundImg = (options?: CaptureOptions) => this.services.capture.captureBackground(options);
  cancelCisScan = () => this.services.capture.cancelScan();

  // Parts with calls of their own.

  readonly inkGuide = this.services.inkGuide;
  readonly initCalibration = this.services.initCalibration;
  readonly scanAlign = this.services.scanAlign;
  readonly printCali = this.services.printCali;
  readonly onboarding = this.services.onboarding;
  readonly preview3d = this.services.preview3d;

  // Firmware.

  override checkFirmwareHasUpdate() {
    return checkUvFirmware(this);
  }
  startFirmwareUpdate(): Promise<void> {
    return startUvUpdate(this);
  }
  override async ensureAccessoryUpgradeAllowed(): Promise<void> {
    await assertAwake(this);
    // The same order as in `assertUpdatable` for the printer's own firmware: first the sleep, then
    // the busy check for the action 'upgrade'.
    this.assertNotBusy('upgrade');
  }
  /**
   * There is room for one listener: a new one replaces the one before, and null takes it away.
   */
  setFirmwareUpgradeDeviceStateListener(listener: ModeListener | null): void {
    this.firmwareUpgradeDeviceStateListener = listener;
  }
  /**
   * An error in the listener ends here in the log, so that it can't break off the work of whoever
   * passes the mode on. Without a listener nothing happens.
   */
  dispatchFirmwareUpgradeDeviceState(mode: string): void {
    try {
      this.firmwareUpgradeDeviceStateListener?.(mode);
    } catch (error) {
      this.logError('dispatchFirmwareUpgradeDeviceState', error);
    }
  }
}
