import { noteMachineTurn } from '@/common/as-saved';
import type { GenerateResult } from '@/gcode/context';
import type { Accessories } from '../../accessories/accessories';
import { EstimatedTimeId } from '../../contract/algorithm';
import type { ExtDefinition } from '../../contract/definition';
import type { DeviceException } from '../../contract/device-exception';
import type { DeviceInfo } from '../../contract/device-info';
import type { FirmwareCheckResult } from '../../contract/firmware';
import type { ProcessMode } from '../../contract/processing';
import type { DeviceFormValues } from '../../contract/project-data';
import type { FirmwareService } from '../../firmware/firmware-service';
import type { ParseRequest } from '../../processing/controller/job-preparation';
import type { ProcessController } from '../../processing/controller/process-controller';
import type { BatchTemplates } from '../../processing/job/batch-templates';
import type { GcodeBuilder } from '../../processing/job/gcode-builder';
import type { JobTasks } from '../../processing/job/job-tasks';
import type { PreparedJobs } from '../../processing/job/prepared-jobs';
import type { SegmentedProcess } from '../../processing/job/segmented-process';
import type { EstimateOptions } from '../../processing/job/time-estimate';
import type { WifiConfig } from '../ap-wifi/wifi-config';
import { assertWithinBed } from '../checks/bed-limits';
import { assertOutlined, lacksTabs } from '../checks/lost-shapes';
import type { SpeedElement } from '../job/speed-table';
import { showNativeWarning } from '../messages/native-warning';
import { MachineRuns } from '../runs/machine-runs';
import { Turns } from '../runs/turns';
import { DataManager, type ExtData } from '../state/data-manager';
import {
  type CanvasChange,
  type DeviceValueChange,
  ExtEvents,
  type ModeChangeOptions,
} from '../state/ext-events';
import type { DeviceExtBase } from './device-ext-base';
import type { ExtContexts } from './ext-context-base';
import { ExtMessageBase } from './ext-message-base';
import { ExtUtil } from './ext-util';
import type { ExtParts } from './parts';

/**
 * Puts an extension together. Host and pages call the extension, which passes the call on to the part. A model replaces
 * parts by its own after the base constructor.
 */
export abstract class DeviceExtParts<Info extends DeviceInfo = DeviceInfo> extends ExtMessageBase {
  isVisited?: boolean;
  util: ExtUtil;
  dataManager: DataManager;
  events: ExtEvents;
  readonly turns = new Turns();
  /** Calibrations, measurements and photos, which change settings of the machine while they run. */
  readonly runs: MachineRuns;
  processing: ProcessController;
  segmentedProcess: SegmentedProcess;
  firmware?: FirmwareService;
  wifiConfig: WifiConfig;
  gcodeBuilder: GcodeBuilder;
  accessoryControl: Accessories;
  tasks: JobTasks;
  readonly programs: PreparedJobs;
  batchTemplates: BatchTemplates;

  constructor(
    definition: ExtDefinition,
    contexts: ExtContexts,
    readonly parts: ExtParts,
  ) {
    super(definition, contexts, parts);
    const ext = this as unknown as DeviceExtBase;
    this.util = new ExtUtil(ext);
    this.dataManager = new DataManager(ext);
    this.events = new ExtEvents(ext);
    this.runs = parts.runs?.(ext) ?? new MachineRuns(ext);
    // The installation may have been ordered by another phone, or by this one before a restart of the app.
    this.turns.follow('install', () => this.firmware?.run.isToldToInstall ?? false);
    this.processing = parts.processing(ext);
    this.segmentedProcess = parts.segmentedProcess(ext);
    this.firmware = parts.firmware?.(ext);
    this.wifiConfig = parts.wifiConfig();
    this.gcodeBuilder = parts.gcodeBuilder(ext);
    this.accessoryControl = parts.accessoryControl(ext);
    this.tasks = parts.tasks(ext);
    this.programs = parts.programs(ext);
    this.batchTemplates = parts.batchTemplates(ext);
  }

  // Data. Records that are assigned are merged.

  get data(): ExtData {
    return this.dataManager.data;
  }
  set data(fields: ExtData) {
    this.dataManager.data = fields;
  }

  get extInfo(): Record<string, unknown> {
    return this.dataManager.extInfo;
  }
  set extInfo(fields: Record<string, unknown>) {
    this.dataManager.extInfo = fields;
  }

