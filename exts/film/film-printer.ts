import type { DeviceFormValues } from '@/ext-framework/contract/project-data';
import type { TimedPrinter } from '../printer-core/print-job';
import type { FilmApis } from './api/requests';
import type { FilmDefinition } from './definition/film-definition';
import type { HeadCare } from './device/head-care';
import type { FilmInfo } from './film-info';
import type { FilmPrintProcessor } from './print/print-processor';
import type { FilmProcessManager } from './process/film-process-manager';
import type { FilmSocketHandler } from './reports/socket-handler';
import type { PrintProcessUtils } from './rip-files/print-process-utils';
import type { SetUpPrinter } from './settings/setting-rows';
import type { FilmBusyState } from './tables/busy-states';
import type { FilmOperation } from './tables/operations';
import type { FilmTaskController } from './task-list/film-task-controller';
import type { ProcessingTaskBridge } from './task-list/processing-task-bridge';

export interface AvailabilityOptions {
  action?: FilmOperation;
  /** Tells the user why not; true by default. */
  isShowBusyTips?: boolean;
  /** Refuses the film that the roaster can't take; false by default. */
  isMaterialCheck?: boolean;
  /** Refuses while the printer starts up; true by default. */
  isStartUpCheck?: boolean;
}

/** The extension of one film printer, as its parts see it. */
export interface FilmPrinter extends SetUpPrinter, TimedPrinter {
  readonly config: FilmDefinition;
  apis: FilmApis | null;
  get deviceInfo(): FilmInfo;
  set deviceInfo(fields: FilmInfo);
  updateDeviceInfo(fields: FilmInfo): void;
  /** As `updateDeviceInfo`, for what the printer reports by itself: an older copy of the cloud doesn't overwrite that. */
  takeReported(fields: FilmInfo): void;

  /** The id of this installation of the app, which its tasks have on every printer. */
  readonly clientId: string;
  /** The page for debugging the process sets the parameters of a print. */
  isProcessDebug: boolean;
  /** This phone has started a check of the film's path. */
  isMovePapelFlag: boolean;

  // Places in the app's folder.
  readonly tempProjectPath: string;
  readonly workDesPath: string;
  readonly preTaskPath: string;
  readonly printInfoPath: string;
  /** What is packed for a printer that makes the print data itself. */
  readonly ripPreviewPath: string;
  readonly ripIccPath: string;

  // Whether the printer can take an order now.
  readonly isDeviceBusy: boolean;
  /** When the printer's mode was last seen to change. */
  readonly modeSince: number;
  readonly isDeviceStartup: boolean;
  /** The cloud carries no files, neither to the printer nor from it. */
  readonly isCloudOnly: boolean;
  readonly isInPVProcessing: boolean;
  isDeviceDisconnected(): boolean;
  disConnectDevice(): void;
  /** For requests of the native screens, which get a refusal as a failure. */
  assertNotBusy(operation: FilmOperation): void;
  /** The key or text of what is in the way, or the empty text. */
  getBusyTipsForAction(operation: FilmOperation): string;
  validateDeviceStatus(operation: FilmOperation, isShown?: boolean): boolean;
  isDeviceAvailable(options: AvailabilityOptions): boolean;
  /** Answers true when the chosen film is refused. */
  materialCheck(): boolean;
  /** Answers true when a lid is open. */
  gapOpenCheck(): boolean;

  /** Whether the printer has unfinished tasks, of any phone. */
  checkDeviceIsBusy(isShown?: boolean): Promise<boolean>;
  getBusyDescTips(state: FilmBusyState): string;

  /** Takes in what it reports of its work and its parts. */
  readonly socketHandler: FilmSocketHandler;

  // Its jobs.
  readonly processUtils: PrintProcessUtils;
  readonly processor: FilmPrintProcessor;
  readonly taskController: FilmTaskController;
  readonly processingTaskBridge: ProcessingTaskBridge;
  processManager: FilmProcessManager;

  /** The print parameters in force. */
  getDeviceFormValuesResolved(): DeviceFormValues;
  readonly headCare: HeadCare;
  /** Reads what was chosen for the last cleaning. */
  updateIntenstityAndHead(): void;
  toggoleSleepOrWake(status: 'P_IDLE' | 'P_SLEEP'): Promise<void>;
  /** Answers whether the printer is awake in the end. */
  wake(timeoutMs?: number): Promise<boolean>;
  showToast(icon: 'info' | 'success' | 'warning', message: string, uniqueId?: string): void;
}
