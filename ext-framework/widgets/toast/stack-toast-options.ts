import type { StyleValue } from 'vue';

/** The properties of the toast. All others are passed to its popup. */
export interface QzToastProps {
  /** HTML if `type` is "html". */
  message?: string;
  type?: 'text' | 'html';
  /** "error", "info", "success", "warning", "loading", or the name of an icon. */
  icon?: string;
  iconSize?: number | string;
  /** In milliseconds. With 0 the toast stays until it is closed. */
  duration?: number;
  position?: string;
  /** The selector of the element in which the toast is placed. */
  teleport?: string;
  wordBreak?: string;
  className?: string;
  /** The page takes no taps while the toast is open. */
  forbidClick?: boolean;
  closeOnClick?: boolean;
  closeable?: boolean;
  bckWhiteColor?: boolean;
  /** The HTML of a link after an HTML message. */
  linkTips?: string;
  /** Adds a space between message and link. */
  addSpace?: boolean;
  /** From the top of the page to the first toast, in pixels. */
  topDistance?: number;
  /** With 1 the toast has buttons to close and to confirm, with 2 one to try again. */
  scene?: 0 | 1 | 2;
  /** Called when the link was tapped. */
  openCb?: () => void;
  closeCb?: () => void;
  /** Called when the button of the scene was tapped. */
  confirmCb?: () => void;
}

export interface StackToastOptions extends QzToastProps {
  uniqueId?: string;
  transition?: string;
  overlay?: boolean;
  overlayClass?: string;
  overlayStyle?: StyleValue;
  closeOnClickOverlay?: boolean;
  zIndex?: number;
}
