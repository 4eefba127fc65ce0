import { reactive } from 'vue';
import { hasPassed } from '@/common/timing';
import { createClickLock } from '../../foundation/click-lock';

export interface ToastOptions {
  message?: string | number;
  /** An icon's name, or "loading", "success", "error", "warning", "info". */
  icon?: string;
  renderType?: 'plain-text' | 'text' | 'html';
  size?: 'small' | 'large';
  iconSize?: number | string;
  iconPrefix?: string;
  loadingType?: 'spinner' | 'circular';
  /** In milliseconds; 0 keeps the toast until it is closed. */
  duration?: number;
  position?: string;
  wordBreak?: 'break-word' | 'break-all' | 'normal';
  className?: unknown;
  /** Keeps taps from the page while the toast is open. */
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

/** When off, a new toast closes the open ones first. */
export function allowMultipleToast(allow = true): void {
  allowsMultiple = allow;
}

/** Whoever shows one for so long wants it read. */
const IMPORTANT_MS = 20_000;
/** One that nobody has seen for so long is no news any more. */
const UNSEEN_MS = 600_000;

const isImportant = ({ forbidClick, duration = 0 }: ToastOptions) => !forbidClick && duration >= IMPORTANT_MS;

/**
 * A phone call or another app may cover the page, or the phone lies in a pocket: what is important stays until somebody is
 * back. The result ends the wait.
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
  // What is said again while nobody looks must not pile up over the page.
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
