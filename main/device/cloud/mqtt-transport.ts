/*
 * Asks the account's client afresh whether the machine is online, and keeps no state of its own
 * that could grow stale. Opening resolves without having connected anything, so a caller must read
 * isOpen afterwards.
 */
import { createLogger } from '@/main/bridge/logger';
import type { Transport } from '../wire/connector-context';
import type { AccountMqttClient } from './account-mqtt-client';

const logger = createLogger('[MqttTransport]');

/** One machine's part of the account's cloud connection. The account's client opens and closes it. */
export class MqttTransport implements Transport {
  constructor(
    private readonly deviceId: string,
    private readonly account: Pick<AccountMqttClient, 'getDeviceOnline'>,
  ) {}

  get isOpen(): boolean {
    return this.account.getDeviceOnline(this.deviceId);
  }

  async open(): Promise<void> {
    logger.log('open（被动驱动，无需主动建链）', this.deviceId);
  }

  /**
   * The throw comes in the call itself, so nothing that follows it in the caller is run.
   */
  close(): never {
    throw new Error(
      '[MqttTransport] 不支持主动断开，请通过 mqttClient.updateConnectorOnline(deviceId, false) 触发下线',
    );
  }

  send(): never {
    throw new Error('[MqttTransport] 不支持 send，MQTT 请求请走 MqttRequester（mqttClient.sendRequest）');
  }
}
