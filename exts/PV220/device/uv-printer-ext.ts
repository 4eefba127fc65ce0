import { installAccessoryService } from '@/ext-framework/accessories/install-accessory-service';
import type { ExtDefinition } from '@/ext-framework/contract/definition';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { Platform } from '@/ext-framework/contract/platform';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { MachineRuns } from '@/ext-framework/core/runs/machine-runs';
import { MinimizedProcessManager } from '@/ext-framework/processing/process-manager/minimized-process-manager';
import { publishJob } from '@/ext-framework/processing/process-manager/publish-job';
import { borrowedStates } from '../calibration/borrowed-states';
import { findBusyKey } from '../checks/busy';
import { computeHeadTempStatus } from '../checks/heads';
import { getCurrentPallet } from '../checks/plates';
import { assertAwake } from '../checks/sleeping';
import { pv220Definition } from '../definition';
import { CanvasHelper } from '../job/canvas-helper';
import { type PreparingPrinter, Processing } from '../job/processing';
import type { UvDeviceAction } from '../model/device-actions';
import type { PalletKind } from '../model/hardware';
import { DeviceControl } from '../motion/device-control';
import { MeasuredHeight } from '../motion/measured-height';
import { ProcessManager } from '../process/process-manager';
import type { PushFrame } from '../push/expand-frame';
import { UvSocketHandler } from '../push/socket-handler';
import { TaskQueue } from '../queue/task-queue';
import { CalibDataManager } from '../scan/calib-data-manager';
import { CisScanManager } from '../scan/cis-scan-manager';
import { normaliseAllDeviceInfo } from '../state/all-info';
import { uvPushHandlers } from '../state/push-handlers';
import type { UvInfo } from '../uv-info';
import { UvServices } from '../uv-services';
import { UvDeviceEvents } from './device-events';
import { commonApp, uiApp } from './pages';
import { PrinterCare } from './printer-care';
import { initUVDeviceInfo, updateWorkingInfo } from './readings';
import { checkUvFirmware, startUvUpdate, UvFirmwareService } from './uv-firmware';

export interface UvContexts extends ExtContexts {
  config?: ExtDefinition<never>;
}

type ModeListener = (mode: string) => void;

/** One UV printer. */
export class UvPrinterExt extends PrinterCare implements PreparingPrinter {
  declare firmware: UvFirmwareService;
  override events: UvDeviceEvents = new UvDeviceEvents(this);
  readonly canvasHelper: CanvasHelper = new CanvasHelper(this);
  readonly socketHandler: UvSocketHandler<UvPrinterExt> = new UvSocketHandler<UvPrinterExt>(
    this,
    uvPushHandlers,
  );
  readonly calibDataManager: CalibDataManager = new CalibDataManager(this, this.cisScanResPath);
  readonly height: MeasuredHeight = new MeasuredHeight(this);
  readonly deviceControl: DeviceControl = new DeviceControl(this);
  readonly cisScanManager: CisScanManager = new CisScanManager(this, this.deviceControl);
  readonly services: UvServices = new UvServices(this);
  readonly taskQueue: TaskQueue = new TaskQueue(this);
  override processManager: ProcessManager;
  override minimizedProcessManager: MinimizedProcessManager;
  override commonApp = commonApp;
  override uiApp = uiApp;
  private firmwareUpgradeDeviceStateListener: ModeListener | null = null;

  constructor({ config = pv220Definition, ...contexts }: UvContexts, platform: Platform) {
    super(config, contexts, platform, {
      firmware: (ext) => new UvFirmwareService(ext),
      processing: (ext) => new Processing(ext as UvPrinterExt),
      runs: (ext) => new MachineRuns(ext, { states: borrowedStates(ext as UvPrinterExt) }),
    });
    installAccessoryService(this);
    this.updateDeviceInfo({
      hiddenStopTimes: true,
      status: 'Idle',
      power: 0,
      isPV220Device: true,
      rotaryOrient: 'top',
      static: { gratingExists: false },
    } as object as UvInfo);
    this.processManager = new ProcessManager(this);
    this.minimizedProcessManager = new MinimizedProcessManager(this);
    this.taskQueue.bindCleanupOnTerminalState();
    this.bindProcessManagerToAppMessages();
    const design = this.getMockVyxName();
    if (design) void this.setupMockData(design);
  }

  bindProcessManagerToAppMessages(): void {
    publishJob(this, this.processManager);
  }

  // What it tells when it is asked.

  override async initDeviceInfo(): Promise<DeviceInfo> {
    const info = await super.initDeviceInfo();
    // What the cloud has kept may be older than the printer's last report.
    if (this.connected) this.events.syncState();
    void this.getAccessories().catch((error) => this.logError('getAccessories', error));
    await this.initUVDeviceInfo();
    void this.updateWorkingInfo();
    this.services.onboarding.emitAutoStartIfNeeded();
    return info;
  }
  initUVDeviceInfo(): Promise<void> {
    return initUVDeviceInfo(this);
  }
  updateWorkingInfo(): Promise<void> {
    return updateWorkingInfo(this);
  }
  takeAllDeviceInfo(answer: unknown): { deviceInfo?: UvInfo } {
    try {
      const deviceInfo = normaliseAllDeviceInfo(this, answer);
      return deviceInfo ? { deviceInfo } : {};
    } catch (error) {
      console.error('getAllDeviceInfo: Unexpected error', error, answer);
      return {};
    }
  }

  override onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void {
    const { localConnected: wasLocal = false } = this.deviceInfo;
    super.onConnectStatusChange(localConnected, cloudConnected);
    if (localConnected !== wasLocal && cloudConnected) this.events.onLocalChange(localConnected);
  }

  // What it reports by itself.

  deviceCmdParsing(frame?: PushFrame | null): void {
    this.socketHandler.handleDeviceMqttMessage(frame);
  }
  deviceMqttMsgParsing(frame?: PushFrame | null): void {
    this.socketHandler.handleDeviceMqttMessage(frame);
  }
  setFirmwareUpgradeDeviceStateListener(listener: ModeListener | null): void {
    this.firmwareUpgradeDeviceStateListener = listener;
  }
  dispatchFirmwareUpgradeDeviceState(mode: string): void {
    try {
      this.firmwareUpgradeDeviceStateListener?.(mode);
    } catch (error) {
      this.logError('dispatchFirmwareUpgradeDeviceState', error);
    }
  }

  // What the native screens ask.

  protected override findBusyReason(action: UvDeviceAction): string | undefined {
    return findBusyKey(this, action);
  }
  getCurrentPallet(): Promise<PalletKind> {
    return getCurrentPallet(this);
  }
  getHeadTempStatus() {
    return computeHeadTempStatus(this);
  }

  // Firmware.

  override checkFirmwareHasUpdate() {
    return checkUvFirmware(this);
  }
  startFirmwareUpdate(): Promise<void> {
    return startUvUpdate(this);
  }
  override async ensureAccessoryUpgradeAllowed(): Promise<void> {
    await assertAwake(this);
    this.assertNotBusy('upgrade');
  }

  override dispose(): void {
    this.taskQueue.dispose();
    this.processManager.destroy();
    super.dispose();
  }
}
