import { kitContext } from '../../foundation/installable';
import { loadLater } from '../../foundation/load-later';
import { mountPopup } from '../../foundation/mount-popup';
import type { DialogAction, DialogOptions } from './dialog-props';

export const Dialog = loadLater('ovd-dialog', () => import('./Dialog.vue'));

/**
 * Asks the user. Resolves when he confirms. All other ways to close the dialog (another button, the close icon, the overlay,
 * navigation, the signal) reject with their name, so callers have to catch.
 */
export function showDialog({
  signal,
  ...options
}: DialogOptions & { signal?: AbortSignal }): Promise<DialogAction> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject('close');
    const { hide } = mountPopup(
      Dialog,
      {
        ...options,
        show: true,
        callback(action: DialogAction) {
          options.callback?.(action);
          if (action === 'confirm') resolve(action);
          else reject(action);
        },
        // If the dialog is closed from outside, there is no action, and the callback isn't called.
        'onUpdate:show': (show: boolean) => show || queueMicrotask(() => reject('close')),
      },
      { appContext: kitContext() },
    );
    signal?.addEventListener('abort', hide, { once: true });
  });
}

/** `showDialog` with a cancel button. */
export function showConfirmDialog(options: DialogOptions): Promise<DialogAction> {
  return showDialog({ ...options, showCancelButton: options.showCancelButton ?? true });
}
