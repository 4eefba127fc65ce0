/*
 * Gives extensions one object through which they open toasts, messages, tips and dialogs. Methods
 * that take message keys translate them first. The result then goes to the stack of own toasts, to
 * the kit's toasts, or to `mount`, which puts a component on the page with the application's
 * context. Messages with a key and tips that stay are left to two helpers, which get the service
 * itself and so can open their toasts through it. Kit toasts are remembered by id until they
 * close.
 */
import { showToast } from '@ovd/ui';
import type { Component } from 'vue';
import type { Translate } from '../../contract/app-context';
import type { KeepAliveMessageData } from '../../contract/ext-events';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { ExtMessageBase } from '../../core/base/ext-message-base';
import type { ExtUi } from '../../core/base/ext-ui';
import { extAppContextHolder } from '../../core/base/ui-app-context';
import DeviceErrorModal from '../device-error/DeviceErrorModal.vue';
import DeviceTipModal from '../device-error/DeviceTipModal.vue';
import type { DeviceTipOptions } from '../device-error/device-tip-options';
import type { ErrorModalItem } from '../device-error/error-modal-item';
import { mountToBody } from '../mount-to-body';
import RenamePopup from '../popups/RenamePopup.vue';
import type { RenameOptions } from '../popups/rename-options';
import { TipDialog } from '../tip-dialog/tip-dialog';
import type { TipDialogProps } from '../tip-dialog/tip-dialog-props';
import { openStackToast, type StackToast } from '../toast/stack-toast';
import type { StackToastOptions } from '../toast/stack-toast-options';
import { translate, translateMarkup, translator } from '../translate';
import { GlobalMessageRegistry } from './global-message-registry';
import { KeepAliveMessage } from './keep-alive-message';
import { type MessageRecord, messageMarkup } from './message-record';

export type KitToast = ReturnType<typeof showToast>;

/** Texts are message keys, with `params` for their placeholders. */
export interface ExtToastOptions extends Omit<StackToastOptions, 'message'> {
  msg?: string;
  params?: Record<string, unknown>;
}

interface KitToastOptions {
  message?: string;
  icon?: string;
  iconSize?: number | string;
  renderType?: 'plain-text' | 'html';
  wordBreak?: 'break-word' | 'break-all' | 'normal';
  loadingType?: 'spinner' | 'circular';
  /** In milliseconds. With 0 the toast stays until it is closed. */
  duration?: number;
  forbidClick?: boolean;
  uniqueId?: string;
  onClose?: () => void;
}

/** The message is a key, with `params` for its placeholders. */
export interface OvdToastOptions extends KitToastOptions {
  params?: Record<string, unknown>;
}

/** Texts are message keys. */
export interface TipModalOptions extends TipDialogProps {
  content?: string;
  confirmTxt?: string;
  cancelTxt?: string;
  supplyTxt?: string;
  onConfirm?: TipDialogProps['confirm'];
  onCancel?: TipDialogProps['cancel'];
}

/** Widgets that this service opens, but that belong to other subsystems. */
export interface OpenedWidgets {
  FirmwareUpdateWizard?: Component;
  ExtNumberKeyboard?: Component;
}

/** Shows every toast, message and dialog of the extensions. */
export class ExtUiService implements ExtUi {
  readonly messages = new GlobalMessageRegistry(this);
  private readonly keepAlive = new KeepAliveMessage(this);
  /** Open toasts by their `uniqueId`. */
  private readonly kitToasts = new Map<string, KitToast>();

  /**
   * Without `widgets`, requests for the firmware wizard or the number keyboard do nothing.
   */
  constructor(private readonly widgets: OpenedWidgets = {}) {}

  /**
   * Reads and replaces the function of the shared `translator`, so setting it on one service also
   * changes the texts of other code that translates through that object.
   */
  get i18nStr(): Translate {
    return translator.translate;
  }
  set i18nStr(translate: Translate) {
    translator.translate = translate;
  }

  /** Always opens a new toast. */
  showToast({
    msg,
    params,
    linkTips,
    icon = 'info',
    overlay = false,
    ...options
  }: ExtToastOptions): StackToast {
    // A message that is rendered as HTML needs the markup variant. The link text below takes that
    // variant whatever the `type` is.
    const text = options.type === 'html' ? translateMarkup : translate;
    return openStackToast({
      ...options,
      icon,
      overlay,
      message: text(msg, params),
      linkTips: translateMarkup(linkTips, params),
    });
  }

  /** Opens a toast of the kit. If one with the same `uniqueId` is open, that one is returned. */
  showOvdToast({ message, params, icon = 'info', renderType, ...options }: OvdToastOptions): KitToast {
    const text = renderType === 'html' ? translateMarkup : translate;
    return this.openKitToast({ ...options, icon, renderType, message: text(message, params) });
  }

  /**
   * The message is always rendered as HTML, so its text has to come from `messageMarkup`, which
   * keeps the catalogue's markup but turns that of an argument into text.
   */
  showMessage(message: MessageRecord): KitToast {
    const { icon, duration, forbidClick, uniqueId } = message.options ?? {};
    // The icon of the options wins, then the message's `type` serves as the icon's name, then
    // `info`. A message of type `success` without options gets the icon `success`.
    return this.openKitToast({
      icon: icon || message.type || 'info',
      duration,
      forbidClick,
      uniqueId,
      renderType: 'html',
      message: messageMarkup(message),
    });
  }

