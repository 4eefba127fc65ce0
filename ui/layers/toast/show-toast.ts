import { createVNode, render } from 'vue';
import { kitContext } from '../../foundation/installable';
import ToastContainer from './ToastContainer.vue';
import { addToast, noToast, openToasts, type ToastHandle, type ToastOptions } from './toast-store';

function ensureContainer(): void {
  if (document.querySelector('.ovd-toast-container')) return;
  const vnode = createVNode(ToastContainer, { toasts: openToasts });
  vnode.appContext = kitContext();
  const host = document.createElement('div');
  render(vnode, host);
  document.body.append(host.firstElementChild!);
}

const isOptions = (value: unknown): value is ToastOptions => typeof value === 'object' && value !== null;

/**
 * Shows a short message. While it is open, the returned toast can be closed, and its `message` and `icon` can be changed.
 */
export function showToast(options: ToastOptions | string | number = {}): ToastHandle {
  if (typeof document === 'undefined') return noToast();
  ensureContainer();
  return addToast(isOptions(options) ? options : { message: options });
}
