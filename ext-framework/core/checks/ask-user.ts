import { showDialog } from '@ovd/ui';
import type { Translate } from '../../contract/app-context';

export interface Question {
  // Message keys.
  title?: string;
  message: string;
  confirm: string;
  cancel: string;
  /** Values for placeholders in the message. */
  args?: Record<string, unknown>;
  /** "Cancel" does something, too, so a tap before the user can have read the question doesn't count. */
  cancelActs?: boolean;
  /** Closes the question. */
  signal?: AbortSignal;
}

/**
 * Resolves with the button that the user has pressed. Undefined if the dialog was closed without an answer, for example with
 * its page.
 */
export async function askUser(
  { formatMsg }: { readonly formatMsg: Translate },
  { title, message, confirm, cancel, args, cancelActs, signal }: Question,
): Promise<'confirm' | 'cancel' | undefined> {
  const answer = await showDialog({
    title: title && formatMsg(title),
    message: formatMsg(message, args),
    confirmButtonText: formatMsg(confirm),
    cancelButtonText: formatMsg(cancel),
    showCancelButton: true,
    className: { 'ovd-cancel-acts': cancelActs },
    buttonTheme: 'round-button',
    gauss: true,
    zIndex: 4000,
    signal,
  }).catch((way: unknown) => way);
  return answer === 'confirm' || answer === 'cancel' ? answer : undefined;
}
