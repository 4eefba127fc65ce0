import type { AppContext, Component, Ref } from 'vue';
import type { EventEmitter } from '@/common/events';
import type { GenerateResult } from '@/gcode/context';
import type { ExtAppContext } from './app-context';
import type { ExtDefinition, WorkArea } from './definition';
import type { ApiEntry, DeviceApis, DeviceRequest } from './device-api';
import type { ExtDeviceContext } from './device-context';
import type { DeviceException } from './device-exception';
import type { DeviceInfo } from './device-info';
import type { ExtEventArgs, WalkBorderParams } from './ext-events';
import type { FirmwareCheckResult } from './firmware';
import type { MachineFrame, MachineJob } from './machine-job';
import type { Orders } from './orders';
import type { ConnectionType, Platform } from './platform';
import type { ImageType, ProcessingType, ProcessMode } from './processing';
import type {
  ExtProcessing,
  MinimizedProcesses,
  ProcessingTaskBridge,
  ProcessManager,
} from './processing-services';
import type {
  DeviceFormValues,
  ProcessingParams,
  ProcessingTypeEntry,
  ProjectDataSource,
} from './project-data';

/** What an extension uses of the host's connection to its device. */
export interface ExtConnector {
  readonly isLocalConnected: boolean;
  readonly isCloudConnected: boolean;
  /** The cloud gets no reports from the machine any more, but may still pass requests on to it. */
  readonly isBrokerLost?: boolean;
  /** True only while the cloud channel is up and the LAN channel is not. */
  readonly isMqttConnected: boolean;
  /** The LAN channel speaks the new protocol. */
  readonly isNewProtocol: boolean;
  /** A connection that was lost may still deliver a stop to the machine. */
  readonly isStopDue?: boolean;
  /** Sends a request through the cloud, also while the LAN carries all others. */
  requestByCloud?<T = unknown>(entry: ApiEntry, request?: DeviceRequest): Promise<T>;
}

/** The connection that `init` hands to an extension. */
export interface DeviceLink {
  apis: DeviceApis;
  /** The address in use. */
  connectIdentity: string;
  /** Disconnects as the user's own action. */
  closeConnect(): unknown;
}

/** A device extension as the host sees it. */
export interface Ext extends EventEmitter<ExtEventArgs> {
  readonly id: string;
  /** `extId:snCode`, or the extension id alone while the serial number is not known. */
  readonly instanceId: string;
  readonly version: string;
  /** Messages by locale, merged into the host's translations. */
  readonly lang?: Record<string, object>;
  readonly config: ExtDefinition;
  readonly appContext: ExtAppContext;
  readonly deviceContext: ExtDeviceContext;

  // Components of the model for the host's pages. Each gets the extension as `ext`.
  readonly commonApp?: { readonly DeviceDetail?: Component };
  readonly uiApp?: { readonly DeviceSetting?: Component; readonly Debug?: Component };

  // Written by the host.
  createTime?: string;
  useNewProtocol: boolean;
  connector?: ExtConnector;
  dataSource?: ProjectDataSource | null;
  get walkBorderParams(): WalkBorderParams;
  set walkBorderParams(params: WalkBorderParams);
  hasUploadGcode: boolean;
  firstStartProcess: boolean;

  /** Reading gives the live record; an assigned record is merged into it and announced. */
  get deviceInfo(): DeviceInfo;
  set deviceInfo(info: DeviceInfo);
  connected: boolean;
  /** Absent while disconnected. */
  readonly device?: DeviceLink;
  readonly apis?: DeviceApis | null;
  readonly isInProcessing: boolean;
  /** Film printers only, in place of `isInProcessing`: the printer works, or rests between two steps. */
  readonly isInPVProcessing?: boolean;
  /**
   * The machine works on a job, whichever phone has begun it. Also true between two steps, when it reports that it is idle.
   */
  readonly isHeadAtJob?: boolean;

