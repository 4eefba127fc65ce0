export interface DeviceTipOptions {
  title?: string;
  img?: string;
  /** HTML. */
  content?: string;
  confirmTxt?: string;
  onConfirm?: () => void;
  zIndex?: number;
  /** Reactive. When true, the reason for the dialog is gone, and it closes. */
  isOver?: () => boolean;
  /** Reactive. When true, the machine is moving, and the user must not reach into it. */
  isMoving?: () => boolean;
}
