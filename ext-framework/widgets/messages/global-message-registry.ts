import type { ExtUiService, KitToast } from './ext-ui-service';
import { type MessageRecord, messageMarkup } from './message-record';

type MessageCallback = (...args: never[]) => unknown;

/** Messages that are closed by their key. */
export class GlobalMessageRegistry {
  /** Kept for those who show messages elsewhere. */
  readonly ignoreGlobalShowKeys: string[] = [];
  readonly messageCallbackMap = new Map<string, MessageCallback>();
  /** The toast last shown under each key. */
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
   * A message that stays until it is closed, such as a progress, is one toast whose text moves on: earlier
   * ones could no longer be closed by anybody.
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
