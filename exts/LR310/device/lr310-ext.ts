import { failureText } from '@/common/failure-text';
import { buildInstanceId } from '@/common/instance-id';
import { withTimeout } from '@/common/timing';
import { EstimatedTimeId } from '@/ext-framework/contract/algorithm';
import type { DeviceApis } from '@/ext-framework/contract/device-api';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { FRAMING_STATES } from '@/ext-framework/contract/job-stages';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { MachineState } from '@/ext-framework/contract/machine-state';
import type { Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import type { SettingsForm } from '@/ext-framework/core/base/write-settings';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { isRefusal } from '@/ext-framework/core/errors/order-failures';
import { hearWhileAsking } from '@/ext-framework/core/reports/ask-together';
import { DeviceExt } from '@/ext-framework/device-ext';
import { mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import type { ProcessingExt } from '@/ext-framework/processing/controller/processing-ext';
import { JobDelivery } from '@/ext-framework/processing/delivery/job-delivery';
import { isSeenToEnd, isSeenToPause } from '@/ext-framework/processing/delivery/seen-end';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import { checker, seriesCheckCodeMap } from '../checks';
import { lr310Definition, type SabloDefinition } from '../definition';
import type { Lr310FocusCoordinator } from '../focus/focus-coordinator';
import { Lr310Origin, type OriginState } from '../focus/origin';
import { Lr310Frame } from '../job/frame';
import { Lr310ProcessManager } from '../job/process-manager';
import { Lr310Processing } from '../job/processing';
import { Lr310ProcessingJob } from '../job/processing-job';
import { sabloMessages } from '../messages/sablo-messages';
import { toState } from '../states';
import { createDeviceCommandPort } from '../wire/command-port';
import type { WireEndpoint } from '../wire/wire';
import { settingsForm } from '../wire/wire';
import { Lr310DeviceEvents } from './device-events';
import { Lr310FactoryReset } from './factory-reset';
import { Lr310Firmware, Lr310FirmwareUpdateRunner } from './firmware';
import { routeReport } from './report-routing';
import { Lr310DeviceSettings } from './settings';

export interface SabloContexts extends ExtContexts {
  /** The definition of the other model. */
  config?: SabloDefinition;
}

/** What is open, plugged in or inserted. A field is missing until the machine has told it. */
export interface AddonStatus {
  /** The lid is open. */
  gapStatus?: boolean;
  UsbKeyLockStatus?: boolean;
  purifierExist?: boolean;
  [field: string]: unknown;
}

/** How long the app waits for the task that belongs to a state. */
const TASK_MS = 2000;

const SWITCH_KEYS = [
  'gapCheck',
  'gapCheckWithKey',
  'flameAlarm',
  'workingMode',
  'beepEnable',
  'enablePreheat',
  'homeAfterPowerOn',
  'purifierTimeout',
];

/** One Sablo. It has no page: the native screens make its programs and control it. */
export class Lr310Ext extends DeviceExt<LaserInfo> {
  declare config: SabloDefinition;
  declare apis: DeviceApis<WireEndpoint> | null;
  declare firmware: Lr310Firmware;
  override lang = mergeCatalogues(sharedMessages, sabloMessages);
  override readonly delivery: JobDelivery = new JobDelivery(this, {
    stop: 'cancelPrint',
    stopFrame: 'stopWalkBorder',
    pause: 'pausePrint',
    isStopped: () => isSeenToEnd(this),
    isPaused: (hasReported) => isSeenToPause(this, hasReported),
    taskAtWork: () => this.reportedTaskId ?? '',
  });
  readonly deviceCommandPort = createDeviceCommandPort(this);
  readonly deviceSettings = new Lr310DeviceSettings(this);
  readonly origin = new Lr310Origin(this);
  readonly processingJob = new Lr310ProcessingJob(this);
  readonly walkBorder = new Lr310Frame(this);
  readonly factoryReset = new Lr310FactoryReset(this);
  readonly firmwareUpdate = new Lr310FirmwareUpdateRunner(this);
  override processManager: Lr310ProcessManager;
  override minimizedProcessManager: MinimizedProcessManager = new MinimizedProcessManager(this);
  override events = new Lr310DeviceEvents(this);
  readonly checker = checker;
  override addonStatus: AddonStatus = {};
  /** The task that the machine has last named; undefined until it was asked. */
  private reportedTaskId?: string;
  private isSyncingTransport = false;

  constructor({ config = lr310Definition, ...contexts }: SabloContexts, platform: Platform) {
    super(config, contexts, platform, {
      processing: (ext) => new Lr310Processing(ext as ProcessingExt),
      firmware: (ext) => new Lr310Firmware(ext),
    });
    this.processManager = new Lr310ProcessManager(this);
    this.updateDeviceInfo({ fmUpdateStatus: this.firmwareUpdate.snapshot() });
  }

  override get settingsForm(): SettingsForm {
    return settingsForm;
  }

  override async renewSettings(): Promise<void> {
    await this.deviceSettings.getSettings().catch((error) => this.logError('renewSettings', error));
  }

  static getConfig(): SabloDefinition {
    return lr310Definition;
  }

  override get instanceId(): string {
    const { deviceCode, id } = this.config;
    return buildInstanceId(deviceCode || id, this.deviceInfo.snCode);
  }

  override get seriesCheckCodeMap() {
    return seriesCheckCodeMap;
  }

  // The connection.

  /** The machine's information contains its state, so the task has to be known before. */
  override async initDeviceInfo(droppedFields?: (keyof DeviceInfo)[]): Promise<LaserInfo> {
    const isNew = this.reportedTaskId === undefined || this.deviceInfo.currentStatus === 'DISCONNECT';
    if (isNew) await this.renewTask();
    return super.initDeviceInfo(droppedFields);
  }

  /** When the LAN or the cloud comes or goes, reports may have got lost, so the state is read again. */
  override onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void {
    const before = { local: this.deviceInfo.localConnected, cloud: this.deviceInfo.cloudConnected };
    super.onConnectStatusChange(localConnected, cloudConnected);
    const isOther = before.local !== localConnected || before.cloud !== cloudConnected;
    const isStill = (before.local || before.cloud) && (localConnected || cloudConnected);
    if (!isOther || !isStill || this.isSyncingTransport) return;
    this.isSyncingTransport = true;
    this.logInfo('[lr310] transport changed: sync processing status', before, {
      localConnected,
      cloudConnected,
    });
    this.events
      .onTransportChange()
      .catch((error) => this.logError('[lr310] transport sync failed', failureText(error)))
      .finally(() => {
        this.isSyncingTransport = false;
      });
  }

  deviceCmdParsing(frame: unknown): void {
    routeReport(this, frame);
  }

  deviceMqttMsgParsing(message?: { data?: unknown }): void {
    if (message?.data) routeReport(this, message);
  }

  updateAddonStatus(status: AddonStatus): void {
    this.addonStatus = { ...this.addonStatus, ...status };
  }

  // Its state.

  updateCurrentStatus(currentStatus: MachineState): void {
    this.updateDeviceInfo({ currentStatus });
    this.updateUsedDevice({ currentStatus });
  }

  /** The laser is warming up for a job that is still on its way. */
  get isWarmingAhead(): boolean {
    return this.processingJob.isWarmingAhead;
  }

  /** A job waits on the machine for its start. */
  get isWorkPrepare(): boolean {
    return this.deviceInfo.currentStatus === 'BEFORE_START';
  }

  takeReportedTask(taskId: string): void {
    this.reportedTaskId = taskId;
    this.updateDeviceInfo({ taskId });
  }

  /**
   * To be called before the state is read with a new connection. Another phone may have sent the machine a job, which the
   * end of a frame would otherwise stop.
   */
  async renewTask(): Promise<void> {
    const ask = () => withTimeout(this.getDeviceTaskId(), TASK_MS).catch(() => undefined);
    const { answer, renew } = await hearWhileAsking(this, async () => ({ taskId: await ask() }));
    const { taskId } = renew(answer);
    if (taskId) this.takeReportedTask(taskId);
    this.reportedTaskId ??= '';
  }

  /** If the machine doesn't answer, its last report counts. */
  async getCurrentStatus(): Promise<string> {
    try {
      return toState((await this.deviceCommandPort.getMachineStatus()).mode);
    } catch (error) {
      this.logError('[lr310] getCurrentStatus failed', failureText(error));
      return this.deviceInfo.currentStatus ?? 'IDLE';
    }
  }

  /** The task of the machine's present job, or the empty text. */
  async getDeviceTaskId(): Promise<string> {
    return (await this.askTask()) || (this.deviceInfo.taskId ?? '');
  }

  /** Undefined if the machine doesn't answer. */
  async askTask(): Promise<string | undefined> {
    try {
      const { taskId } = await this.deviceCommandPort.getDeviceConfigs();
      return typeof taskId === 'string' ? taskId : '';
    } catch (error) {
      this.logError('[lr310] getDeviceTaskId failed', failureText(error));
      return undefined;
    }
  }

  /** Fails while the machine is at work. */
  async ensureIdle(): Promise<void> {
    const isFraming = FRAMING_STATES.includes(this.deviceInfo.currentStatus ?? '');
    if (this.isInProcessing || isFraming) raiseCommonError(CommonError.BUSY);
  }

  /** After a reset, the known settings and the known origin are no longer true. */
  clearVolatileDeviceInfo(): void {
    this.updateDeviceInfo(Object.fromEntries(SWITCH_KEYS.map((key) => [key, undefined])));
    this.origin.forget();
  }

  // Its head.

  get focus(): Lr310FocusCoordinator {
    return this.origin.focus;
  }
  get isInitiatedOrigin(): boolean {
    return this.origin.isInitiated;
  }
  get isInitiatingOrigin(): boolean {
    return this.origin.isInitiating;
  }
  get currentOriginInitState(): OriginState {
    return this.origin.state;
  }
  updateOriginInitStatus(isHomed: boolean, isHoming: boolean): void {
    this.origin.update({ isHomed, isHoming });
  }
  republishOriginInitStatus(state?: OriginState): void {
    this.origin.publish(state);
  }

  // Its job.

  override get frame(): Lr310Frame {
    return this.walkBorder;
  }
  /** Doesn't use the machine's own request, as that would also end a job. */
  override stopWalkBorder(): Promise<void> {
    return this.frame.end();
  }
  estimatedTimeByGcodePath(gcodePath: string): Promise<number> {
    return this.estimateProcessingTime({
      id: EstimatedTimeId.LR310,
      useNewMotionVersion: true,
      gcodePath,
    });
  }

  override openFlameAlarm(): Promise<void> {
    return this.deviceSettings.setSwitch('flameAlarm', true);
  }
  confirmAfterFlame(): void {
    this.deviceErrorManager.confirmFlame();
  }
  continueProcessingAfterFlame(): void {
    this.confirmAfterFlame();
  }
  /**
   * The alarm goes only after the cancel, as until then the job burns on. A machine that has stopped by itself may refuse
   * the cancel.
   */
  async cancelProcessingAfterFlame(): Promise<void> {
    try {
      await this.deviceCommandPort.cancelProcessing();
    } catch (error) {
      if (this.isInProcessing || !isRefusal(error)) throw error;
    }
    this.confirmAfterFlame();
  }

  async startFirmwareUpdate(): Promise<void> {
    await this.firmwareUpdate.assertStartable();
    this.firmwareUpdate.start();
  }

  override dispose(): void {
    this.origin.forget();
    this.processManager.destroy();
    super.dispose();
  }
}
