import type { HttpClient } from '@/common/http-client';
import { HttpRequester } from '../channel/http-requester';
import { NewInfoFetcher } from '../channel/new-info-fetcher';
import { ConnectorEvent, ProtocolConnector } from '../channel/protocol-connector';
import type { DeviceItem } from '../list/device-item';
import type { Authenticator, ConnectorContext, Heartbeat } from '../wire/connector-context';
import type { ChannelMessage, MessageCodec } from '../wire/message-codec';
import type { AccountMqttClient } from './account-mqtt-client';
import { MqttRequester } from './mqtt-requester';
import { MqttTransport } from './mqtt-transport';

/** The account's client has already decoded the messages. */
const codec: MessageCodec = {
  encode() {
    throw new Error('[MqttConnector] 不支持 encode，MQTT 请求请走 MqttRequester（mqttClient.sendRequest）');
  },
  decode: (message) => [message as ChannelMessage],
};

/** No authorisation here: the account's login gives access to all of its machines. */
const openDoor: Authenticator = { authenticate: async () => {} };

/** No heartbeat either: the cloud tells which machines are online. */
const noHeartbeat: Heartbeat = { start() {}, stop() {}, notifyMessage() {} };

class CloudInfoFetcher extends NewInfoFetcher {
  /** Files travel over the LAN only. */
  override async getDeviceLogs({ logger }: ConnectorContext): Promise<undefined> {
    logger.warn('[日志] 仅云通道在线，无法获取设备日志');
  }

  /** With an address the request would go to the LAN. */
  override buildRequestBaseUrl(): string {
    return '';
  }
}

/** A machine's channel through the cloud, which the account's client opens and closes. */
export function createCloudConnector(
  { id, deviceInfo }: DeviceItem,
  account: AccountMqttClient,
  http: Pick<HttpClient, 'send'>,
): ProtocolConnector {
  const connector = new ProtocolConnector(
    { onlineDeviceId: id },
    {
      transport: new MqttTransport(id, account),
      codec,
      auth: openDoor,
      heartbeat: noHeartbeat,
      requester: new MqttRequester(id, account),
      httpRequester: new HttpRequester(http),
      infoFetcher: new CloudInfoFetcher(),
      isNewProtocol: true,
      passive: true,
      disconnectEventType: ConnectorEvent.MQTT_DISCONNECTED,
    },
  );
  connector.deviceInfo = deviceInfo;
  return connector;
}
