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

/** What the printer has reported under a topic. */
export type PushData = Record<string, unknown> & { info?: Record<string, unknown> };

/** A caller has to wait for a report before it sends the request that leads to it, or it could miss the report. */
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
  /** The native screens are open, and show the refusals. */
  readonly isKwsService: boolean;

  // Places in the app's folder; `/` between all names.
  readonly basePath: string;
  readonly cisScanResPath: string;
  /** The preview of the prepared job. */
  previewPath: string;
  readonly preview3dPath: string;
  nextPreview3dSlotPath(): string;
  /** A path in the form that the phone's kit takes. */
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

  // The printer's prints. A command that names no task is for the one that the printer works on.
  readonly taskQueue: TaskQueue;
  readonly shownPrint: ShownPrint;
  processManager: ProcessManager;
  pauseProcessing(taskId?: string): Promise<unknown>;
  continueProcess(taskId?: string): Promise<unknown>;
  cancelProcessing(taskId?: string): Promise<unknown>;

  /** The measured height of what lies in the printer. */
  readonly height: MeasuredHeight;
  /** Changes of the printer's state that still have to be confirmed. */
  readonly modeWatch: ModeWatch;
  /** Alarms that are on the screen: the printer repeats an alarm for as long as it lasts. */
  readonly shownAlarms: Set<string>;

  // Whether the printer can take an order now.
  isDeviceDisconnected(): boolean;
  isDeviceAvailable(options?: { action?: UvDeviceAction }): boolean;
  validateDeviceStatus(action: UvDeviceAction): boolean;
  /** Null when the action is allowed. */
  resolveActionBlockReason(action: UvDeviceAction): string | null;

  /** Answers whether the printer is awake in the end. `wakeDeviceIfSleeping` also waits until it has settled. */
  wake(timeoutMs?: number): Promise<boolean>;

  // What the printer tells.
  /** The task that has ended last: late reports may still speak of it. */
  readonly endedTaskId: string;
  /** Hands the state to an update that waits for it. */
  dispatchFirmwareUpgradeDeviceState(mode: string): void;
  reportWifiIdentity(mac: string, ip: string): void;
  updateDeviceInfo(fields: UvInfo): void;
  /** Takes in what the printer tells of itself. */
  handleDeviceInfo(record: MachineRecord): UvInfo;
  /** The last reports of all kinds, as the cloud keeps them. */
  takeAllDeviceInfo(answer: unknown): { deviceInfo?: UvInfo };
  setDeviceConfig(values: Record<string, unknown>, options?: SettingsWrite): Promise<void>;
  /** Undefined while the printer doesn't answer. */
  getDeviceConfig(query: ConfigQuery): Promise<Record<string, unknown> | undefined>;
}
