/*
 * Describes the page's services as types only, so the calls can be written and tested without the
 * real ones. One interface covers the current device and its connection, one the Bluetooth setup,
 * and one the job. Questions about the current device are answered at once, while longer work
 * mostly returns a promise. Many results are `unknown`, so a caller can wait for them but must
 * check their content before using it.
 */
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { Ext } from '@/ext-framework/contract/ext';
import type { FirmwareCheckResult } from '@/ext-framework/contract/firmware';

// What the native side's calls need from the services of the page.

/** The current device and its extension. */
export interface ExtService {
  /**
   * Undefined has to be expected here, as with the extension, its id and the status.
   */
  currentInstanceId(): string | undefined;
  ext(): Ext | undefined;
  extId(): string | undefined;
  /**
   * This and `deviceData` return an object in every case, so they can't tell whether there is a
   * device.
   */
  deviceInfo(): DeviceInfo;
  currentStatus(): string | undefined;
  deviceData(): Record<string, unknown>;
  connected(): boolean;

  connectExt(deviceItem: object, instanceId?: string): Promise<unknown>;
  connectExtSimple(
    address: { ip?: string; id?: string },
    instanceId?: string,
    userInitiated?: boolean,
  ): Promise<unknown>;
  reconnectDevice(instanceId: string): Promise<unknown>;
  /**
   * The result may or may not be a promise. `await` accepts both.
   */
  closeConnect(instanceId: string): unknown;
  /**
   * Takes an IP address where its neighbours take an instance id. Both are strings, so the
   * compiler doesn't notice a mix-up.
   */
  disconnectDevice(ip: string): Promise<unknown>;
  disconnectLocalChannel(instanceId?: string): unknown;
  clearDevice(): unknown;
  loadExt(extId: string): Promise<unknown>;
  scanDevice(options?: { filterOnline?: boolean; filterExtIds?: string[] }): unknown;
  stopScanDevice(): unknown;

  /**
   * Null and undefined are both possible and must be ruled out before the result is read.
   */
  checkFirmwareHasUpdate(): Promise<FirmwareCheckResult | null | undefined>;
  updateFirmware(update: unknown): Promise<unknown>;
  uploadDeviceLog(ext?: Ext): Promise<unknown>;
  subscribeProcessingState(): boolean;
  unsubscribeProcessingState(): boolean;

  currentLanguage(): string;
  supportLanguages(): string[];
  switchLanguage(lang: string): Promise<unknown>;
}

/** Bluetooth provisioning. The result of every command is pushed. */
export interface ConfigWifiService {
  /**
   * Commands that return void give their caller neither a result nor a sign that they have
   * finished.
   */
  initBleViewModel(): void;
  checkPermission(): void;
  scanDevice(): void;
  stopScanDevice(): void;
  connectDevice(uuid: string, name: string): void;
  disconnectDevice(): void;
  sendBleDisconnectCommand(): Promise<void>;
  startBleConfigWifi(): void;
  getWifiList(): void;
  setWifi(wifiName: string, password?: string): void;
  bindDevice(): void;
  unBindDevice(deviceId: string): void;
  /** Whether another phone may be using the machine, by its last report to the cloud. */
  isAtWork(deviceId: string): Promise<boolean>;
  refreshDeviceToken(deviceId: string): void;
  getBindDeviceList(): void;
  openGpsServiceSettingsPage(): void;
  openBluetoothSettingsPage(): void;
  openAppPermissionSettingsPage(): void;
  resetState(isNeedResetPermission?: boolean): void;
  getRememberPassword(wifiName: string): void;
  setRememberPassword(rememberPassword: boolean): void;
}

/** The job of the current device. */
export interface ProcessingService {
  generateGcodeByVyx(path?: string): Promise<unknown>;
  walkBorder(path?: string): Promise<unknown>;
  stopWalkBorder(): Promise<unknown>;
  /** Seconds. */
  estimatedTime(): Promise<number | undefined>;
  uploadGcode(): Promise<unknown>;
  cancelUploadGCode(): Promise<unknown>;
  pauseProcess(): Promise<unknown>;
  continueProcess(): Promise<unknown>;
  cancelProcess(): Promise<unknown>;
}
