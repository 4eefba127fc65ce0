/*
 * Builds the one OnlineDeviceManager of the app from the cloud request, the ping, the HTTP probe
 * and the shared connections, and publishes it on the global QO. A watcher on the signed-in user
 * then clears the bound machines when the account changes, and device identities are looked up in
 * the manager's current list.
 */
import { watch } from 'vue';
import { gLinkGlobal } from '@/main/bridge/platform';
import { QoApi } from '@/main/services/facade';
import { defaultHttpClient } from '@/main/shell/http/request';
import { getRequest, Methods, REQUEST_SEVER } from '@/main/shell/http/service-clients';
import { userManager } from '@/main/shell/session/user-manager';
import { setDeviceIdentityResolver } from '../auth/device-identity';
import { deviceConnections } from './device-connections';
import { readMockDevices } from './mock-devices';
import { OnlineDeviceManager } from './online-device-manager';

declare global {
  interface DeviceSingletons {
    onlineDeviceManager: OnlineDeviceManager;
  }
}

const BIND_DEVICES_TIMEOUT = 30_000;
const PING_TIMEOUT = 1500;
const MACHINE_INFO_TIMEOUT = 2000;

export const onlineDeviceManager = new OnlineDeviceManager({
  requestBindDevices: () =>
    getRequest(REQUEST_SEVER.DEVICE)({
      url: '/kelto-api/v1/device/user/bind-devices',
      method: Methods.GET,
      timeout: BIND_DEVICES_TIMEOUT,
    }),
  ping: (address) => QoApi.ping.pingOnceCheck(address, PING_TIMEOUT),
  // Resolves to true or rejects, never to false: a failed or late request throws out of send. The
  // body isn't looked at.
  async hasMachineInfo(address) {
    await defaultHttpClient.send({
      url: `http://${address}:8080/device/machineInfo`,
      timeout: MACHINE_INFO_TIMEOUT,
    });
    return true;
  },
  isAndroid: gLinkGlobal.gLinkIsAndroid,
  aoaConn: QoApi.ad.aoaConn,
  readMockDevices,
  connections: deviceConnections,
});

globalThis.QO ??= {} as DeviceSingletons;
QO.onlineDeviceManager = onlineDeviceManager;

/**
 * The last user seen, kept through a sign-out. A, none, A clears nothing; A, none, B clears once,
 * when B arrives.
 */
let owner: string | undefined;
watch(
  () => userManager.userInfo.value?.uuid,
  (userId) => {
    if (!userId || userId === owner) return;
    if (owner) onlineDeviceManager.clearBoundDevices();
    owner = userId;
  },
  { immediate: true, flush: 'sync' },
);

// A machine on USB is found by either address. An empty id or sn becomes undefined.
setDeviceIdentityResolver((address) => {
  const device = onlineDeviceManager.allDevices.find(({ ip, usbIp }) => ip === address || usbIp === address);
  return device && { deviceId: device.id || undefined, sn: device.sn || undefined };
});
