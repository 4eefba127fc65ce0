export interface DeviceTipOptions {
  title?: string;
  img?: string;
  /** Markup. */
  content?: string;
  confirmTxt?: string;
  onConfirm?: () => void;
  zIndex?: number;
  /** Observable: what it tells of is over, and it closes. */
  isOver?: () => boolean;
  /** Observable: the machine works, and no hand belongs into it. */
  isMoving?: () => boolean;
}
