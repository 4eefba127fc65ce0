/*
 * Gives extensions their access to the host by forwarding each request to the part that answers
 * it: the device managers from the options, the canvas store, the app's dialogs or the
 * localization. Most answers are looked up at the moment of access, so an extension may keep the
 * context while the current device changes. Its own changing state is small: the listener for
 * canvas selections and the flag of one open tip.
 */
import type { AppContext } from 'vue';
import type { Router } from 'vue-router';
import type {
  BackdropImage,
  ExtAppContext as Contract,
  ExtAppUtils,
  Translate,
} from '@/ext-framework/contract/app-context';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { CanvasBackdrop } from '@/ext-framework/contract/ext-events';
import type { AppType } from '@/ext-framework/contract/platform';
import type { ProjectDataSource } from '@/ext-framework/contract/project-data';
import { appManager } from '@/main/shell/app/app-manager';
import { vyxApp } from '@/main/shell/app/vyx-app';
import { localization } from '@/main/shell/localization/localization';
import { DataSourceHolder } from '@/main/shell/project-data/data-source-holder';
import { ModuleBridge } from '@/main/shell/session/module-bridge';
import { DarkModeManager } from '@/main/shell/theme/dark-mode-manager';
import type { OnlineDeviceManager } from '../list/online-device-manager';
import type { DeviceManager } from '../manager/device-manager';
import { tellApart } from '../pages/list/device-row';
import { appUtils } from './app-utils';
import { showBackdrop } from './canvas-backdrop';
import { editorService, editorValue } from './canvas-editor';
import { showTipDialog } from './tip-dialog';

/** Members that other hosts offer. Extensions call them without checking, so here they do nothing. */
const UNSUPPORTED = [
  'resetProcessingState',
  'changeProcessState',
  'selectCanvasAllElement',
  'moveSelectElement',
  'updateBuildParams',
  'checkProcess',
  'sensorsTrack',
  'showNumberKeyboard',
  'getUnit',
  'useSystemBack',
  'deviceDataHandler',
  'useMessage',
  'getCheckSoftVersionInfo',
];

const ESTIMATED_TIME_KEY = 'process_estimated_time';

export interface ExtAppContextOptions {
  version: string;
  appType?: AppType;
  deviceManager: DeviceManager;
  onlineDeviceManager: OnlineDeviceManager;
}

/** The application side of what an extension gets from the host. */
export class ExtAppContext implements Contract {
  readonly version: string;
  readonly appType: AppType;
  readonly utils: ExtAppUtils = appUtils;
  /**
   * All four kinds open the same dialog, so an extension's choice among them makes no difference
   * here.
   */
  readonly dialog = {
    error: showTipDialog,
    info: showTipDialog,
    success: showTipDialog,
    warning: showTipDialog,
  };
  readonly isDarkMode = DarkModeManager.isDarkMode;
  isShowCameraSecondCalibTip = false;
  private selectionListener: unknown;

  constructor(private readonly options: ExtAppContextOptions) {
    this.version = options.version;
    // An empty text also falls back to the default, as `||` is used.
    this.appType = options.appType || 'kws';
    // These become properties of the instance and would hide a class method of the same name. A
    // member that gets a real implementation must therefore leave the list.
    for (const name of UNSUPPORTED) Object.assign(this, { [name]: () => undefined });
  }

  /**
   * Undefined until the app manager has a router, despite the declared type.
   */
  get router(): Router {
    return appManager.router!;
  }

  get appVueContext(): AppContext | undefined {
    return appManager.appContext;
  }

  /**
   * Returns a function that doesn't depend on `this`, so extensions may detach it and pass it
   * around.
   */
  get t(): Translate {
    return (key, args) => localization.text(key, args);
  }

  get formatMsg(): Translate {
    return this.t;
  }

  get localLang(): string {
    return localization.local;
  }

  /**
   * Translates the texts in place and returns the same object, so the caller's record changes too.
   * Only the top level counts: of `{ title: 'a', count: 2, more: { text: 'b' } }` just `title` is
   * replaced.
   */
  handleArgs<T extends Record<string, unknown>>(args: T): T {
    for (const [name, value] of Object.entries(args)) {
      if (typeof value === 'string') Object.assign(args, { [name]: this.t(value) });
    }
    return args;
  }

  /**
   * Extensions get the id alone, under another name than in the host's record.
   */
  get userInfo(): Contract['userInfo'] {
    const user = ModuleBridge.getUserInfo();
    return user && { uid: user.uuid };
  }

  get instanceId(): string {
    return this.options.deviceManager.currentInstanceId.value;
  }

  /** The live record of the current device. */
  info(): DeviceInfo {
    // Without a current device this is a new empty object each time, so whatever is written to it
    // is lost.
    return this.options.deviceManager.ext.value?.deviceInfo ?? {};
  }

  getConnectorInfo(): DeviceInfo {
    return this.info();
  }

  getDeviceInfo(address: string): Promise<DeviceInfo | undefined> {
    return this.options.deviceManager.getDeviceInfo(address);
  }