  /** Reading gives the type of the line of machines. Assigning a record is the same as `updateDeviceInfo`. */
  get deviceInfo(): Info {
    return this.dataManager.deviceInfo as Info;
  }
  set deviceInfo(fields: DeviceInfo | Info) {
    this.updateDeviceInfo(fields);
  }
  abstract updateDeviceInfo(fields: DeviceInfo | Info): void;

  // What happens to the device and its canvas.

  onConnected(): Promise<unknown> {
    return this.isVisited ? this.events.onVisited() : this.events.onConnected();
  }
  onDisconnect(reason?: unknown): void {
    this.events.onDisconnect(reason);
  }
  onReceiveError(error: DeviceException): void {
    this.events.onReceiveError(error);
  }
  onActive(): unknown {
    noteMachineTurn();
    this.programs.noteTurn();
    return this.events.onActive();
  }
  onInactivate(): unknown {
    return this.events.onInactivate();
  }
  endFrameAndRuns(): Promise<unknown> | undefined {
    return this.events.endFrameAndRuns();
  }
  onCanvasIdUpdate(change: CanvasChange): void {
    this.events.onCanvasIdUpdate(change);
  }
  onDeviceModeChange(next?: ProcessMode, previous?: ProcessMode, options?: ModeChangeOptions): void {
    this.events.onDeviceModeChange(next, previous, options);
  }
  onDeviceValueChange(change: DeviceValueChange, options?: ModeChangeOptions): void {
    this.events.onDeviceValueChange(change, options);
  }

  // The job.

  parseData(request: ParseRequest): Promise<unknown> {
    return this.processing.parseData(request);
  }
  /** Models with checks of their own throw when one of them refuses. */
  intoProcessing(): void | Promise<void> {
    this.processing.intoProcessing();
  }
  pushProcessingStatusToMessageCenter(status: string): void {
    this.processing.pushProcessingStatusToMessageCenter(status);
  }
  get isScreenPrintLayerProcess(): boolean {
    return this.segmentedProcess.isScreenPrint;
  }
  resetLayerOrder(): void {
    this.segmentedProcess.resetLayerOrder();
  }
  updateLayerOrderData(status: string, timeUse: number): void {
    this.segmentedProcess.updateLayerOrderData(status, timeUse);
  }
  retrieveOriginalGcode(): string | string[] {
    return this.segmentedProcess.retrieveOriginalGcode();
  }
  /** Lets a generator make the programs of a project, or only its frame, for this machine. */
  generatePrograms(isFrameOnly: boolean, make: () => Promise<GenerateResult>): Promise<GenerateResult> {
    return this.programs.generate(isFrameOnly, async () => {
      const result = await make();
      assertWithinBed(this, result.dataParser);
      if (isFrameOnly) return result;
      assertOutlined(result.dataParser);
      if (lacksTabs(result.dataParser)) showNativeWarning(this, 'device.process.break_point_build_fail_tip');
      return result;
    });
  }
  /** Makes the device's next task, from the job that was prepared for it or from the task that is repeated. */
  async genTaskIdApp(taskId?: string): Promise<void> {
    await this.tasks.begin({ repeated: taskId });
  }
  async genTaskId(): Promise<string> {
    const own = () => this.taskManager.getTask(this.deviceInfo.snCode ?? '').id;
    await this.genTaskIdApp(this.againProcess ? own() : '');
    return own();
  }
  estimateProcessingTime(options: EstimateOptions & { gcodePath?: string }): Promise<number> {
    return this.tasks.estimateProcessingTime(options);
  }
  /** The estimate for the job that runs now. Layered jobs are estimated layer by layer. */
  calCulateEstimatedTime(options: EstimateOptions & { gcodePath?: string }): Promise<number> {
    const estimator = this.isScreenPrintLayerProcess ? this.segmentedProcess : this.tasks;
    return estimator.estimateProcessingTime(options);
  }
  estimatedTime(): Promise<number> {
    return this.calCulateEstimatedTime({ id: EstimatedTimeId[this.id], useNewMotionVersion: true });
  }

  // Batches, for hosts that have templates for them.

