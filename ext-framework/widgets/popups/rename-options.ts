export interface RenameProps {
  name?: string;
  title?: string;
  inputType?: string;
  confirmTxt?: string;
  maxLength?: number;
  /** Selector of the element the popup is placed in. */
  teleport?: string;
  supportEmoji?: boolean;
}

export interface RenameOptions extends RenameProps {
  onConfirm?: (name: string) => void;
  onCancel?: () => void;
}
