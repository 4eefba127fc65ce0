import { reactive } from 'vue';
import { hasPassed } from '@/common/timing';
import { createClickLock } from '../../foundation/click-lock';

export interface ToastOptions {
  message?: string | number;
  /** The name of an icon, or "loading", "success", "error", "warning", "info". */
  icon?: string;
  renderType?: 'plain-text' | 'text' | 'html';
  size?: 'small' | 'large';
  iconSize?: number | string;
  iconPrefix?: string;
  loadingType?: 'spinner' | 'circular';
  /** In milliseconds. With 0 the toast stays until it is closed. */
  duration?: number;
  position?: string;
  wordBreak?: 'break-word' | 'break-all' | 'normal';
  className?: unknown;
  /** The page takes no taps while the toast is open. */
  forbidClick?: boolean;
  /** At most one toast with this id is open. */
  uniqueId?: string;
  onClose?: () => void;
  onClick?: () => void;
  [attribute: string]: unknown;
}

export interface ToastHandle extends ToastOptions {
  close(): void;
}

export interface ToastRecord extends ToastHandle {
  key: string;
}

const DEFAULTS: ToastOptions = {
  icon: '',
  renderType: 'plain-text',
  size: 'small',
  overlay: false,
  onClose: () => {},
  onClick: () => {},
  duration: 3000,
  iconSize: undefined,
  iconPrefix: undefined,
  position: 'top',
  forbidClick: false,
  loadingType: undefined,
  zIndex: undefined,
};

const clickLock = createClickLock('ovd-toast--unclickable');
let shown = 0;
let allowsMultiple = true;

/** The open toasts, oldest first. */
export const openToasts = reactive<ToastRecord[]>([]);

export const noToast = (): ToastHandle => ({ message: '', close: () => {} });

function close(key: string): void {
  const index = openToasts.findIndex((toast) => toast.key === key);
  if (index < 0) return;
  const [toast] = openToasts.splice(index, 1);
  if (toast!.forbidClick) clickLock.lower();
  toast!.onClose?.();
}

/** Closes every open toast of the page. */
export function closeToast(): void {
  for (const toast of [...openToasts]) toast.close();
}

/** If not allowed, a new toast first closes the open ones. */
export function allowMultipleToast(allow = true): void {
  allowsMultiple = allow;
}

/** Toasts with such a long duration have to be read by the user. */
const IMPORTANT_MS = 20_000;
/** After this time, a toast that nobody has seen is no longer of interest. */
const UNSEEN_MS = 600_000;

const isImportant = ({ forbidClick, duration = 0 }: ToastOptions) => !forbidClick && duration >= IMPORTANT_MS;

/**
 * Closes the toast after its duration. Important ones stay while nobody can see the page, as during a phone call, behind
 * another app or with the phone in a pocket. The result cancels this.
 */
function closeLater(toast: ToastRecord, duration: number): () => void {
  const { close } = toast;
  const page = globalThis.document;
  let timer = setTimeout(close, duration);
  if (!page || !isImportant(toast)) return () => clearTimeout(timer);
  const start = Date.now();
  const renew = () => {
    clearTimeout(timer);
    if (hasPassed(UNSEEN_MS, start)) close();
    else timer = setTimeout(close, page.hidden ? UNSEEN_MS : duration);
  };
  if (page.hidden) renew();
  page.addEventListener('visibilitychange', renew);
  return () => {
    clearTimeout(timer);
    page.removeEventListener('visibilitychange', renew);
  };
}

export function addToast(options: ToastOptions): ToastHandle {
  const { uniqueId } = options;
  if (uniqueId && openToasts.some((toast) => toast.uniqueId === uniqueId)) return noToast();
  if (!allowsMultiple) closeToast();
  // If the same message comes again while nobody can see the page, it replaces the former one.
  const isSaidAgain = (toast: ToastRecord) => isImportant(toast) && toast.message === options.message;
  if (globalThis.document?.hidden && isImportant(options)) openToasts.find(isSaidAgain)?.close();

  const key = `toast_${shown}`;
  shown += 1;
  let stopTimer = () => {};
  const end = () => {
    stopTimer();
    close(key);
  };
  const toast: ToastRecord = reactive({ ...DEFAULTS, ...options, key, close: end });
  if (toast.forbidClick) clickLock.raise();
  openToasts.push(toast);
  const { duration = 3000 } = toast;
  if (duration > 0) stopTimer = closeLater(toast, duration);
  return toast;
}
