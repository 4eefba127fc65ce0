import type { Logger } from '@/common/log';
import type { Ext } from '../../contract/ext';
import type { ExtMessage, ExtMessagePayload, ExtMessageType } from '../../contract/ext-messages';

/** These name no device: the screens take them for what the current one tells. */
const OF_CURRENT_DEVICE: readonly ExtMessageType[] = ['ext:laserHead:z', 'ext:lr310:originInitStatus'];

const HEAD_HEIGHT = 'ext:laserHead:z';

/** Machines report it only when the head moves. */
const headHeights = new WeakMap<object, ExtMessagePayload<typeof HEAD_HEIGHT>>();

type Sender = Pick<Ext, 'id' | 'emit' | 'instanceId'> & { appContext: { readonly instanceId: string } };

/** Sends one message to the native screens, by way of the host. */
export function emitExtMsg<T extends ExtMessageType>(
  ext: Sender,
  logger: Pick<Logger, 'log'>,
  eventType: T,
  payload?: ExtMessagePayload<T>,
): void {
  if (eventType === HEAD_HEIGHT) headHeights.set(ext, payload as ExtMessagePayload<typeof HEAD_HEIGHT>);
  const current = ext.appContext.instanceId;
  if (OF_CURRENT_DEVICE.includes(eventType) && current && current !== ext.instanceId) {
    logger.log('[EventBus] Not of the current device: ', eventType, 'from: ', ext.instanceId, payload);
    return;
  }
  const message: ExtMessage<T> = { eventType, timestamp: Date.now(), source: ext.id, payload };
  logger.log('[EventBus] Emit: ', eventType, 'from: ', ext.id, payload);
  ext.emit('EXTENSION_MESSAGE', message as ExtMessage);
}

/** The machine has become the current one: the screens still have the height of the one before. */
export function repeatHeadHeight(ext: Sender, logger: Pick<Logger, 'log'>): void {
  const height = headHeights.get(ext);
  if (height) emitExtMsg(ext, logger, HEAD_HEIGHT, height);
}
