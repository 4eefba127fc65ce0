import type { ExtUiService, KitToast } from './ext-ui-service';
import { type MessageRecord, messageMarkup } from './message-record';

type MessageCallback = (...args: never[]) => unknown;

/** Messages that can be closed by their key. */
export class GlobalMessageRegistry {
  /** For code that shows certain messages elsewhere. */
  readonly ignoreGlobalShowKeys: string[] = [];
  readonly messageCallbackMap = new Map<string, MessageCallback>();
  /** The last toast for each key. */
  readonly messageInstanceMap = new Map<string, KitToast>();

  constructor(private readonly ui: ExtUiService) {}

  addIgnoreGlobalShowKeys(...keys: string[]): void {
    const known = this.ignoreGlobalShowKeys;
    for (const key of keys) if (!known.includes(key)) known.push(key);
  }

  addMessageCallback(key: string, callback: MessageCallback): void {
    this.messageCallbackMap.set(key, callback);
  }

  removeMessageCallback(key: string): void {
    this.messageCallbackMap.delete(key);
  }

  /**
   * A message without a time limit, such as a progress, uses one toast and only changes its text. Otherwise the earlier
   * toasts could no longer be closed.
   */
  showGlobalMessage(message: MessageRecord): KitToast {
    const { key, options } = message;
    const former = this.messageInstanceMap.get(key);
    const stays = options?.duration === 0;
    const shown = this.ui.showMessage(
      stays ? { ...message, options: { ...options, uniqueId: options.uniqueId || key } } : message,
    );
    if (stays) shown.message = messageMarkup(message);
    if (former !== shown && former?.duration === 0) former.close();
    if (key) this.messageInstanceMap.set(key, shown);
    return shown;
  }

  destroyMessage({ key }: { key: string; immediateClose?: boolean }): void {
    this.messageInstanceMap.get(key)?.close();
    this.messageInstanceMap.delete(key);
  }
}
