import { createTaggedLogger } from '@/common/log';
import type { CanvasContext } from '../core/canvas-context';
import type { CanvasRequest } from '../core/canvas-request';
import type { ChannelMessage } from '../core/channels';
import { PluginMessage } from '../vocab/messages';
import { canvasRequests } from './requests';

const log = createTaggedLogger('[ KCanvas Message ]');
const requests = canvasRequests as Record<string, CanvasRequest<unknown> | undefined>;

/** Connects the two channels: notices go to every plugin, and requests are answered at once. */
export function setupMessages(context: CanvasContext): void {
  const { events, plugins } = context;
  events.on(PluginMessage.MESSAGE_TO_PLUGIN, (message) => plugins.call('onMessage', message));
  events.on(PluginMessage.MESSAGE_TO_MAIN, (message) => handleMessageToMain(context, message));
}

/** A failed request is only logged. Its sender doesn't get the error, and the channel keeps working. */
export function handleMessageToMain(
  context: CanvasContext,
  { eventName, data, source }: ChannelMessage,
): void {
  const request = Object.hasOwn(requests, eventName) ? requests[eventName] : undefined;
  if (!request) {
    log.log('[  ] >', eventName);
    return;
  }
  try {
    const reply = request.run(context, data);
    if (reply === undefined) return;
    const names = source === undefined ? undefined : [source].flat();
    for (const plugin of context.plugins.list) {
      if (names && !names.includes(plugin.name)) continue;
      plugin.emit?.(PluginMessage.MESSAGE_TO_PLUGIN, { eventName, [request.replyIn ?? 'result']: reply });
    }
  } catch (error) {
    log.error('A request failed:', eventName, error);
  }
}
