/*
 * Shows the application's toasts and dialogs through the UI library, after translating their
 * message keys. Both kinds of dialog go through one private method that turns the library's
 * promise into the callbacks onConfirm and onCancel. Dialogs that exist only on native screens are
 * added in the constructor as functions that do nothing, so shared code can call them here too.
 * The exported type and constant join both groups under one name.
 */
import { showDialog, showToast } from '@ovd/ui';
import { createLogger } from '@/main/bridge/logger';
import { QoApi } from '@/main/services/facade';
import type { AppStores } from '../modules/app-stores';
import { StoreServiceLocator } from '../modules/module-service';
import { translateViaHost } from './translate';

const logger = createLogger('[ModalService]');

/**
 * showToast also accepts a plain text or number. Only its object form is kept, as the options are
 * merged with defaults below.
 */
type ToastOptions = Exclude<Parameters<typeof showToast>[0], string | number | undefined>;

export interface ModalToastOptions extends Partial<Omit<ToastOptions, 'message'>> {
  /**
   * `message` wins over `msg`. If it is missing or empty, `msg` is used.
   */
  message?: string;
  msg?: string;
  params?: Record<string, unknown>;
}

export interface TipModalOptions {
  iconName?: string;
  title?: string;
  content?: string;
  confirmTxt?: string;
  cancelTxt?: string;
  hasCancel?: boolean;
  direction?: 'horizontal' | 'vertical';
  className?: string;
  overlayClass?: string;
  width?: string | number;
  gauss?: boolean;
  /** Closes the dialog when it is aborted. */
  signal?: AbortSignal;
  onConfirm?: () => void;
  /** Gets the way in which the dialog was closed, such as "cancel". */
  onCancel?: (way: string) => void;
}

/** Dialogs that only the native screens show. Calls for them do nothing here. */
const NATIVE_ONLY = [
  'showBetaTextNotice',
  'showCameraSecondCalibTip',
  'showConnectDeviceModal',
  'showDeviceWarnModal',
  'showDisconnectTip',
  'showHasNewExtDialog',
  'showHotUpdateDialog',
  'showImageTextDialog',
  'showImageTipModal',
  'showManualDistanceModal',
  'showMaterialAddModel',
  'showMaterialModal',
  'showMaterialSelectModel',
  'showMessage',
  'showNewSoftDialog',
  'showNumberKeyboard',
  'showPageLoading',
  'showPreviewPathDialog',
  'showRemindDialog',
  'showRenameModal',
  'showResetHomeModal',
  'showSelectDeviceDialog',
  'showTopToast',
] as const;

/**
 * Derived from the list above, so a name added there is known to the type checker as well.
 */
type NativeOnly = Record<(typeof NATIVE_ONLY)[number], (...args: unknown[]) => void>;

/** The application's toasts and dialogs. All texts are message keys. */
class HostModalService {
  didShowFirmwareDialog = false;

  constructor() {
    // These become properties of the instance and would hide a class method of the same name. A
    // dialog that gets a real method here must leave the list.
    for (const name of NATIVE_ONLY) Object.assign(this, { [name]: () => undefined });
  }

  /**
   * An empty or missing key gives an empty text without asking the native app.
   */
  i18nStr(key = '', params?: Record<string, unknown>): string {
    return key && translateViaHost(key, params);
  }

  showToast({ message, msg, params, ...options }: ModalToastOptions) {
    // Callers may pass on options that are undefined, which must not replace the defaults.
    const given = Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined));
    // The order matters: the caller's options come after the defaults and replace them. With
    // `duration` undefined the toast stays for 3000 ms, with 500 it stays for 500 ms.
    return showToast({
      icon: 'info',
      size: 'large',
      duration: 3000,
      teleport: 'body',
      renderType: 'plain-text',
      overlay: false,
      forbidClick: false,
      loadingType: 'spinner',
      uniqueId: '',
      ...given,
      message: this.i18nStr(message || msg, params),
    });
  }

  /**
   * Sets only the icon and the text. The defaults of showToast above do not apply, so the rest is
   * up to the library.
   */
  showTipToast(icon: string, key: string) {
    return showToast({ icon, message: this.i18nStr(key) });
  }

  /**
   * The texts in `options` are keys and are translated here. Callers must not translate them
   * first. A text that is left out becomes an empty string.
   */
  showTipModal(options: TipModalOptions): void {
    const { className, overlayClass, width, gauss, signal } = options;
    this.ask(
      {
        icon: options.iconName,
        iconColor: '#FF7C23',
        title: this.i18nStr(options.title),
        message: this.i18nStr(options.content),
        confirmButtonText: this.i18nStr(options.confirmTxt),
        cancelButtonText: this.i18nStr(options.cancelTxt),
        showCancelButton: options.hasCancel,
        buttonDirection: options.direction ?? 'horizontal',
        className,
        overlayClass,
        width,
        gauss,
        signal,
      },
      options,
    );
  }

  showSwitchDeviceModal(options: Pick<TipModalOptions, 'onConfirm' | 'onCancel'>): void {
    this.ask(
      {
        title: this.i18nStr('device.connect.switch_device'),
        message: this.i18nStr('app_v2_2.reset_processing_parameters'),
        confirmButtonText: this.i18nStr('common.msg.ok'),
        cancelButtonText: this.i18nStr('common.msg.cancel'),
        showCancelButton: true,
        buttonDirection: 'horizontal',
      },
      options,
    );
  }

  /** Shows the popup of the update module. Without that module the phone updates the app in its own way. */
  updateT7kAppVersion(): void {
    // Looked up at each call, so an update module that is registered later is still found.
    const updates = StoreServiceLocator.getService('appUpdateService') as
      | AppStores['appUpdateService']
      | undefined;
    if (updates) updates.showFirwareAppUpdateModal();
    else QoApi.updateAppVersion('').catch((error) => logger.error('updateAppVersion', error));
  }

  /**
   * Shows nothing and answers false at once, so callers carry on as if the user had declined.
   */
  async showConfirmDialog(_options?: unknown): Promise<boolean> {
    return false;
  }

  /**
   * Answers false without a dialog, like showConfirmDialog.
   */
  async showImageFitSizeDialog(): Promise<boolean> {
    return false;
  }

  async showLossFontsDialog(_options?: unknown): Promise<void> {}

  private ask(
    dialog: Parameters<typeof showDialog>[0],
    { onConfirm, onCancel }: Pick<TipModalOptions, 'onConfirm' | 'onCancel'>,
  ): void {
    // Both handlers are passed to one `then`, so an error thrown by onConfirm does not also run
    // onCancel. The button theme comes before the spread and can be replaced by the dialog's own.
    showDialog({ buttonTheme: 'round-button', ...dialog }).then(
      () => onConfirm?.(),
      (way) => onCancel?.(way),
    );
  }
}

/**
 * The constructor adds the native-only methods at run time, where the compiler cannot see them.
 * This type adds them to the class.
 */
export type ModalService = HostModalService & NativeOnly;
/**
 * The cast makes `new ModalService()` return the full type. The constant shares its name with the
 * type, so one import serves for both.
 */
export const ModalService = HostModalService as new () => ModalService;
