import type { TipDialogOptions } from '@/ext-framework/contract/app-context';
import { vyxApp } from '@/main/shell/app/vyx-app';

/** Shows an extension's question or notice in the host's dialog. */
export function showTipDialog(options: TipDialogOptions): void {
  const { positiveText, negativeText, onPositiveClick, onNegativeClick, closable, zIndex, ...same } = options;
  const tip = {
    ...same,
    hasCancel: options.hasCancel ?? Boolean(negativeText),
    hasClose: closable,
    confirmTxt: positiveText,
    cancelTxt: negativeText,
    onConfirm: onPositiveClick,
    onCancel: onNegativeClick,
    popZIndex: zIndex,
  };
  vyxApp.modal?.showTipModal(tip);
}
