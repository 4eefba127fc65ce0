import type { StyleValue } from 'vue';

/** What the toast itself knows; everything else goes to the popup that it stands in. */
export interface QzToastProps {
  /** Markup when `type` is "html". */
  message?: string;
  type?: 'text' | 'html';
  /** "error", "info", "success", "warning", "loading", or an icon's name. */
  icon?: string;
  iconSize?: number | string;
  /** In milliseconds; 0 keeps the toast until it is closed. */
  duration?: number;
  position?: string;
  /** Selector of the element the toast is placed in. */
  teleport?: string;
  wordBreak?: string;
  className?: string;
  /** Keeps taps from the page while the toast is open. */
  forbidClick?: boolean;
  closeOnClick?: boolean;
  closeable?: boolean;
  bckWhiteColor?: boolean;
  /** Markup of a link behind an HTML message. */
  linkTips?: string;
  /** A blank between message and link. */
  addSpace?: boolean;
  /** From the top of the page to the first toast, in pixels. */
  topDistance?: number;
  /** 1 has buttons to close and to confirm, 2 one to try again. */
  scene?: 0 | 1 | 2;
  /** The link was tapped. */
  openCb?: () => void;
  closeCb?: () => void;
  /** The scene's button was tapped. */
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
