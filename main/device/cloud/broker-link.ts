import type { IPublishPacket, MqttClient } from 'mqtt';
import { failureRecord } from '@/common/failure-text';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[MQTT客户端]');

const CONNECT_TIMEOUT = 10_000;
const KEEPALIVE_SECONDS = 10;

/** The address of the cloud's broker, and this user's login there. */
export interface BrokerConfig {
  url: string;
  user: string;
  password: string;
  topicPrefix: string;
}

export interface BrokerHandlers {
  onConnect(): void;
  onMessage(topic: string, payload: Uint8Array, packet: IPublishPacket): void;
  onClose(): void;
}

/** One connection to the broker. It doesn't reconnect by itself. */
export interface BrokerLink {
  readonly isConnected: boolean;
  /** Resolves when the broker has acknowledged the subscription. */
  subscribe(filter: string, options: { qos: 0 | 1 | 2 }): Promise<unknown>;
  unsubscribe(filter: string): Promise<unknown>;
  /** Closes at once. The handlers are not called any more. */
  end(): void;
}

export type OpenBroker = (config: BrokerConfig, handlers: BrokerHandlers) => BrokerLink;

/** The MQTT library is heavy, so it is fetched when the first connection needs it. */
export async function loadBroker(): Promise<OpenBroker> {
  const { connect } = await import('mqtt');
  return ({ url, user, password }, handlers) =>
    toLink(
      connect(url, {
        clientId: `device_${Date.now()}`,
        username: user,
        password,
        clean: true,
        reconnectPeriod: 0,
        // Closes the socket when the login is refused. Otherwise it would stay open until the broker closes it.
        reconnectOnConnackError: true,
        connectTimeout: CONNECT_TIMEOUT,
        keepalive: KEEPALIVE_SECONDS,
      }),
      handlers,
    );
}

function toLink(client: MqttClient, { onConnect, onMessage, onClose }: BrokerHandlers): BrokerLink {
  /** If a listener throws, the library stops reading from the broker, but still looks connected. */
  const takeMessage: BrokerHandlers['onMessage'] = (topic, payload, packet) => {
    try {
      onMessage(topic, payload, packet);
    } catch (error) {
      logger.error('[MQTT] 消息处理失败', topic, failureRecord(error));
    }
  };
  client.on('connect', onConnect);
  client.on('message', takeMessage);
  client.on('close', onClose);
  client.on('offline', () => logger.log('[MQTT] 客户端离线'));
  // This listener is not removed at the end: without one, a late error would be thrown as an uncaught one.
  client.on('error', (error) =>
    logger.error('[MQTT] 连接错误', (error as { code?: unknown }).code, error.message),
  );
  return {
    get isConnected() {
      return client.connected;
    },
    subscribe: (filter, options) => client.subscribeAsync(filter, options),
    unsubscribe: (filter) => client.unsubscribeAsync(filter),
    end() {
      client.off('connect', onConnect);
      client.off('message', takeMessage);
      client.off('close', onClose);
      try {
        client.end(true);
      } catch (error) {
        logger.warn('[MQTT] 清理 client 异常（已忽略）', error);
      }
    },
  };
}
