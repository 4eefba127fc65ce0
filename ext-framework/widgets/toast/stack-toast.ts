/*
 * Shows a toast from code and returns a handle to it. One reactive object is shared by the handle
 * and the mounted popup, so reopening or setting the message writes to that object. Closing only
 * sets `show` to false; the unmounting waits until the popup calls `onClosed`.
 */
import { shallowReactive } from 'vue';
import { type MountedPopup, mountPopup } from '@/ui/foundation/mount-popup';
import { extAppContextHolder } from '../../core/base/ui-app-context';
import QzToast from './QzToast.vue';
import type { StackToastOptions } from './stack-toast-options';
import { restackToasts } from './toast-column';

export interface StackToast {
  open(options: StackToastOptions): void;
  close(): void;
  /** Can be changed while the toast is open. */
  message: string;
  /** The `uniqueId` that the caller has given. */
  readonly id: string;
  readonly getShow: boolean;
}

/** Opens a new toast below those that are already open. */
export function openStackToast(options: StackToastOptions): StackToast {
  const state = shallowReactive<StackToastOptions & { show: boolean } & Record<string, unknown>>({
    show: false,
  });
  let mounted: MountedPopup | undefined;

  const close = () => {
    state.show = false;
  };

  // The unmounting comes first, because restackToasts measures the toasts that are still in the
  // document.
  function leave() {
    mounted?.unmount();
    mounted = undefined;
    restackToasts();
  }

  const toast: StackToast = {
    id: options.uniqueId ?? '',
    // Opening again keeps earlier fields that the new options don't name, and `id` stays that of
    // the first call.
    open({ uniqueId, ...shown }) {
      Object.assign(state, shown, { show: true, onClose: close, onClosed: leave });
      mounted ??= mountPopup(QzToast, state, {
        appContext: extAppContextHolder.appContext ?? null,
      });
    },
    close,
    get message() {
      return state.message ?? '';
    },
    set message(message) {
      state.message = message;
    },
    get getShow() {
      return state.show;
    },
  };
  toast.open(options);
  return toast;
}
