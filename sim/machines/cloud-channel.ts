import { HttpClient } from '@/common/http-client';
import { withTimeout } from '@/common/timing';
import type { AccountMqttClient } from '@/main/device/cloud/account-mqtt-client';
import { createCloudConnector } from '@/main/device/cloud/cloud-connector';
import { buildDeviceRequest } from '@/main/device/cloud/device-request-envelope';
import { DeviceChannels } from '@/main/device/connector/device-channels';
import type { DeviceItem } from '@/main/device/list/device-item';
import { askByCloud, lastReportsOf } from './cloud-link';
import type { Machine } from './machine';

export interface CloudOptions {
  /** The cloud's answer to a request has the machine's reply in it. */
  bringsReplies?: boolean;
}

/**
 * The connection to a machine that only the cloud reaches. It carries all orders there, but may only confirm that they were
 * delivered: the machine's reply comes as a message of its own, for which not every request waits.
 */
export function joinByCloud(machine: Machine, { bringsReplies = false }: CloudOptions = {}): DeviceChannels {
  const { cloudId: id, deviceCode: extId, sn: snCode } = machine.model;
  const deviceItem = { id, deviceInfo: { extId, snCode } } as DeviceItem;
  const account: Pick<AccountMqttClient, 'getDeviceOnline' | 'sendRequest'> = {
    getDeviceOnline: () => true,
    async sendRequest(deviceId, request, { isMQTTForGetAllDeviceInfo = false } = {}) {
      if (isMQTTForGetAllDeviceInfo) return { code: 0, data: { attribute: lastReportsOf(machine) } };
      const { transactionId, ...envelope } = buildDeviceRequest(deviceId, request);
      const reply = await withTimeout(askByCloud(machine, envelope), request.timeout!);
      connector.handleMessage({ type: 'response', transactionId, ...reply });
      return bringsReplies ? { code: 0, data: { transactionId, ...reply } } : { code: 0 };
    },
  };
  const connector = createCloudConnector(deviceItem, account as AccountMqttClient, new HttpClient());
  const channels = new DeviceChannels({ deviceItem });
  channels.mqttConnector = connector;
  return channels;
}
