import { QoApi } from '@/main/services/facade';
import { mqttClient } from '../cloud/app-wiring';
import type { DeviceItem } from '../list/device-item';
import type { ConnectIntent } from './connect-intent';
import { type ChannelSource, DeviceConnector } from './device-connector';

/** "true" keeps the app on the cloud channel, for development. */
const MQTT_ONLY_KEY = 'debugMqttOnly';
const PING_TIMEOUT = 1500;

const ping = (address: string) => QoApi.ping.pingOnceCheck(address, PING_TIMEOUT).catch(() => false);

export function createDeviceConnector(
  deviceItem: DeviceItem,
  channels: ChannelSource,
  intent?: ConnectIntent,
): DeviceConnector {
  return new DeviceConnector(
    { deviceItem },
    {
      channels,
      account: mqttClient,
      // One lost packet must not fail a tap.
      isReachable: async (address) => (await ping(address)) || ping(address),
      isMqttOnlyDebug: () => localStorage.getItem(MQTT_ONLY_KEY) === 'true',
      intent,
    },
  );
}
