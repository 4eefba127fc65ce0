import type { Logger } from '@/common/log';
import type { Ext } from '../../contract/ext';
import type { ExtMessage, ExtMessagePayload, ExtMessageType } from '../../contract/ext-messages';

/** Machines report it only when the head moves. */
const HEAD_HEIGHT = 'ext:laserHead:z';

/** These name no device: the screens take them for what the current one tells. */
const OF_CURRENT_DEVICE: readonly ExtMessageType[] = [
  HEAD_HEIGHT,
  'ext:lr310:originInitStatus',
  'ext:need:calibration',
  'ext:onboarding:auto',
];

type Sender = Pick<Ext, 'id' | 'emit' | 'instanceId'> & { appContext: { readonly instanceId: string } };

/** What the screens are to hear when the device becomes the current one. */
const held = new WeakMap<object, Map<ExtMessageType, unknown>>();

/** Sends one message to the native screens, by way of the host. */
export function emitExtMsg<T extends ExtMessageType>(
  ext: Sender,
  logger: Pick<Logger, 'log'>,
  eventType: T,
  payload?: ExtMessagePayload<T>,
): void {
  const current = ext.appContext.instanceId;
  const isCurrent = !current || current === ext.instanceId;
  if (OF_CURRENT_DEVICE.includes(eventType)) {
    const messages = held.get(ext) ?? new Map();
    held.set(ext, messages);
    messages.delete(eventType);
    if (!isCurrent || eventType === HEAD_HEIGHT) messages.set(eventType, payload);
    if (!isCurrent) {
      logger.log('[EventBus] Held until the device is the current one: ', eventType, ext.instanceId, payload);
      return;
    }
  }
  const message: ExtMessage<T> = { eventType, timestamp: Date.now(), source: ext.id, payload };
  logger.log('[EventBus] Emit: ', eventType, 'from: ', ext.id, payload);
  ext.emit('EXTENSION_MESSAGE', message as ExtMessage);
}

/** The device has become the current one: the screens still have what the one before has told. */
export function tellHeldMessages(ext: Sender, logger: Pick<Logger, 'log'>): void {
  for (const [eventType, payload] of [...(held.get(ext) ?? [])]) {
    emitExtMsg(ext, logger, eventType, payload as ExtMessagePayload<ExtMessageType>);
  }
}

/** What a connection has asked for ends with it. */
export function forgetHeldMessages(ext: Sender): void {
  for (const eventType of [...(held.get(ext)?.keys() ?? [])]) {
    if (eventType !== HEAD_HEIGHT) held.get(ext)!.delete(eventType);
  }
}
