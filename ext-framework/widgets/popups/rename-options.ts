export interface RenameProps {
  name?: string;
  title?: string;
  inputType?: string;
  confirmTxt?: string;
  maxLength?: number;
  /** The selector of the element in which the popup is placed. */
  teleport?: string;
  supportEmoji?: boolean;
}

export interface RenameOptions extends RenameProps {
  onConfirm?: (name: string) => void;
  onCancel?: () => void;
}
