import type { AppContext, Ref } from 'vue';
import type { Router } from 'vue-router';
import type { StoreAddresses } from '@/common/cloud-upload/store';
import type { BatchTemplateService } from './batch-templates';
import type { DeviceInfo } from './device-info';
import type { CanvasBackdrop } from './ext-events';
import type { AppType } from './platform';
import type { ProjectDataSource } from './project-data';
import type { TaskManager } from './task-manager';

export type Translate = (key: string, args?: Record<string, unknown>) => string;

export interface TipDialogOptions {
  title?: string;
  content?: string;
  className?: string;
  width?: string | number;
  haveIcon?: boolean;
  iconName?: string;
  positiveText?: string;
  /** Shows the cancel button, unless `hasCancel` says otherwise. */
  negativeText?: string;
  hasCancel?: boolean;
  closable?: boolean;
  hasSupply?: boolean;
  supplyTxt?: string;
  supplyClass?: string;
  zIndex?: number;
  /** Closes the dialog. */
  signal?: AbortSignal;
  onPositiveClick?(): void;
  /** Also called when the dialog was closed in another way than by the button. `way` is "cancel" for the button. */
  onNegativeClick?(way: string): void;
  onSupply?(): void;
  onClose?(): void;
}

type Picture = string | HTMLImageElement;

/** A picture for the canvas backdrop, or a record with the size at which it is shown. */
export type BackdropImage = Picture | { img?: Picture; targetWidth?: number; targetHeight?: number };

export interface KeyValueStorage {
  get<T = unknown>(name: string, fallback?: T): T;
  set(name: string, value: unknown): void;
  remove(name: string): void;
}

export interface UnitData {
  current: 'mm' | 'in';
  fractionDigits: number;
  step: number;
  /** From millimetres to the unit. */
  scale: number;
}

/** Updates one downloadable package. */
export type PackageUpdater = object;

export interface RequestConfig {
  url: string;
  /** The method; "get" by default. */
  type?: string;
  params?: Record<string, unknown>;
  data?: unknown;
  headers?: Record<string, string>;
  timeout?: number;
  transformResult?(result: unknown): unknown;
  [option: string]: unknown;
}

/** Base addresses of the cloud's services. */
export interface CloudAddresses {
  /** The maker's own, called with the user's token. */
  readonly orvel: string;
  /** Firmware packages. */
  readonly commonApi: string;
}

export interface ExtAppUtils {
  /** The upload service, and the stores that it names. */
  getVYXStorage(): string;
  readonly objectStores: StoreAddresses;
  getLocalUToken(): string;
  /** For the environment in which the app runs now. */
  getDomain(): { readonly domain: CloudAddresses };
  request<T = unknown>(
    config: RequestConfig,
    extra?: Partial<RequestConfig>,
    returnError?: boolean,
  ): Promise<T>;
  /** Reports a device error to analytics. */
  gtmDeviceException(error: unknown, deviceInfo: DeviceInfo): void;
  getCacheUnit(): 'mm' | 'in';
  getUnitData(): UnitData;
  storage(): KeyValueStorage;
  updater: new (options: { resId: string; dest: string }) => PackageUpdater;
  taskManager: TaskManager;
  taskListManager?: unknown;
  processParamUtil: unknown;
}

/**
 * The application side of what the host gives an extension. Its members describe the host's current
 * device, which is not always the extension's own.
 */
export interface ExtAppContext {
  readonly version: string;
  readonly appType: AppType;
  readonly utils: ExtAppUtils;
  /** All four open the same tip dialog; the outcome arrives through the callbacks. */
  readonly dialog: Record<'error' | 'info' | 'success' | 'warning', (options: TipDialogOptions) => void>;
  readonly router: Router;
  /** The host application's context, under which an extension mounts its dialogs. */
  readonly appVueContext?: AppContext;

  readonly t: Translate;
  readonly formatMsg: Translate;
  readonly localLang: string;
  /** Replaces each text value by its translation, in place. */
  handleArgs<T extends Record<string, unknown>>(args: T): T;

  /** Missing while nobody is signed in. */
  readonly userInfo?: { readonly uid: string };
  readonly instanceId: string;
  info(): DeviceInfo;
  getConnectorInfo(): DeviceInfo;
  getDeviceInfo(address: string): unknown;
  /** The firmware version that a machine of the account has reported to the cloud. Undefined if it is offline there. */
  getListedVersion(snCode: string): Promise<string | undefined>;
  updateDeviceInfo(): Promise<unknown>;
  updateDeviceSettingInfo(): void;
  closeConnect(): unknown;
  /** The machine's name, with the end of its serial number if the user has another machine of that name. */
  tellApart?(machine: DeviceInfo): string;
  /** Undefined for a serial number that is not in the device list. */
  isDeviceBind(snCode: string): boolean | undefined;
  checkUSBDevice(): unknown;
  correctTime(ext?: unknown): Promise<void>;

  readonly dataSource?: ProjectDataSource;
  readonly canvasId: string;
  readonly canvasSelectedData: unknown;
  readonly isBackgroundDisplay: boolean;
  readonly isFrameMode: boolean;
  /** The stored estimate of the job time. */
  readonly generateTotalTime: unknown;
  canvasSelectedChanged: (value: unknown) => void;
  onCanvasSelected(value: unknown): void;
  selectSpecDisplays(...args: unknown[]): unknown;
  /** Places the image as canvas backdrop, unless `instanceId` names a device that is not the current one. */
  updateBackImg(image: BackdropImage, forceShow?: boolean, instanceId?: string): void;
  updateBackVisible(visible: boolean): void;
  updateLocalImg(options: CanvasBackdrop & { option?: unknown }): void;

  readonly isDarkMode: Readonly<Ref<boolean>>;
  is12Inch(): boolean;
  is32Inch(): boolean;
  readonly isShowCameraSecondCalibTip: boolean;
  showCameraSecondCalibTip(): void;
  showImageTipModal(options: object): unknown;
  showPreviewPathDialog(options: object): unknown;
  showRemindDialog(options: object): unknown;
  showManualDistanceModal(options: object): unknown;
  showImageTextDialog(options: object): unknown;
  updateT7kAppVersion(...args: unknown[]): unknown;

  // Not offered by this host, so callers must do without.
  getCheckSoftVersionInfo?(): { downloadUrl?: string[] } | undefined;
  /** For the phone's own back button. The handler answers whether it has used the tap. */
  useSystemBack?(handler: () => boolean, priority: number): void;
  /** False if users must not switch off that an opened lid stops the machine. */
  readonly enableShowOpenCoverProcessing?: boolean;
  readonly projectId?: string;
  readonly projectName?: string;
  readonly layerOrder?: string[];
  readonly commonResource?: unknown;
  readonly batchTemplateService?: BatchTemplateService;
}