  /**
   * An offline row doesn't count, even if it has a version. The result is undefined as well when
   * there is no list or the serial number isn't in it.
   */
  async getListedVersion(snCode: string): Promise<string | undefined> {
    const devices = await this.options.onlineDeviceManager.getUserBindDevices();
    return devices?.find(({ sn, isOnline }) => isOnline && sn === snCode)?.firmwareVersion;
  }

  /**
   * Asks the current extension to read its info again, whereas `info` returns what is already
   * there.
   */
  async updateDeviceInfo(): Promise<DeviceInfo | undefined> {
    return this.options.deviceManager.ext.value?.initDeviceInfo();
  }

  updateDeviceSettingInfo(): void {}

  closeConnect(): void {
    this.options.deviceManager.closeConnect(this.instanceId);
  }

  /** Also apart from machines that the last search has left out, as they may be at work, too. */
  tellApart(machine: DeviceInfo): string {
    return tellApart(machine, this.options.onlineDeviceManager.allDevices);
  }

  /**
   * Undefined means that the list has no such machine, which is different from a listed one whose
   * `isBind` is false.
   */
  isDeviceBind(snCode: string): boolean | undefined {
    return this.options.onlineDeviceManager.wifiDeviceList.find(({ sn }) => sn === snCode)?.isBind;
  }

  checkUSBDevice(): Promise<boolean> {
    return this.options.onlineDeviceManager.checkUSBDevice();
  }

  /** Nothing to convert here; other hosts use units of their own. */
  transformNumber<T>(value: T): T {
    return value;
  }

  recoverNumber<T>(value: T): T {
    return value;
  }

  /** Nothing to do: the phone sets its clock itself. */
  async correctTime(): Promise<void> {}

  get dataSource(): ProjectDataSource | undefined {
    return DataSourceHolder.dataSource;
  }

  get canvasId(): string {
    return editorValue('canvasId') ?? '';
  }

  /**
   * Read as a value in spite of its name: were the store's member a function, `editorValue` would
   * give undefined.
   */
  get canvasSelectedData(): unknown {
    return editorValue('getSelectedDisplay');
  }

  /**
   * Both are needed: a picture that is hidden doesn't count as displayed.
   */
  get isBackgroundDisplay(): boolean {
    return Boolean(editorValue('backgroundImage') && editorValue('isBackgroundVisible'));
  }

  get isFrameMode(): boolean {
    return this.options.deviceManager.isFraming.value;
  }

  /**
   * The stored text as it is, or null when nothing has been stored; a caller who wants to
   * calculate has to convert it.
   */
  get generateTotalTime(): unknown {
    return localStorage.getItem(ESTIMATED_TIME_KEY);
  }

  /**
   * Holds one listener: a new assignment replaces the former.
   */
  set canvasSelectedChanged(listener: (value: unknown) => void) {
    this.selectionListener = listener;
  }

  onCanvasSelected(value: unknown): void {
    // Extensions may assign anything, so the type is checked before the call.
    if (typeof this.selectionListener === 'function') this.selectionListener(value);
  }

  selectSpecDisplays(...args: unknown[]): unknown {
    return editorService().selectSpecDisplays(...args);
  }

  /**
   * Without an id the picture is meant for the current device. One for another device is dropped,
   * as it would be placed by the wrong work area.
   */
  updateBackImg(image: BackdropImage, forceShow = false, instanceId?: string): void {
    const ext = this.options.deviceManager.ext.value;
    if (!ext || (instanceId && instanceId !== this.instanceId)) return;
    showBackdrop(image, ext);
    // Switched on only after the picture has been handed over, so the former one doesn't appear
    // first.
    if (forceShow) this.updateBackVisible(true);
  }

  updateBackVisible(visible: boolean): void {
    editorService().switchBackgroundVisible(visible);
  }

  updateLocalImg({ instanceId, img, option }: CanvasBackdrop & { option?: unknown }): void {
    // A late picture from a device that is no longer current is ignored.
    if (instanceId === this.instanceId) editorService().updateLocalImg(img, option);
  }

  is12Inch(): boolean {
    return vyxApp.is12Inch;
  }

  is32Inch(): boolean {
    return vyxApp.is32Inch;
  }

  showCameraSecondCalibTip(): void {
    if (this.isShowCameraSecondCalibTip) return;
    // Set before the dialog opens, so repeated calls show it once. Closing it clears the flag, and
    // the next call may show it again.
    this.isShowCameraSecondCalibTip = true;
    vyxApp.modal?.showCameraSecondCalibTip({
      onClose: () => {
        this.isShowCameraSecondCalibTip = false;
      },
    });
  }

  showImageTipModal(options: object): void {
    // Without a modal host nothing opens, and no callback in the options is called from here. The
    // same holds for the dialogs below.
    vyxApp.modal?.showImageTipModal(options);
  }

  showPreviewPathDialog(options: object): void {
    vyxApp.modal?.showPreviewPathDialog(options);
  }

  showRemindDialog(options: object): void {
    vyxApp.modal?.showRemindDialog(options);
  }

  showManualDistanceModal(options: object): void {
    vyxApp.modal?.showManualDistanceModal(options);
  }

  showImageTextDialog(options: object): void {
    vyxApp.modal?.showImageTextDialog(options);
  }

  updateT7kAppVersion(): void {
    vyxApp.modal?.updateT7kAppVersion();
  }
}
