export type TipCallback = () => unknown;

export interface TipDialogProps {
  title?: string;
  message?: string;
  icon?: string;
  showCancelButton?: boolean;
  showAdditionalButton?: boolean;
  confirmButtonText?: string;
  cancelButtonText?: string;
  additionalButtonText?: string;
  /** The dialog waits for this before it closes. */
  confirm?: TipCallback;
  cancel?: TipCallback;

  // Only on the pad.
  showConfirmButton?: boolean;
  showCloseButton?: boolean;
  supply?: TipCallback;

  // Only on the phone.
  allowHtml?: boolean;
  image?: string;
  deviceModel?: 'mobile' | 'pad';
  buttonTheme?: 'square-button' | 'round-button';
  messageAlign?: 'center' | 'left' | 'right' | 'justify';
  buttonDirection?: 'vertical' | 'horizontal';
  size?: 'small' | 'medium' | 'large';
}

/** Answers whether the callback has succeeded. A failure is logged. */
export async function runTipCallback(callback?: TipCallback): Promise<boolean> {
  try {
    await callback?.();
    return true;
  } catch (error) {
    console.error('the answer to a tip dialog failed', error);
    return false;
  }
}
