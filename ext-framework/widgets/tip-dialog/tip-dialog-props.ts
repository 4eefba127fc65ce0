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
  /** Awaited before the dialog ends. */
  confirm?: TipCallback;
  cancel?: TipCallback;

  // On the pad only.
  showConfirmButton?: boolean;
  showCloseButton?: boolean;
  supply?: TipCallback;

  // On the phone only.
  allowHtml?: boolean;
  image?: string;
  deviceModel?: 'mobile' | 'pad';
  buttonTheme?: 'square-button' | 'round-button';
  messageAlign?: 'center' | 'left' | 'right' | 'justify';
  buttonDirection?: 'vertical' | 'horizontal';
  size?: 'small' | 'medium' | 'large';
}

/** Whether the callback went well; a failure is logged. */
export async function runTipCallback(callback?: TipCallback): Promise<boolean> {
  try {
    await callback?.();
    return true;
  } catch (error) {
    console.error('the answer to a tip dialog failed', error);
    return false;
  }
}
