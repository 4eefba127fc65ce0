import type { Translate } from '../../contract/app-context';
import type { KeepAliveMessageData } from '../../contract/ext-events';
import type { DeviceExtBase } from './device-ext-base';
import type { ExtMessageBase } from './ext-message-base';

export interface MessageOptions {
  icon?: string;
  /** In milliseconds. With 0 the message stays until it is closed. */
  duration?: number;
  forbidClick?: boolean;
  uniqueId?: string;
}

/** A toast that is kept under its key until it is closed. */
export interface ExtMessageOptions {
  key: string;
  type?: string;
  contentI18nKey?: string;
  /** Texts are translated. */
  args?: Record<string, unknown>;
  options?: MessageOptions;
  render?: { textI18nKey: string };
}

/** A message key, followed by a link. */
export interface LinkedToast {
  type: 'html';
  msg: string;
  linkTips: string;
  /** Called when the link was tapped. */
  openCb: () => void;
  duration?: number;
  bckWhiteColor?: boolean;
}

export interface ShownMessage {
  close(): void;
}

/** The messages of extensions to the user: toasts, tips and dialogs, shared by the whole page. */
export interface ExtUi {
  /** Translates every text that is shown. */
  i18nStr: Translate;
  showGlobalMessage(
    message: Omit<ExtMessageOptions, 'args'> & { contentI18nArgs?: Record<string, unknown> },
  ): ShownMessage;
  destroyMessage(message: { key: string; immediateClose?: boolean }): void;
  showOvdToast(toast: { icon: string; message: string }): unknown;
  showToast(toast: LinkedToast): unknown;

  showKeepAliveMessage(message: KeepAliveMessageData & { type?: string }): void;
  cleanKeepAliveMessage(): void;
  showlastKeepAliveMessageIfExist(): void;

  showDeviceErrorModal(ext: ExtMessageBase): unknown;
  showNewFirmwareDialog(ext: DeviceExtBase): unknown;
}
