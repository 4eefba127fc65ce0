import { kitContext } from '../../foundation/installable';
import { mountPopup } from '../../foundation/mount-popup';
import Dialog from './Dialog.vue';
import type { DialogAction, DialogOptions } from './dialog-props';

/**
 * Asks the user. Fulfilled on "confirm"; every other way out (another button, the close icon, the overlay,
 * navigation) rejects with its name, so callers catch.
 */
export function showDialog(options: DialogOptions): Promise<DialogAction> {
  return new Promise((resolve, reject) => {
    mountPopup(
      Dialog,
      {
        ...options,
        show: true,
        callback(action: DialogAction) {
          options.callback?.(action);
          if (action === 'confirm') resolve(action);
          else reject(action);
        },
        // Without an action there is no callback: the dialog was closed from outside.
        'onUpdate:show': (show: boolean) => show || queueMicrotask(() => reject('close')),
      },
      { appContext: kitContext() },
    );
  });
}

/** `showDialog` with a cancel button. */
export function showConfirmDialog(options: DialogOptions): Promise<DialogAction> {
  return showDialog({ ...options, showCancelButton: options.showCancelButton ?? true });
}
