import type * as z from 'zod';
import { createTaggedLogger } from '@/common/log';
import { maskedJson } from '@/common/masked-json';

/** The method of the native service "kwsExtService" that receives all notices. */
export const BRIDGE_NOTIFY_METHOD = 'bridgeNotify';

/** An event tells that something has happened. A state is valid until the next notice with the same name. */
export type NotificationKind = 'event' | 'state';

export interface BridgeNotification {
  kind: NotificationKind;
  name: string;
  payload: unknown;
}

/** The ways to reach the native side, set at the start of the app. */
export interface NotificationRoutes {
  /** The client of the native extension service. It is used if it has the method. */
  client?(): { [BRIDGE_NOTIFY_METHOD]?(notice: BridgeNotification): unknown } | undefined;
  /** The bridge hub's request. */
  request?(request: { service: string; method: string; params: unknown[] }): Promise<unknown>;
}

const logger = createTaggedLogger('[BridgeNotification]');
let routes: NotificationRoutes = {};

export function setNotificationRoutes(installed: NotificationRoutes): void {
  routes = installed;
}

/** Sends one notice, over one way only. Never fails. The promise settles when the native side has received the notice. */
export function pushBridgeNotification(
  kind: NotificationKind,
  name: string,
  payload: unknown,
): Promise<void> | undefined {
  const notice: BridgeNotification = { kind, name, payload };
  const client = routes.client?.();
  if (client?.[BRIDGE_NOTIFY_METHOD]) {
    try {
      return settled(client[BRIDGE_NOTIFY_METHOD](notice), `native push failed for "${name}"`);
    } catch (error) {
      logger.error(`native push failed for "${name}"`, error, maskedJson(notice));
    }
  }
  if (routes.request) {
    try {
      const sent = routes.request({
        service: 'kwsExtService',
        method: BRIDGE_NOTIFY_METHOD,
        params: [notice],
      });
      return settled(sent, `ws push failed for "${name}"`);
    } catch (error) {
      logger.error(`ws push failed for "${name}"`, error);
      return undefined;
    }
  }
  logger.warn(`no available transport for "${name}", envelope dropped`, maskedJson(notice));
  return undefined;
}

function settled(sent: unknown, failure: string): Promise<void> | undefined {
  if (!(sent instanceof Promise)) return undefined;
  return sent.then(
    () => {},
    (error) => logger.error(failure, error),
  );
}

export interface NotificationDeclaration<Payload extends z.ZodType = z.ZodType> {
  name: string;
  /** The device family or area. */
  domain: string;
  /** For the native side's developers. */
  description: string;
  /** For the native side's code generator; sending does not depend on it. */
  escape?: boolean;
  payload: Payload;
}

export type Publisher<Payload extends z.ZodType> = (payload: z.input<Payload>) => Promise<void> | undefined;

export const eventRegistry = new Map<string, NotificationDeclaration>();
export const stateRegistry = new Map<string, NotificationDeclaration>();

/** Declares an event and returns the function that publishes it. */
export function defineEvent<Payload extends z.ZodType>(
  declaration: NotificationDeclaration<Payload>,
): Publisher<Payload> {
  return define('event', eventRegistry, declaration);
}

/** Declares a state and returns the function that publishes its latest value. */
export function defineState<Payload extends z.ZodType>(
  declaration: NotificationDeclaration<Payload>,
): Publisher<Payload> {
  return define('state', stateRegistry, declaration);
}

function define<Payload extends z.ZodType>(
  kind: NotificationKind,
  registry: Map<string, NotificationDeclaration>,
  declaration: NotificationDeclaration<Payload>,
): Publisher<Payload> {
  const { name, payload: schema } = declaration;
  if (eventRegistry.has(name) || stateRegistry.has(name)) {
    throw new Error(`[BridgeNotification] duplicate declaration of "${name}"`);
  }
  registry.set(name, declaration);
  return (payload) => {
    const check = schema.safeParse(payload);
    if (!check.success) logger.warn(`payload schema mismatch for "${name}"`, check.error.issues);
    return pushBridgeNotification(kind, name, payload);
  };
}
