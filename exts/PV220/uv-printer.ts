import type { ApiOperation, DeviceApis } from '@/ext-framework/contract/device-api';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { SettingsWrite } from '@/ext-framework/core/base/write-settings';
import type { TimedPrinter } from '../printer-core/print-job';
import type { ConfigQuery } from '../printer-core/printer-ext';
import type { CanvasHelper } from './job/canvas-helper';
import type { UvDeviceAction } from './model/device-actions';
import type { PushTopic } from './model/push-topics';
import type { MeasuredHeight } from './motion/measured-height';
import type { ProcessManager } from './process/process-manager';
import type { TaskQueue } from './queue/task-queue';
import type { ModeWatch } from './state/mode-watch';
import type { ShownPrint } from './state/shown-print';
import type { MachineRecord, UvInfo } from './uv-info';

/** The requests that the printer takes; `api/table.ts` says what each is. */
export type UvRequest =
  | 'ip'
  | 'syncDeviceState'
  | 'getAllDeviceInfo'
  | 'baseConfig'
  | 'getAirPurifierRunTime'
  | 'workingInfo'
  | 'getConfigs'
  | 'getPeripheralStatus'
  | 'getDeviceExtensionsConfig'
  | 'resetFactory'
  | 'inkPrime'
  | 'waterInInkStack'
  | 'whiteInkCycle'
  | 'getInkTank'
  | 'inkStackHeadCover'
  | 'getPrinterHeadInfo'
  | 'cleanPrintHead'
  | 'tempHumity'
  | 'switchMoisturizingInk'
  | 'maintenanceTank'
  | 'startHeating'
  | 'startHeadCooling'
  | 'stopHeadCooling'
  | 'deviceWakeup'
  | 'enterLowPower'
  | 'passthroughMCode'
  | 'checkBoardZeroDetection'
  | 'printHeadPositionCtrl'
  | 'motionAbsoluteMove'
  | 'motionRelativeMove'
  | 'getAxisPosition'
  | 'stopMotion'
  | 'resetAxisPosition'
  | 'scanStart'
  | 'getScanImage'
  | 'stopScan'
  | 'getCISCaliFile'
  | 'updateCISCaliFile'
  | 'getComCaliFile'
  | 'updateComCaliFile'
  | 'getPrinterCaliFile'
  | 'updatePrinterCaliFile'
  | 'getWaveFile'
  | 'startCalibration'
  | 'cancelCalibration'
  | 'finishCalibration'
  | 'startMeasure'
  | 'cancelMeasure'
  | 'finishMeasure'
  | 'startPrintCalibration'
  | 'processingControl'
  | 'processingUpload'
  | 'notifyTaskInfo'
  | 'createTask'
  | 'cancelTask'
  | 'getDeviceTasks'
  | 'powerDownInfo'
  | 'clearPowerDownInfo'
  | 'taskCacheInfo'
  | 'pausePrint'
  | 'notifyFirmwareUpgrade'
  | 'uploadMainFirmware'
  // Only called from outside.
  | 'getAllConfigs'
  | 'cleanInk'
  | 'rollerControl'
  | 'laminatorControl'
  | 'rotateControl'
  | 'whiteInkStirring'
  | 'inkTankInfo'
  | 'getLaminatorHeatTemp'
  | 'setLaminatorHeatTemp'
  | 'startRIP'
  | 'taskControl'
  | 'fileUploadRequest'
  | 'fileDownloadRequest'
  | 'fileTransferFinish'
  | 'resetWaitCount'
  | 'getOperateLog'
  | 'logTar'
  | 'customAccessoriesList'
  | 'downloadLog';

export type UvApis = DeviceApis & Record<UvRequest, ApiOperation>;

/** What the printer has told of itself under a topic. */
export type PushData = Record<string, unknown> & { info?: Record<string, unknown> };

/** Who waits for a report has to ask for it before he sends the request that leads to it. */
export interface PushSource {
  /** The next push of the topic. Fails after `ms`, when the signal is aborted and when the link is lost. */
  waitForSocketEvent(topic: PushTopic, ms: number, signal?: AbortSignal): Promise<PushData>;
}

export interface MotionResult {
  success: boolean;
  errCode?: unknown;
  reason?: string;
}

/**
 * The extension of the UV printer, as its parts see it. Each part adds the members by which the others reach it, under
 * the type that its own folder exports.
 */
export interface UvPrinter extends DeviceExtBase<UvInfo>, TimedPrinter {
  apis: UvApis | null;
  readonly socketHandler: PushSource;
  /** The native screens are there; refusals are shown by them. */
  readonly isKwsService: boolean;

  // Places in the app's folder; `/` between all names.
  readonly basePath: string;
  readonly cisScanResPath: string;
  /** Of the job that is prepared. */
  previewPath: string;
  readonly preview3dPath: string;
  nextPreview3dSlotPath(): string;
  /** As the phone's kit takes it. */
  transformPath(path: string): string;

  // While the app measures or calibrates by itself, the printer takes its orders in any state.
  inMeasureSession: boolean;
  inCalibrationSession: boolean;
  activeCancellationTask: unknown;
  cisSessionAbort: AbortController | null;
  cisCancelSeq: number;

  /** The print parameters in force, with the defaults of their mode. */
  currentModeData: Record<string, unknown>;
  /** The pictures of a film print. */
  designImageData: Record<string, unknown>;
  updateCurrentModeData(): Promise<unknown>;
  /** What the open project says, and what it looks like. */
  readonly canvasHelper: CanvasHelper;

  // Its prints. Unnamed, a command is for the one that the printer is at.
  readonly taskQueue: TaskQueue;
  readonly shownPrint: ShownPrint;
  processManager: ProcessManager;
  pauseProcessing(taskId?: string): Promise<unknown>;
  continueProcess(taskId?: string): Promise<unknown>;
  cancelProcessing(taskId?: string): Promise<unknown>;

  /** Of what lies in it. */
  readonly height: MeasuredHeight;
  /** What is not settled yet about its state. */
  readonly modeWatch: ModeWatch;
  /** It repeats an alarm for as long as it lasts. */
  readonly shownAlarms: Set<string>;

  // Whether the printer can take an order now.
  isDeviceDisconnected(): boolean;
  isDeviceAvailable(options?: { action?: UvDeviceAction }): boolean;
  validateDeviceStatus(action: UvDeviceAction): boolean;
  /** Nothing when the action is allowed. */
  resolveActionBlockReason(action: UvDeviceAction): string | null;

  /** Answers whether the printer is awake in the end. `wakeDeviceIfSleeping` also waits until it has settled. */
  wake(timeoutMs?: number): Promise<boolean>;

  // What it tells.
  /** The task that has ended last: late reports may still speak of it. */
  readonly endedTaskId: string;
  /** Hands the state to an update that waits for it. */
  dispatchFirmwareUpgradeDeviceState(mode: string): void;
  reportWifiIdentity(mac: string, ip: string): void;
  updateDeviceInfo(fields: UvInfo): void;
  /** Of itself. */
  handleDeviceInfo(record: MachineRecord): UvInfo;
  /** The last reports of all kinds, as the cloud keeps them. */
  takeAllDeviceInfo(answer: unknown): { deviceInfo?: UvInfo };
  setDeviceConfig(values: Record<string, unknown>, options?: SettingsWrite): Promise<void>;
  /** Nothing while it doesn't tell. */
  getDeviceConfig(query: ConfigQuery): Promise<Record<string, unknown> | undefined>;
}
