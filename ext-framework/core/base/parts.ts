import type { Ext } from '../../contract/ext';
import type { FirmwareCheckResult } from '../../contract/firmware';
import type { ProcessController } from '../../processing/controller/process-controller';
import type { GcodeBuilder } from '../../processing/job/gcode-builder';
import type { EstimateOptions, SegmentedProcess } from '../../processing/job/segmented-process';
import type { DeviceExtBase } from './device-ext-base';
import type { ExtMessageBase } from './ext-message-base';
import type { ExtUi } from './ext-ui';

/** The queue behind the device error dialog. */
export interface DeviceErrors extends NonNullable<Ext['deviceErrorManager']> {
  onDestroy(): void;
}

export interface FirmwareUpdates {
  /** Of the last check; absent before the first one. */
  readonly checkResult?: Partial<FirmwareCheckResult> | null;
  checkShouldUpdate(isManual: boolean, isDelayed: boolean): Promise<unknown>;
  checkHasUpdate(): Promise<FirmwareCheckResult | null | undefined>;
}

/** Hands the user's network to a machine that opened an access point of its own. */
export interface AccessPointWifi {
  setWifiInfoByExtId(ssid: string, password: string, extId: string): Promise<boolean>;
}

/** One accessory as the machine's dongle lists it. */
export interface AccessoryEntry {
  /** MAC address. */
  id: string;
  infoKey?: string;
  connectedStatus?: string;
  [field: string]: unknown;
}

/** What is linked to the machine through its Bluetooth dongle, the air purifier above all. */
export interface AccessoryControl {
  getConnectedList(): Promise<AccessoryEntry[]>;
  findConnectedPurifier(): Promise<AccessoryEntry | undefined>;
  getAccessories(): Promise<unknown>;
  getPurifierInfo(): Promise<unknown>;
  setPurifierGear(level: number): Promise<true>;
  deletePurifier(): Promise<unknown>;
  isDongleConnected(): Promise<boolean>;
  searchAccessory(): Promise<AccessoryEntry[]>;
  stopSearchAccessory(): Promise<unknown>;
  connectAccessory(mac: string): Promise<unknown>;
  getAccessoriesGcode(): Promise<{ head: string; tail: string }>;
  checkAccessoryFirmwareHasUpdate(): Promise<Partial<FirmwareCheckResult>>;
  startAccessoryFirmwareUpdate(): Promise<unknown>;
  getAccessoryFirmwareUpdateStatus(): Promise<{ step: string; progress?: number; error: string }>;
  isDeviceFirmwareUpgrading(): Promise<boolean>;
}

/** The tasks of the device and what their programs will take. */
export interface DeviceTasks {
  /** Makes the device's next task from the prepared files and answers its id. */
  genTaskId(): Promise<string>;
  /** Seconds, -1 when there is no estimate. */
  estimateProcessingTime(options: EstimateOptions & { gcodePath?: string }): Promise<number>;
}

/** The checks that guard device actions. */
export interface ActionChecks {
  /** Runs the named checks of a job; fails with the first one that refuses. */
  checkJob(ext: DeviceExtBase, checkNames: string[]): Promise<unknown>;
  /** The common code of a check's name. */
  codeOf(checkName: string): string | undefined;
}

/** What an extension is put together from. The functions make its parts, in this order. */
export interface ExtParts {
  readonly ui: ExtUi;
  readonly checks: ActionChecks;
  /** By the `module` of a device message. */
  readonly mqttActions: Readonly<Record<string, (ext: DeviceExtBase, message: object) => unknown>>;
  allFeatureSupports(ext: DeviceExtBase): Record<string, boolean>;

  errors(ext: ExtMessageBase): DeviceErrors;
  processing(ext: DeviceExtBase): ProcessController;
  segmentedProcess(ext: DeviceExtBase): SegmentedProcess;
  firmware?(ext: DeviceExtBase): FirmwareUpdates;
  wifiConfig(): AccessPointWifi;
  gcodeBuilder(ext: DeviceExtBase): GcodeBuilder;
  accessoryControl(ext: DeviceExtBase): AccessoryControl;
  tasks(ext: DeviceExtBase): DeviceTasks;
}
