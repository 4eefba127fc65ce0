import { buildInstanceId } from '@/common/instance-id';
import type { AccessoryCommands, AccessoryService } from '../../accessories/accessory-service';
import type { KeyValueStorage } from '../../contract/app-context';
import type { ExtDefinition } from '../../contract/definition';
import type { DeviceApis, DeviceRequest } from '../../contract/device-api';
import type { DeviceInfo } from '../../contract/device-info';
import type { DeviceLink, Ext, ExtConnector } from '../../contract/ext';
import type { ExtEventArgs } from '../../contract/ext-events';
import { busyStages } from '../../contract/job-stages';
import type { MachineFrame, MachineJob } from '../../contract/machine-job';
import { Orders } from '../../contract/orders';
import type { ConnectionType, Platform } from '../../contract/platform';
import type { MinimizedProcesses, ProcessManager } from '../../contract/processing-services';
import { CommonError, failureOf, raiseCommonError } from '../checks/common-error';
import { type ApiOverride, applyApiOverrides } from '../definition/api-overrides';
import { isAtWork, mapProcessingState } from '../job/processing-state';
import { usedDeviceTime } from '../job/used-device-time';
import { askTogether } from '../reports/ask-together';
import { FirstAnswers } from '../reports/first-answers';
import { takeTurns } from '../runs/take-turns';
import { PathStore, type PathValues } from '../state/path-store';
import { defaultPageViewConfig } from '../state/ui-state';
import { CommandWaiters, type WaitOptions } from './command-waiters';
import { DeviceExtParts } from './device-ext-parts';
import type { ExtContexts } from './ext-context-base';
import type { ExtParts } from './parts';
import { type SettingsForm, sendSettings, userConfig, writeSettings } from './write-settings';

/** The live extension of one device: every model's `Ext` derives from it. */
export class DeviceExtBase<Info extends DeviceInfo = DeviceInfo> extends DeviceExtParts<Info> implements Ext {
  /** Messages by locale, merged into the host's translations. */
  lang?: Record<string, object>;
  apis: DeviceApis | null = null;
  /** Absent while disconnected. */
  device?: DeviceLink;
  connector?: ExtConnector;
  readonly orders = new Orders();
  readonly firstAnswers = new FirstAnswers(this);
  /** The design file that a job is made from. */
  vyxFilePath = '';
  isShowingFlammability = false;
  pageViewConfig = defaultPageViewConfig();
  readonly storage: KeyValueStorage;

  // What only some models have.
  commonApp?: Ext['commonApp'];
  uiApp?: Ext['uiApp'];
  processManager?: ProcessManager;
  minimizedProcessManager?: MinimizedProcesses;
  md?: Ext['md'];
  accessories?: AccessoryService;
  batchProcess?: { readonly isBatchProcess: boolean };
  curve?: { updateCylCurveMeasureData(): unknown };
  /** Reads the versions of the linked accessories. */
  getAccessoryVersions?(): Promise<unknown>;

  private readonly waiters = new CommandWaiters(this.createLogger('[指令]'));
  private readonly pageState = new PathStore(
    { processingMode: 'LASER_PLANE', processing: { visible: false }, cylinderPreviewVisible: false },
    { 'processing.visible': { after: (isVisible) => void this.showFullProjectView(isVisible) } },
  );

  constructor(
    definition: ExtDefinition,
    contexts: ExtContexts,
    readonly platForm: Platform,
    parts: ExtParts,
  ) {
    super(definition, contexts, parts);
    this.storage = this.appContext.utils.storage();
    const { cover, power = 0 } = definition;
    this.updateDeviceInfo({ cover, snCode: '', power, version: '' });
  }

  // The connection.

  async init(link: DeviceLink, type: ConnectionType): Promise<{ info: DeviceInfo }> {
    this.data = { connectType: type };
    // A copy for this connection: otherwise a start that is tried again would add the overrides twice.
    this.apis = takeTurns(this, link.apis, this.getProtocolConfig(type));
    this.overrideApis({
      deviceInfo: async (read) => {
        const info = await read!<DeviceInfo | undefined>();
        this.extInfo = { laserHeadNotDetected: !info?.power };
        return info;
      },
      setDeviceName: async (rename, _ext, request?: DeviceRequest | string) => {
        await rename!(request as DeviceRequest);
        const name =
          typeof request === 'string' ? request : (request?.data as DeviceInfo | undefined)?.deviceName;
        this.updateUsedDevice({ name });
        this.updateDeviceInfo({ name, deviceName: name });
      },
    });
    this.device = link;
    this.updateDeviceInfo({ connectIdentity: link.connectIdentity });
    try {
      return { info: await this.firstAnswers.read() };
    } catch (error) {
      // If the link stayed, the next channel that comes up would mark the device as connected, though its start has failed.
      if (this.device === link && !this.connected) this.device = undefined;
      throw error;
    }
  }