  setUiAppContext(context: AppContext | undefined): void;
  getProtocolConfig(type: ConnectionType): ApiEntry[] | undefined;
  init(link: DeviceLink, type: ConnectionType): Promise<{ info: DeviceInfo }>;
  initDeviceInfo(droppedFields?: string[]): Promise<DeviceInfo>;
  /** The app has connected by itself, to give the machine back what a run has borrowed. The user sees nothing of it. */
  isVisited?: boolean;
  onConnected(): Promise<unknown>;
  onDisconnect(reason?: unknown): void;
  onConnectStatusChange(localConnected: boolean, cloudConnected: boolean): void;
  /** The extension becomes the host's current device. */
  onActive(): unknown;
  onInactivate(): unknown;
  /**
   * To be called before a connection ends: ends what nobody could end without it, such as a frame. A job goes on. Returns a
   * promise of that end when there is something to end.
   */
  endFrameAndRuns?(): Promise<unknown> | undefined;
  /** Settles when work is over that must not be left half done. The connection may end only then. */
  whenParked?(): Promise<unknown> | undefined;
  /** Parsers of the device's reports over the LAN and over the cloud. */
  deviceCmdParsing?(message: unknown): void;
  deviceMqttMsgParsing?(message: unknown): void;
  /** Device messages that the framework itself serves. */
  handleMqttMessage(message: { module?: string }): unknown;

  readonly deviceDataValues: Partial<Record<ProcessMode, DeviceFormValues>>;
  readonly elementDataValues?: ElementDefaults | (() => ElementDefaults);
  getProcessingTypes(filter?: { mode?: ProcessMode; imageType?: ImageType }): ProcessingTypeEntry[];
  getSpeedScope?(
    formValues: DeviceFormValues,
    options: { processingType: ProcessingType },
  ): { min?: number; max?: number };
  getCurrentArea(mode: ProcessMode): { base: WorkArea; current: WorkArea };

  /** The machine's jobs and its frame; the heat press has neither. A `processManager` is the `job`, too. */
  readonly job?: MachineJob;
  readonly frame?: MachineFrame;
  readonly orders: Orders;
  readonly processing: ExtProcessing;
  /**
   * Has a generator make the programs of a project, or its frame alone, as this machine's own: jobs and frames of
   * other machines are made at the same paths.
   */
  generatePrograms(isFrameOnly: boolean, make: () => Promise<GenerateResult>): Promise<GenerateResult>;
  readonly processManager?: ProcessManager;
  readonly minimizedProcessManager?: MinimizedProcesses;
  readonly processingTaskBridge?: ProcessingTaskBridge;
  generateProcessingTask(status: string): Promise<unknown>;
  pushProcessingStatusToMessageCenter(status: string): unknown;
  handleProcessingTaskStatus?(status: string): string;
  getProcessAccessoriesGcode?(): unknown;
  getAccessoriesGcode?(): unknown;
  killGcodeWorker(): unknown;

  readonly deviceErrorManager: {
    /** The last error accepted. */
    readonly newDeviceError: Ref<Partial<DeviceException>>;
    readonly isShowDeviceErrorModal: Ref<boolean>;
    /** The device has reported a flame, and the user has not dealt with it yet. */
    readonly hasFlame: boolean;
    /** When the device has reported its last flame, on the page's own clock; 0 before the first. */
    readonly flameAt?: number;
    insertDeviceError(error: DeviceException): void;
    closeDeviceErrorModal(): void;
    /** The user has signed out. Extensions that were built apart may lack it. */
    forget?(): void;
  };
  /** The code under which the native side knows a failed check. */
  resolveCheckCode(checkName: string): string | undefined;
  /** By feature name; a feature whose firmware requirement cannot be judged is left out. */
  allFeatureSupports(): Record<string, boolean>;
  /** The log as a file, or its address. */
  getDeviceLog(onProgress?: (fraction: number) => void): Promise<File | string>;
  checkFirmwareHasUpdate(): Promise<FirmwareCheckResult | null | undefined>;
  /** Some models need the result of the check. */
  startFirmwareUpdate?(found?: FirmwareCheckResult | null): Promise<unknown>;
  /** The safety key switch of the laser models. */
  readonly md?: { readonly isSupport: boolean; readonly supportAndEnable: boolean };
}

export type ElementDefaults = Partial<Record<ProcessingType, ProcessingParams>>;

export type ExtConstructor = new (
  contexts: { appContext: ExtAppContext; deviceContext: ExtDeviceContext },
  platform: Platform,
) => Ext;

/** What the module of an extension exports. */
export interface ExtModule {
  Ext: ExtConstructor;
}
