import type { EventEmitter } from '@/common/events';
import type { ChannelEvents, ChannelMessage } from '../core/channels';
import { PluginMessage } from '../vocab/messages';

/** Sends a plugin's requests to the canvas. The answer is there when the call returns. */
export class PluginMessenger {
  constructor(
    readonly emitter: EventEmitter<ChannelEvents>,
    private readonly receiver: PluginMessage = PluginMessage.MESSAGE_TO_MAIN,
    private readonly sender: PluginMessage = PluginMessage.MESSAGE_TO_PLUGIN,
  ) {}

  post(message: ChannelMessage, { needReply = false } = {}): unknown {
    let result: unknown;
    const take = (reply: ChannelEvents['MESSAGE_TO_PLUGIN'][0]) => {
      if (reply.eventName !== message.eventName || !('result' in reply)) return;
      result = reply.result;
      this.emitter.off(this.sender, take);
    };
    if (needReply) this.emitter.on(this.sender, take);
    this.emitter.emit(this.receiver, message);
    this.emitter.off(this.sender, take);
    return result;
  }
}

/** The name under which it is known outside of plugins. */
export { PluginMessenger as ChannelPoster };
