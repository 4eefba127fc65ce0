import type { Component } from 'vue';
import type { ApiEntry } from './device-api';
import type { DeviceException } from './device-exception';
import type { DeviceInfo } from './device-info';
import type { MachineType } from './device-model';
import type { Ext } from './ext';
import type { KeepAliveMessageData, WalkBorderParams } from './ext-events';
import type { MachineState } from './machine-state';
import type { ModelTraits } from './model-traits';
import type { ExtendDirection, PreviewFilterKind } from './planning';
import type { AppType } from './platform';
import type { ProcessingType, ProcessMode } from './processing';

type ByMode<T> = Partial<Record<ProcessMode, T>>;

/** A content id, or one per host application. */
export type ContentId = string | Record<AppType, string>;

/** A device API table, or an operation that builds it for the extension. */
export type ApiTable<E = Ext> = ApiEntry[] | ((ext: E) => ApiEntry[]);

/** Lengths in millimetres. */
export interface WorkArea {
  width: number;
  height: number;
  angle?: number;
  baseWidth?: number;
  baseHeight?: number;
  startX?: number;
  startY?: number;
  endX?: number;
  endY?: number;
  scaleMode?: unknown;
  gridOption?: { cellSize2?: number; [field: string]: unknown };
  offsetX?: number;
  offsetY?: number;
  bgMaskSize?: unknown;
}

export interface ProcessingAreaEntry extends WorkArea {
  /** A `ProcessMode`, with the model's area suffix where it has one. */
  key: string;
}

export interface ProcessingArea {
  base: WorkArea;
  data: ProcessingAreaEntry[];
}

export interface SpeedRange {
  type: ProcessingType;
  /** Laser powers to which the range applies. */
  power: number[];
  min: number;
  max: number;
  /** Flags named after rotary attachment types. */
  [attachment: string]: unknown;
}

export interface CanvasPluginEntry<E = Ext> {
  createPluginInstance(ext: E): unknown;
  update(options: { ext: E; platform: string; isOpen?: boolean }): unknown;
}

/** A component, or an operation that chooses one. */
export type ComponentChoice<A extends unknown[]> = Component | ((...args: A) => Component | undefined);

/** What the process page shows, and how the model's job is set up. */
export interface ProcessDefinition {
  /** By the status word that the device reports. */
  processingStateMap?: Record<string, MachineState>;
  /** By laser power, with a `default` entry. */
  walkBorder?: { defaultWalkBorderParams?: ByMode<Required<WalkBorderParams>>; [power: string]: unknown };
  // By status.
  rightSideBar?: Record<string, ComponentChoice<[argument: unknown]>>;
  layerOrderRightSideBar?: Record<string, ComponentChoice<[argument: unknown]>>;
  inProcessingHeader?: Record<string, Component> | ProcessingPageChoice;
  inProcessingContent?: ProcessingPageChoice;
  uploadRightSiderBar?: Component | ((status: string) => Component | undefined) | '';
  /** The time configuration in the program's header. */
  timeConfig?(mode: ProcessMode, power: number): unknown;
  preview?: { extendDirection?: ByMode<ExtendDirection> };
}

export type ProcessingPageChoice = (
  status: string,
  deviceInfo: DeviceInfo,
  isBatchProcess: boolean,
) => Component | undefined;

/**
 * The static record of one machine model. Its operations get the model's own extension. Each line of machines adds its own
 * fields, see `LaserDefinition`.
 */
export interface ExtDefinition<E = never> extends ModelTraits {
  /** The extension id, the model's key in the registry. */
  id: string;
  name: string;
  /** "1.0.0" when absent. */
  version?: string;
  extContentId?: ContentId;
  firmwareContentId?: ContentId | ((ext: E) => string);
  productID?: string;
  cover?: string;
  machineType?: MachineType;

  power?: number;
  /** One number, or one for each laser source. */
  defaultPower?: number | number[];
  canSwitchPower?: boolean;
  canUseSocket?: boolean;
  cannotReconnect?: boolean;
  /** True when absent. */
  shouldCheckFirmware?: boolean;
  showCustomPositioningGuide?: boolean;
  /** True when absent. */
  showUndetectedPower?: boolean;
  hasRotaryAttachmentCatch?: boolean;
  /** Modes in which a transferred background photo does not apply. */
  unSupportBgMode?: ProcessMode[];

  /** A list, or a map by code. */
  deviceExceptions?: DeviceException[] | Record<string, DeviceException>;
  processingArea: ProcessingArea;
  /** Addresses by link name; every one is a setting. */
  supportUrls?: Record<string, string>;
  protocols: {
    /** The old LAN protocol and the cloud channel. */
    network?: ApiTable<E>;
    /** The new LAN protocol. Has to be an operation. */
    networkNew?: (ext: E) => ApiEntry[];
    serial?: ApiTable<E>;
  };
  process?: ProcessDefinition;
  canvasPluginMap?: Record<string, CanvasPluginEntry<E>>;

  /** The message shown when the mode is entered. */
  modeMsgTip?: ByMode<string | KeepAliveMessageData>;
  deviceMetaData?: { speed?: ByMode<SpeedRange[]>; [field: string]: unknown };
  /** Element kinds that the preview keeps. */
  previewFilter?: ByMode<Partial<Record<PreviewFilterKind, boolean>>>;
  countTime?: boolean;
  /** True when absent. */
  showEstimateTime?: boolean;
  /** A non-empty list limits the time counter and the estimate to these modes. */
  countTimeModes?: ProcessMode[];
  /** Sides left out of the work-area check. */
  ignoreDirectionInCollision?: ByMode<('left' | 'top' | 'right' | 'bottom')[]>;
  gcodeHooks?: object;

  // How accessories are reached.
  /** Through the machine's own accessory platform. */
  useAccessoryPlatformApi?: boolean;
  /** Through its passthrough, over the link of that name. */
  usePassthrough?: boolean;
  passthroughLink?: string;
  /** Their firmware is sent by the machine's file transfer. */
  useAccessoryFileTransferUpgrade?: boolean;
}
