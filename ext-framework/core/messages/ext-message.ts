/*
 * Wraps a payload with its type, the present time and the extension's id, logs it and emits it as
 * the extension's one event for messages of all types.
 */
import type { Logger } from '@/common/log';
import type { Ext } from '../../contract/ext';
import type { ExtMessage, ExtMessagePayload, ExtMessageType } from '../../contract/ext-messages';

/** Sends a message to the native screens, through the host. */
export function emitExtMsg<T extends ExtMessageType>(
  ext: Pick<Ext, 'id' | 'emit'>,
  logger: Pick<Logger, 'log'>,
  eventType: T,
  payload?: ExtMessagePayload<T>,
): void {
  const message: ExtMessage<T> = { eventType, timestamp: Date.now(), source: ext.id, payload };
  logger.log('[EventBus] Emit: ', eventType, 'from: ', ext.id, payload);
  // The type parameter has tied the payload to its event type by now, so the cast to the general
  // message loses no check.
  ext.emit('EXTENSION_MESSAGE', message as ExtMessage);
}
