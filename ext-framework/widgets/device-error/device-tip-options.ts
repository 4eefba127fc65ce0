export interface DeviceTipOptions {
  title?: string;
  img?: string;
  /** Markup. */
  content?: string;
  confirmTxt?: string;
  onConfirm?: () => void;
}
