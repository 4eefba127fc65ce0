/*
 * Brings the two sources of the device error dialog, a standalone notice and the state of the
 * error manager, into one shape, so that the dialog needs no knowledge of where its content came
 * from. Texts are translated here, except those of a notice, which are shown as given. The picture
 * is chosen separately, because it also depends on the colour scheme.
 */
import type { DeviceException } from '../../contract/device-exception';
import type { DeviceErrorUiState } from '../../core/errors/device-error-manager';
import { translateLines } from '../../core/messages/device-alarm';
import { translate } from '../translate';
import type { ErrorModalItem } from './error-modal-item';
import exceptionDefault from './exception-default.svg?inline';

interface QueuedError extends DeviceException {
  // Message keys that replace the usual texts.
  faqLabelKey?: string;
  cancelLabelKey?: string;
  confirmLabelKey?: string;
  /** Uses `confirmLabelKey`. */
  showNewConfirmText?: boolean;
}

/** The content of the dialog. Buttons and links without a text are left out. */
export interface ShownError {
  title: string;
  content: string;
  pictures: Pick<DeviceException, 'img' | 'darkImg'>;
  confirmText: string;
  cancelText?: string;
  helpText?: string;
  isFlame?: boolean;
  isCloseable?: boolean;
}

export function shownItem({ title = '', content = '', confirmTxt, ...pictures }: ErrorModalItem): ShownError {
  return { title, content, pictures, confirmText: confirmTxt || translate('device.modal.confirm') };
}

export function shownError(state: DeviceErrorUiState): ShownError {
  // Undefined when the state carries no error. The texts then fall back to the general keys.
  const error = state.errorInfo as QueuedError | undefined;
  const isFlame = error?.type === 'fire';
  const code = error?.isShowCode ? ` (${translate('t7k_app.error_code_1')} ${error.code})` : '';
  // A flame alarm has its own cancel text, which `cancelLabelKey` can't replace, and shows it even
  // if `isShowIgnore` is false.
  const cancelKey = isFlame ? 'device.flame_alarm.noFlame' : error?.cancelLabelKey || 'device.modal.ignore';
  // `confirmLabelKey` alone changes nothing: `showNewConfirmText` must be set too.
  const confirmKey = (error?.showNewConfirmText && error.confirmLabelKey) || 'device.modal.confirm';
  return {
    title: translate(state.headerMsg),
    content: translateLines(state.contentMsg ?? '', translate) + code,
    pictures: error ?? {},
    confirmText: translate(confirmKey),
    cancelText: isFlame || state.isShowIgnore ? translate(cancelKey) : undefined,
    helpText: state.isShowHowToResolve
      ? translate(error?.faqLabelKey) || translate('device.error.how_resolve')
      : undefined,
    isFlame,
    isCloseable: state.isShowClose,
  };
}

export function pictureFor({ img, darkImg }: ShownError['pictures'], isDark: boolean): string {
  // An empty string counts as no picture, so it falls through to the next choice.
  return (isDark && darkImg) || img || exceptionDefault;
}