  /** Reads the device's information anew, except for the dropped fields. */
  async initDeviceInfo(droppedFields: (keyof DeviceInfo)[] = []): Promise<DeviceInfo> {
    const start = Date.now();
    // The answer may have several parts, and be older than a report that arrives before the last of them.
    return askTogether(this, async () => {
      const info = { ...(await this.readDeviceInfo()) };
      this.log('base initDeviceInfo ', Date.now() - start, 'ms');
      for (const field of droppedFields) delete info[field];
      return info;
    });
  }

  private async readDeviceInfo(): Promise<DeviceInfo | undefined> {
    const { getAllDeviceInfo, deviceInfo } = this.apis!;
    if (!this.connector?.isMqttConnected || !getAllDeviceInfo) return deviceInfo({});
    return (await getAllDeviceInfo<{ deviceInfo: DeviceInfo }>()).deviceInfo;
  }

  overrideApis(overrides: Record<string, ApiOverride<this>>): void {
    applyApiOverrides(overrides, this);
  }

  /** Emits no event, as the host already knows its channels. */
  onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void {
    const connected = localConnected || cloudConnected;
    const { localConnected: wasLocal } = this.deviceInfo;
    const isBackInLan = localConnected && wasLocal === false && this.connected;
    // Without the LAN, the cloud takes a while to notice that a machine was switched off: waiting orders for a job lapse. A
    // frame burns nothing, so it may wait.
    if (wasLocal && !localConnected && connected) {
      const reason = failureOf(CommonError.CLOUD_ONLY);
      this.orders.lapse(reason, ['job']);
      this.runs.cancelQueued(reason);
    }
    Object.assign(this.deviceInfo, { localConnected, cloudConnected, connected });
    if (!connected) this.connected = false;
    else if (this.device) this.connected = true;
    // Gives back what could not be given back through the cloud.
    if (isBackInLan) void this.runs.settle();
  }

  handleMqttMessage(message: { module?: string }): unknown {
    const { mqttActions } = this.parts;
    const { module = '' } = message;
    return Object.hasOwn(mqttActions, module) ? mqttActions[module]!(this, message) : undefined;
  }

  /** Resolves when the device sends the command. Of several callers for one command the last is served. */
  whenReceiveCmd(command: string, ms?: number, options?: WaitOptions): Promise<string> {
    return this.waiters.wait(command, ms, options);
  }

  executeCmdResolveMap(command: string): void {
    this.waiters.arrived(command);
  }

  get frame(): MachineFrame | undefined {
    return undefined;
  }

  /** Models without a `processManager` bring another one. */
  get job(): MachineJob | undefined {
    return this.processManager;
  }

  get connected(): boolean {
    return this.data.connected ?? false;
  }
  set connected(connected: boolean) {
    this.data = { connected };
  }

  get connectType(): ConnectionType | undefined {
    return this.data.connectType;
  }
  set connectType(connectType: ConnectionType | undefined) {
    this.data = { connectType };
  }

  get isInProcessing(): boolean {
    const { currentStatus } = this.deviceInfo;
    if (!this.connected || !currentStatus) return false;
    const mapped = mapProcessingState(this, currentStatus) ?? '';
    return busyStages.includes(currentStatus) || busyStages.includes(mapped);
  }

  /**
   * The machine works on a job, whichever phone has begun it, or rests between two steps. Another order to the head would
   * spoil the job.
   */
  get isHeadAtJob(): boolean {
    return isAtWork(this) || this.isJobAtRest;
  }
  /** The machine reports that it is idle, but may go on with its job. */
  get isJobAtRest(): boolean {
    return this.delivery?.isJobAtRest ?? false;
  }
  /** The machine has a job or a frame of any phone, or may go on with one by itself. */
  get isInUse(): boolean {
    return this.isInProcessing || this.isJobAtRest;
  }
  override get isMoving(): boolean {
    return super.isMoving || this.isJobAtRest;
  }
  get isUpdating(): boolean {
    return this.turns.isAt('update') || this.turns.isAt('install');
  }
  /** Brings jobs to the machine. Only some lines have it. */
  declare readonly delivery?: { readonly isJobAtRest: boolean };

  // Who and where the device is.

  get instanceId(): string {
    return buildInstanceId(this.id, this.deviceInfo.snCode);
  }

  get isMobile(): boolean {
    return this.platForm === 'Mobile';
  }

  get isPad(): boolean {
    return this.platForm === 'Pad';
  }

