/** A notice of its own in the device error dialog, whatever the queue holds. */
export interface ErrorModalItem {
  title?: string;
  content?: string;
  confirmTxt?: string;
  img?: string;
  darkImg?: string;
  /** Confirming only closes the dialog. */
  hasClose?: boolean;
}