  get batchTemplateData() {
    return this.batchTemplates.batchTemplateData;
  }
  get originBatchTemplateData() {
    return this.batchTemplates.originBatchTemplateData;
  }
  get isBatchTemplateEmpty(): boolean {
    return this.batchTemplates.isBatchTemplateEmpty;
  }
  get batchTemplateStatus() {
    return this.batchTemplates.batchTemplateStatus;
  }
  toggleBatchProcessModalVisible(isVisible: boolean): void {
    this.batchTemplates.toggleBatchProcessModalVisible(isVisible);
  }
  checkVariableElement(): boolean {
    return this.batchTemplates.checkVariableElement();
  }
  getBatchTemplateData(): Promise<void> {
    return this.batchTemplates.getBatchTemplateData();
  }
  initBatchTemplateSkipped(): void {
    this.batchTemplates.initBatchTemplateSkipped();
  }
  calculateBatchTemplateStatus<T extends object>(places: T[]) {
    return this.batchTemplates.calculateBatchTemplateStatus(places);
  }
  skipBatchTemplate(order: number): void {
    this.batchTemplates.skipBatchTemplate(order);
  }

  // The design.

  getSpeedScope(params: DeviceFormValues, element: SpeedElement) {
    return this.util.getSpeedScope(params, element);
  }
  checkIsFlammability(): boolean {
    return this.util.checkIsFlammability();
  }
  hasLaserElement(): boolean {
    return this.util.hasLaserElement();
  }
  getProcessPreviewShot(scale?: number, fileName?: string) {
    return this.util.getProcessPreviewShot(scale, fileName);
  }

  // Firmware, network and accessories.

  getModalContentByType(...args: Parameters<ExtUtil['getModalContentByType']>) {
    return this.util.getModalContentByType(...args);
  }
  async checkFirmwareShouldUpdate(isManual = false, isDelayed = false): Promise<unknown> {
    console.log('checkFirmwareShouldUpdate', isManual, isDelayed);
    return this.firmware?.checkShouldUpdate(isManual, isDelayed);
  }
  get checkFirmwareUpdateResult(): Partial<FirmwareCheckResult> {
    return this.firmware?.checkResult ?? {};
  }
  async checkFirmwareHasUpdate(): Promise<FirmwareCheckResult | null | undefined> {
    return this.firmware?.checkHasUpdate();
  }
  setWifiInfoByExtId(ssid: string, password: string, extId: string): Promise<boolean> {
    return this.wifiConfig.setWifiInfoByExtId(ssid, password, extId);
  }
  getConnectedList() {
    return this.accessoryControl.getConnectedList();
  }
  findConnectedPurifier() {
    return this.accessoryControl.findConnectedPurifier();
  }
  getAccessories() {
    return this.accessoryControl.getAccessories();
  }
  getPurifierInfo() {
    return this.accessoryControl.getPurifierInfo();
  }
  setPurifierGear(level: number) {
    return this.accessoryControl.setPurifierGear(level);
  }
  deletePurifier(id?: string) {
    return this.accessoryControl.deletePurifier(id);
  }
  isDongleConnected() {
    return this.accessoryControl.isDongleConnected();
  }
  searchAccessory() {
    return this.accessoryControl.searchAccessory();
  }
  stopSearchAccessory() {
    return this.accessoryControl.stopSearchAccessory();
  }
  connectAccessory(mac: string) {
    return this.accessoryControl.connectAccessory(mac);
  }
  getAccessoriesGcode() {
    return this.accessoryControl.getAccessoriesGcode();
  }
  checkAccessoryFirmwareHasUpdate() {
    return this.accessoryControl.checkAccessoryFirmwareHasUpdate();
  }
  startAccessoryFirmwareUpdate() {
    return this.accessoryControl.startAccessoryFirmwareUpdate();
  }
  getAccessoryFirmwareUpdateStatus() {
    return this.accessoryControl.getAccessoryFirmwareUpdateStatus();
  }
  isDeviceFirmwareUpgrading() {
    return this.accessoryControl.isDeviceFirmwareUpgrading();
  }
  /** Whether the machine works on something that its state doesn't show, such as the job of another phone. */
  get hasUntoldJob(): boolean {
    return false;
  }
  /** Models override this to throw while their machine can't update its accessories. */
  ensureAccessoryUpgradeAllowed(): unknown {
    return undefined;
  }

  override dispose(): void {
    this.runs.dispose();
    super.dispose();
  }
}
