/*
 * Shows one html toast at a time and remembers its options, so that it can be shown again later.
 * The tip's data becomes toast options, and a private step swaps the former toast for the new one
 * and keeps both toast and options. The cleanup, which is also the toast's close callback, forgets
 * both, after which there is nothing to show again.
 */
import type { KeepAliveMessageData } from '../../contract/ext-events';
import { hostPage } from '../../contract/host-page';
import { openLink } from '../open-link';
import type { StackToast } from '../toast/stack-toast';
import type { ExtToastOptions, ExtUiService } from './ext-ui-service';

/**
 * The tip of the current mode. There is at most one. On the phone it disappears after a while, on the pad it stays until it
 * is closed.
 */
export class KeepAliveMessage {
  private lastKeepAliveMessage?: StackToast;
  private lastKeepAliveMessageContext?: ExtToastOptions;

  constructor(private readonly ui: ExtUiService) {}

  showKeepAliveMessage({
    content,
    link,
    linkText,
    customCb,
    customCbParams,
    duration,
    uniqueId,
    forbidClick,
    teleport,
    bckWhiteColor,
  }: KeepAliveMessageData): void {
    // On the phone a duration of 0 also becomes 3000, because of the "||". Elsewhere a given
    // duration is ignored.
    const form = hostPage.__APP_BUILD__
      ? { duration: duration || 3000, uniqueId }
      : { duration: 0, closeable: true, uniqueId: uniqueId || 'keep-alive-message-uniqueId' };
    this.show({
      ...form,
      type: 'html',
      msg: content,
      linkTips: linkText,
      forbidClick,
      teleport,
      bckWhiteColor,
      closeCb: () => this.cleanKeepAliveMessage(),
      openCb() {
        if (typeof customCb === 'function') customCb(customCbParams);
        else if (link) openLink(link);
      },
    });
  }

  cleanKeepAliveMessage(): void {
    this.lastKeepAliveMessage?.close();
    this.lastKeepAliveMessage = undefined;
    this.lastKeepAliveMessageContext = undefined;
  }

  showlastKeepAliveMessageIfExist(): void {
    if (this.lastKeepAliveMessageContext) this.show(this.lastKeepAliveMessageContext);
  }

  private show(context: ExtToastOptions): void {
    // Closing comes before the new context is stored: a close callback that runs at once clears
    // the context, and would otherwise clear the new one.
    this.lastKeepAliveMessage?.close();
    this.lastKeepAliveMessageContext = context;
    this.lastKeepAliveMessage = this.ui.showToast(context);
  }
}