  /** Merges the fields into the known data of the machine and tells all listeners. */
  override updateDeviceInfo(fields: DeviceInfo | Info): void {
    this.dataManager.deviceInfo = fields;
  }

  /** Emits only these fields, so that the state and `isInProcessing` always match. */
  emitDeviceInfoUpdate(): void {
    const { instanceId, isInProcessing } = this;
    const { currentStatus } = this.deviceInfo;
    this.emit('UPDATE_DEVICE_INFO', { instanceId, currentStatus, isInProcessing });
  }

  updateExtInfo(fields: Record<string, unknown>): void {
    this.extInfo = fields;
  }

  async setDeviceName(name: string): Promise<void> {
    if (!name.trim()) {
      this.ui.showOvdToast({ icon: 'info', message: 'device.setting.name_is_empty' });
      raiseCommonError(CommonError.OPERATION_FAIL);
    }
    await this.apis!.setDeviceName({ data: { deviceName: name } });
  }

  get settingsForm(): SettingsForm {
    return userConfig;
  }

  /** For models: asks the machine for settings that another phone may have changed. Without an answer the known ones stay. */
  async renewSettings(): Promise<void> {}

  /** Doesn't wait for the device: pages follow what it reports. */
  setConfigs(request: DeviceRequest): void {
    sendSettings(this, request).catch((error) => this.deviceContext.logger.error('setConfigs', error));
  }

  saveUsedDevice(): void {
    const { config, id } = this;
    this.updateUsedDevice({
      guideUrl: config.supportUrls?.guide,
      productID: config.productID,
      extId: id,
      name: this.deviceInfo.name,
      updateTime: usedDeviceTime(),
    });
  }

  /** For models that keep a record of the devices that were used. */
  updateUsedDevice(_fields: Record<string, unknown>): void {}

  /** Takes what the cloud knows of the device; for models with a path through the cloud. */
  updateMqttDeviceInfo(_result: object): void {}

  // Checks and safety.

  /** Codes of the model's own checks, by name. */
  get seriesCheckCodeMap(): Readonly<Record<string, string>> {
    return {};
  }

  resolveCheckCode(checkName: string): string | undefined {
    return this.seriesCheckCodeMap[checkName] ?? this.parts.checks.codeOf(checkName);
  }

  checkIsFlameAlarmOpen(): boolean {
    return true;
  }

  openFlameAlarm(): Promise<void> {
    return writeSettings(this, { flameLevelHLSelect: 1 });
  }

  /** The commands of the linked accessories. */
  get accessInfo(): AccessoryCommands | undefined {
    if (!this.accessories) this.logError('accessInfo: accessories service not installed');
    return this.accessories?.accessInfo;
  }

  allFeatureSupports(): Record<string, boolean> {
    return this.parts.allFeatureSupports(this);
  }

  // The extension's own data and pages.

  get canvasId(): string {
    return this.data.canvasId ?? '';
  }
  set canvasId(canvasId: string) {
    this.data = { canvasId };
  }

  getCustomProjectData(): Record<string, unknown> {
    return this.data.customProjectData ?? {};
  }

  setCustomProjectData(customProjectData: Record<string, unknown>): void {
    this.data = { customProjectData };
  }

  get reactiveData(): Record<string, unknown> {
    return this.pageState.data;
  }

  updateReactiveData(path: string, value: unknown): void;
  updateReactiveData(values: PathValues): void;
  updateReactiveData(path: string | PathValues, value?: unknown): void {
    const values: PathValues = typeof path === 'string' ? [[path, value]] : path;
    for (const pair of values) void this.pageState.updateByPath(...pair);
  }

  private async showFullProjectView(full: unknown): Promise<void> {
    const { IsActiveTab } = this.deviceContext.commonEventNames;
    if (!IsActiveTab) return;
    const isActive = await this.postMessageToMain(IsActiveTab, { tabId: this.appContext.projectId });
    if (isActive === true) await this.postMessageToMain('FullProjectView', { full });
  }

  updateTabInfo(): void {
    const { name: extId, canSwitchPower, defaultPower } = this.config;
    const power = canSwitchPower ? `${this.deviceInfo.power || defaultPower || 0}W` : '';
    void this.postMessageToMain('UpdateTabInfo', { id: this.appContext.projectId, extId, power });
  }

  setKeepAliveMsg(message: ExtEventArgs['SET_KEEP_ALIVE_MESSAGE'][0]): void {
    this.emit('SET_KEEP_ALIVE_MESSAGE', message);
  }

  showNewFirmwareDialog(): void {
    this.ui.showNewFirmwareDialog(this);
  }
}
