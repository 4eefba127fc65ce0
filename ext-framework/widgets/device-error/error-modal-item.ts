/** A notice in the device error dialog, independent of the queue of errors. */
export interface ErrorModalItem {
  title?: string;
  content?: string;
  confirmTxt?: string;
  img?: string;
  darkImg?: string;
  /** The button only closes the dialog. */
  hasClose?: boolean;
}
