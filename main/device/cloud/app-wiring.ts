/*
 * Builds the one cloud client of the app at import time, but opens no connection until
 * `startMqttClient` runs. From then on a watcher on the signed-in user's id drives the client.
 * Connectors made for single machines share this client.
 */
import { watch } from 'vue';
import { defaultHttpClient } from '@/main/shell/http/request';
import { ModuleService } from '@/main/shell/modules/module-service';
import { userManager } from '@/main/shell/session/user-manager';
import type { ProtocolConnector } from '../channel/protocol-connector';
import type { DeviceItem } from '../list/device-item';
import { AccountMqttClient } from './account-mqtt-client';
import { loadBroker } from './broker-link';
import { fetchBrokerConfig, requestAllDeviceInfo, requestDevice } from './cloud-api';
import { createCloudConnector } from './cloud-connector';
import { getHostType } from './host-type';

export const mqttClient = new AccountMqttClient({
  fetchConfig: fetchBrokerConfig,
  async getUserId() {
    const login = ModuleService.loginService();
    // The stored user answers first; the login service is asked only when there is none.
    const user = login.getUserInfo() ?? (await login.requestUserInfo());
    return user?.uuid;
  },
  loadBroker,
  getHostType,
  requestDevice,
  requestAllDeviceInfo,
});
Object.assign(globalThis, { mqttClient });

/** To be called once, after the first page is up. */
export async function startMqttClient(): Promise<void> {
  // A change from one id to another, or to none, drops the old link first. A first login has no
  // link to drop, so it only connects. The sync flush makes this happen within the change itself.
  watch(
    () => userManager.userInfo.value?.uuid,
    (_, previous) => void (previous ? mqttClient.changeUser() : mqttClient.connectNow()),
    { flush: 'sync' },
  );
  await mqttClient.startConnect();
}

export function createMqttConnector(device: DeviceItem): ProtocolConnector {
  return createCloudConnector(device, mqttClient, defaultHttpClient);
}
