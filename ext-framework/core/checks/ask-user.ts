import { showDialog } from '@ovd/ui';
import type { Translate } from '../../contract/app-context';

export interface Question {
  // Message keys.
  title?: string;
  message: string;
  confirm: string;
  cancel: string;
  /** Of the message. */
  args?: Record<string, unknown>;
  /** "Cancel" is no way out, but does something: nobody may tap it unread. */
  cancelActs?: boolean;
  /** Takes the question away. */
  signal?: AbortSignal;
}

/**
 * Resolves with the button that the user pressed. A dialog that went away by itself, for example with its
 * page, is no answer.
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