  /**
   * Both `showOvdToast` and `showMessage` end here. The caller's options override the defaults for
   * size, word break and spinner, while `uniqueId` and `onClose` come last, so that they can't
   * replace the bookkeeping.
   */
  private openKitToast({ uniqueId = '', onClose, ...options }: KitToastOptions): KitToast {
    // An open toast is returned as it is: the message, the options and the `onClose` of this call
    // are dropped.
    const open = this.kitToasts.get(uniqueId);
    if (open) return open;
    const toast = showToast({
      iconSize: '20px',
      size: 'large',
      wordBreak: 'normal',
      loadingType: 'spinner',
      ...options,
      uniqueId,
      // The id is forgotten before the caller's `onClose` runs, so that callback no longer finds
      // the closed toast in the map if it opens another one with the same id.
      onClose: () => {
        this.kitToasts.delete(uniqueId);
        onClose?.();
      },
    });
    // If the host already shows a toast with this id, the kit returns one that is never opened. That must not be kept.
    if (toast.uniqueId) this.kitToasts.set(uniqueId, toast);
    return toast;
  }

  /**
   * The `key` ties calls together: a later message with the same key takes the place of the
   * earlier one, and `destroyMessage` ends it by that key.
   */
  showGlobalMessage(message: MessageRecord): KitToast {
    return this.messages.showGlobalMessage(message);
  }
  destroyMessage(message: { key: string; immediateClose?: boolean }): void {
    this.messages.destroyMessage(message);
  }

  showKeepAliveMessage(message: KeepAliveMessageData): void {
    this.keepAlive.showKeepAliveMessage(message);
  }
  cleanKeepAliveMessage(): void {
    this.keepAlive.cleanKeepAliveMessage();
  }
  /**
   * Shows nothing once the user has closed the last tip, as closing also forgets it.
   */
  showlastKeepAliveMessageIfExist(): void {
    this.keepAlive.showlastKeepAliveMessageIfExist();
  }

  showTipModal({
    title,
    content,
    confirmTxt,
    cancelTxt,
    supplyTxt,
    onConfirm,
    onCancel,
    ...options
  }: TipModalOptions) {
    // A button text is only passed on if it is given. Callbacks have to come as `onConfirm` and
    // `onCancel`: these replace a `confirm` or `cancel` among the options, even when they are
    // missing.
    return this.showOvdModalTip({
      ...options,
      title: translate(title),
      message: translate(content),
      ...(confirmTxt && { confirmButtonText: translate(confirmTxt) }),
      ...(cancelTxt && { cancelButtonText: translate(cancelTxt) }),
      ...(supplyTxt && { additionalButtonText: translate(supplyTxt) }),
      confirm: onConfirm,
      cancel: onCancel,
    });
  }

  /** Shows a tip dialog. The texts are not translated. */
  showOvdModalTip(options: TipDialogProps) {
    return this.mount(TipDialog, options);
  }

  showDeviceTipModal(options: DeviceTipOptions) {
    return this.mount(DeviceTipModal, options);
  }

  showCenterColumnModal(options: unknown): void {
    console.log('showCenterColumnModal', options);
  }

  /** Texts are message keys. */
  showRenameModal({ title, name, confirmTxt, ...options }: RenameOptions) {
    console.log('showRenameModal', { title, name, confirmTxt, ...options });
    return this.mount(RenamePopup, {
      ...options,
      title: translate(title),
      name: translate(name),
      confirmTxt: translate(confirmTxt),
    });
  }

  /** Shows the first error of the extension's queue, or only `modalItem`. */
  showDeviceErrorModal(ext: ExtMessageBase, modalItem?: ErrorModalItem) {
    return this.mount(DeviceErrorModal, { ext, modalItem });
  }

  showNumberKeyboard(options: object) {
    // Yields `undefined` if no keyboard was supplied, so a caller can't count on a result.
    return this.widgets.ExtNumberKeyboard && this.mount(this.widgets.ExtNumberKeyboard, options);
  }

  /** Each extension has at most one wizard. */
  showNewFirmwareDialog(ext: DeviceExtBase): void {
    const { FirmwareUpdateWizard } = this.widgets;
    const { firmware } = ext;
    // Returns silently without a wizard component, without firmware, or while a wizard of this
    // extension is open.
    if (!FirmwareUpdateWizard || !firmware || firmware.didLoadFirmwareDialog) return;
    // The mark sits on the extension's own `firmware`, so extensions do not block each other. It
    // is set before mounting, so a wizard that closes while it is being mounted still leaves it
    // cleared.
    firmware.didLoadFirmwareDialog = true;
    this.mount(FirmwareUpdateWizard, {
      ext,
      // Without this reset an extension could open its wizard only once.
      onClose: () => {
        firmware.didLoadFirmwareDialog = false;
      },
    });
  }

  /**
   * The context is read from the holder at each call and not stored, so one that is set later is
   * used as well.
   */
  private mount(component: Component, props: object) {
    return mountToBody(extAppContextHolder.appContext, component, props);
  }
}
