import { watch } from 'vue';
import { failureText } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { withTimeout } from '@/common/timing';
import type { ExtMessage } from '@/ext-framework/contract/ext-messages';
import { removePrepared } from '@/ext-framework/contract/prepared-files';
import { createLogger } from '../bridge/logger';
import { gLinkGlobal } from '../bridge/platform';
import { QoApi } from '../services/facade';
import { storage } from '../services/process-params/prefixed-storage';
import { taskManager } from '../services/tasks/task-manager';
import { getDomain } from '../shell/environment/environment';
import { defaultHttpClient } from '../shell/http/request';
import { localization } from '../shell/localization/localization';
import { ModuleService } from '../shell/modules/module-service';
import { DataSourceHolder } from '../shell/project-data/data-source-holder';
import { LoginExpiryHandler } from '../shell/session/login-expiry';
import { ModuleBridge } from '../shell/session/module-bridge';
import { userManager } from '../shell/session/user-manager';
import { CloudTokens } from './auth/cloud-tokens';
import { ConnectSignClient } from './auth/connect-sign-client';
import type { DeviceCloud } from './auth/device-cloud';
import { setDeviceIdentityResolver } from './auth/device-identity';
import { DeviceTokenStore } from './auth/device-token-store';
import { withPatience } from './auth/secure-storage';
import { TokenAuth } from './auth/token-auth';
import { usesNewProtocol } from './channel/firmware-models';
import { createLanConnector } from './channel/lan-connector';
import { OldDeviceHttp } from './channel/old-info-fetcher';
import { readNotice, readPayload } from './cloud/account-messages';
import { AccountMqttClient } from './cloud/account-mqtt-client';
import { loadBroker } from './cloud/broker-link';
import {
  fetchBrokerConfig,
  keepLastToken,
  requestAllDeviceInfo,
  requestBindDevices,
  requestDevice,
} from './cloud/cloud-api';
import { createCloudConnector } from './cloud/cloud-connector';
import { getHostType } from './cloud/host-type';
import { DeviceConnector } from './connector/device-connector';
import { ExtAppContext } from './extensions/ext-app-context';
import { createExtDeviceContext } from './extensions/ext-device-context';
import { ExtensionManager } from './extensions/ext-manager';
import { importExtension, readExtConfigs } from './extensions/ext-modules';
import { subscribeHost } from './extensions/host-events';
import { KeptMachines } from './list/kept-machines';
import { readMockDevices } from './list/mock-devices';
import { OnlineDeviceManager } from './list/online-device-manager';
import { ConnectionManager } from './manager/connection-manager';
import { DeviceManager } from './manager/device-manager';
import { machineModels } from './models';
import { BleConfigWifiViewModel } from './provisioning/ble-config-wifi-view-model';
import { BoundDeviceNotices } from './provisioning/run/bound-device-notices';
import type { ProvisioningServices } from './provisioning/run/provisioning-run';
import { RememberedPasswords } from './provisioning/run/remembered-passwords';
import { LanSweep } from './sweep/lan-sweep';
import { createProbe } from './sweep/probe';
import { WifiDeviceScanner } from './sweep/wifi-device-scanner';

// The device layer of the running app: the one instance of each part, created in the order in which the parts need each
// other. Parts that are created later are only used inside functions here. The classes take their dependencies as arguments,
// so tests can make their own instances.

declare global {
  interface DeviceSingletons {
    onlineDeviceManager: OnlineDeviceManager;
    deviceManager: DeviceManager;
  }
}

const logger = createLogger('[DeviceApp]');

const PING_TIMEOUT = 1500;
const MACHINE_INFO_TIMEOUT = 2000;
const DETECTION_TIMEOUT = 10_000;
const FOLLOW_JOBS_AFTER = 1000;
/** After signing out, the cloud connection stays open at most this long for the user's last orders to his machines. */
const LAST_ORDERS_MS = 5000;
/** "true" keeps the app on the cloud channel, for development. */
const MQTT_ONLY_KEY = 'debugMqttOnly';

const ping = (address: string) => QoApi.ping.pingOnceCheck(address, PING_TIMEOUT);

// Who may connect

const cloud: DeviceCloud = {
  http: defaultHttpClient,
  getToken: () => userManager.token,
  getHost: () => getDomain().domain.orvel,
};
const secureStorage = withPatience(QoApi.secureStorage);
const deviceTokenStore = new DeviceTokenStore(() => secureStorage);
export const { query: queryCloudDeviceToken, upload: uploadCloudDeviceToken } = new CloudTokens(cloud);
const connectSign = new ConnectSignClient(cloud, () => secureStorage);

const auth = new TokenAuth({
  async getUserId() {
    // `confirmUser` finds out whether the login has expired, but must not sign the user out here: he might have to stop a
    // running machine.
    const user = userManager.getUserInfo() ?? (await userManager.confirmUser());
    return user?.uuid;
  },
  getLastUserId: () => userManager.userId.value,
  signIn: (userId) => connectSign.wsSignIn(userId),
  findKeptKey: (userId) => connectSign.findKept(userId),
  tokenStore: deviceTokenStore,
  cloudTokenApi: { query: queryCloudDeviceToken, upload: uploadCloudDeviceToken },
  async isStillAt(deviceId, address) {
    const answer = connectionManager.getMqttConnection(deviceId)?.getInfo();
    const isListed = await onlineDeviceManager.isStillAt(deviceId, address);
    // If the machine doesn't answer there, this is unknown: the cloud may still list its last address.
    return isListed && !(await answer) ? undefined : isListed;
  },
  readSerialNumber: (address) => lanSweep.readSerialNumber(address),
});

// The account's connection to the cloud

export const mqttClient: AccountMqttClient = new AccountMqttClient({
  isSignedIn: async () => (await ModuleBridge.requireUToken()) !== '',
  fetchConfig: fetchBrokerConfig,
  getUserId: () => userManager.confirmUserId(),
  loadBroker,
  getHostType,
  requestDevice,
  requestAllDeviceInfo,
  devices: {
    getMqttConnection: (deviceId) => connectionManager.getMqttConnection(deviceId),
    getAllMqttConnections: () => connectionManager.getAllMqttConnections(),
    getUserBindDevices: () => onlineDeviceManager.getUserBindDevices(),
    isAtOwnJob: (deviceId) => deviceManager.isAtOwnJob(deviceId),
    findStrays: () => deviceManager.findStrays(),
    forgetDevice(deviceId) {
      deviceManager.forgetDevice(deviceId);
      onlineDeviceManager.removeBoundDevice(deviceId);
    },
    leaveDevice(deviceId) {
      if (deviceManager.deviceInfo.value.id === deviceId) deviceManager.clearDevice();
    },
  },
});

// The known machines

export const onlineDeviceManager: OnlineDeviceManager = new OnlineDeviceManager({
  requestBindDevices,
  ping,
  async hasMachineInfo(address) {
    const url = `http://${address}:8080/device/machineInfo`;
    await defaultHttpClient.send({ url, timeout: MACHINE_INFO_TIMEOUT });
    return true;
  },
  isAndroid: gLinkGlobal.gLinkIsAndroid,
  aoaConn: QoApi.ad.aoaConn,
  readMockDevices,
  kept: new KeptMachines(storage, () => userManager.userId.value),
  connections: {
    getConnectedInfo: (key) => deviceManager.sessionRegistry.find(key)?.deviceInfo,
    getOrCreateConnection: (address) => connectionManager.getOrCreateConnection(address),
    getDeviceInfo: (address) => connectionManager.getDeviceInfo(address),
    updateBindDeviceList: (devices) => mqttClient.updateBindDeviceList(devices),
    stopWifiList: () => deviceManager.stopWifiList(),
  },
});

setDeviceIdentityResolver((address) => {
  const device = onlineDeviceManager.allDevices.find(({ ip, usbIp }) => ip === address || usbIp === address);
  return device && { deviceId: device.id || undefined, sn: device.sn || undefined };
});

const lanSweep = new LanSweep({
  discovery: QoApi.discovery,
  probe: createProbe({ ping: QoApi.ping, http: defaultHttpClient }),
});
const scanner = new WifiDeviceScanner(lanSweep, () => ExtManager.extConfigList);

// The connections to the machines

/** Asks machines of the old protocol over HTTP, without a connection. */
const oldDeviceHttp = new OldDeviceHttp(defaultHttpClient);

export const connectionManager: ConnectionManager = new ConnectionManager({
  createDeviceConnector(deviceItem, channels, intent) {
    const isThere = (address: string) => ping(address).catch(() => false);
    return new DeviceConnector(
      { deviceItem },
      {
        channels,
        account: mqttClient,
        async isReachable(address) {
          // Asked twice, so that one lost packet doesn't make the user's tap fail.
          const isAnswering = (await isThere(address)) || (await isThere(address));
          return isAnswering && !(await auth.isKnownStranger(address, deviceItem.sn));
        },
        isMqttOnlyDebug: () => localStorage.getItem(MQTT_ONLY_KEY) === 'true',
        intent,
      },
    );
  },
  createMqttConnector: (device) => createCloudConnector(device, mqttClient, defaultHttpClient),
  createProtocolConnector: (address, options) =>
    createLanConnector(address, options, { http: defaultHttpClient, auth }),
  // Only machines of the old protocol answer on its port, so silence means the new one.
  detectNewProtocol: async (address) =>
    usesNewProtocol(await oldDeviceHttp.getInfo(address, DETECTION_TIMEOUT)),
  oldDeviceHttp,
  findAddress: (serialNumber, last) => lanSweep.findAddress(serialNumber, last),
  findRow: (id) => onlineDeviceManager.findDevice(id),
  usbLink: onlineDeviceManager,
});

// The machines' extensions, and the current one

interface MessageReceiver {
  distributeExtensionMessage(message: ExtMessage): void;
}

export const ExtManager: ExtensionManager = new ExtensionManager({
  readExtConfigs,
  importExtension,
  async createContexts() {
    // If the phone doesn't tell its version, the extension must still load.
    const asked = QoApi.app.getAppVersion().catch(() => '');
    const [version, appType] = await Promise.all([asked, getHostType()]);
    return {
      appContext: new ExtAppContext({
        version: version || QoApi.version,
        appType,
        deviceManager,
        onlineDeviceManager,
      }),
      deviceContext: createExtDeviceContext(),
    };
  },
  addMessages: (messages) => localization.updateExtLocalFile(messages as never),
  subscribe: (ext) =>
    subscribeHost(ext, {
      currentInstanceId: () => deviceManager.currentInstanceId.value,
      updateCurrentData: (data, instanceId) => deviceManager.updateCurrentData(data, instanceId),
      distributeExtensionMessage(message) {
        const receiver = globalThis.KWS?.kwsExtService as unknown as MessageReceiver | undefined;
        receiver?.distributeExtensionMessage(message);
      },
    }),
});

/** The model label of a device, or the id itself for a model without one. */
export function getTagNameById(id: string): string {
  return ExtManager.getTagNameById(id) || id;
}

export const deviceManager: DeviceManager = new DeviceManager({
  connections: connectionManager,
  extensions: ExtManager,
  devices: onlineDeviceManager,
  scanner,
  storage,
  account: mqttClient,
  onCurrentLost: () => void QoApi.openNative.deviceDidConnect(false).catch(() => undefined),
  bindProjectData(ext) {
    if (DataSourceHolder.dataSource) DataSourceHolder.update(ext);
    else DataSourceHolder.init(ext, ModuleService.editorService().canvasManager);
  },
  restoreTask: (ext) => taskManager.checkTaskExist(ext),
});
setTimeout(() => deviceManager.init(), FOLLOW_JOBS_AFTER);

Object.assign(globalThis, { mqttClient, ExtManager });
globalThis.QO ??= {} as DeviceSingletons;
Object.assign(QO, { onlineDeviceManager, deviceManager });

/**
 * Connects the account to the cloud, and again whenever the user changes. To be called once, after the first page has
 * loaded.
 */
export async function startAccount(): Promise<void> {
  /** Pending while the cloud connection still belongs to a user who has signed out. */
  let parting: Promise<unknown> | undefined;
  const changeUser = () => {
    parting = undefined;
    keepLastToken();
    return mqttClient.changeUser();
  };
  const follow = (previous: string | undefined) => {
    if (!previous) return mqttClient.connectNow();
    // The next user of the phone must not be able to control the last user's machines.
    deviceManager.leaveAccount();
    const models = machineModels.map(({ extId }) => extId);
    removePrepared(QoApi.fileHelper, { appDataPath: QoApi.appDataPath, models }).catch((error) =>
      logger.error('what he has prepared is still there', failureText(error)),
    );
    onlineDeviceManager.clearBoundDevices();
    const left = deviceManager.leftBehindCloud;
    if (!left.length || userManager.token) return changeUser();
    mqttClient.keepOnly(left.map(({ deviceInfo }) => deviceInfo.id ?? ''));
    const own = withTimeout(deviceManager.whenLeft(left), LAST_ORDERS_MS).catch(() => undefined);
    parting = own;
    return own.then(() => (own === parting ? changeUser() : undefined));
  };
  watch(userManager.userId, (_, previous) => void follow(previous), { flush: 'sync' });
  const followToken = (token?: string, previous?: string) => {
    // The next user doesn't wait until the last one's orders are delivered.
    if (parting) void changeUser();
    // When a user signs out, his token is removed before his id. His machines' last orders still need it.
    keepLastToken(token || !userManager.userId.value ? '' : previous);
  };
  watch(userManager.uToken, followToken, { flush: 'sync' });
  await mqttClient.startConnect();
}

// Setting up new machines

export const boundDeviceNotices = new BoundDeviceNotices();

mqttClient.on('message', (topic, payload) => {
  const message = readPayload(payload);
  if (!isRecord(message)) return;
  const notice = readNotice(message, topic.slice(topic.lastIndexOf('/') + 1));
  if (notice?.type === 'bound') boundDeviceNotices.record(notice.device);
});

const provisioning: ProvisioningServices = {
  link: QoApi.configWifi,
  phone: {
    isAndroid: () => gLinkGlobal.gLinkIsAndroid,
    app: QoApi.app,
    permission: QoApi.permission,
    bluetooth: () => (gLinkGlobal.gLinkIsAndroid ? QoApi.bluetooth : QoApi.configWifi),
  },
  passwords: new RememberedPasswords(QoApi.secureStorage, localStorage),
  cloud,
  notices: boundDeviceNotices,
  getUserId: () => userManager.getUserInfo()?.uuid,
  saveToken: (userId, deviceId, token) => deviceTokenStore.save(userId, deviceId, token),
  uploadCloudToken: uploadCloudDeviceToken,
  notifyLoginExpired: () => ModuleBridge.notifyUTokenExpired(),
  logout: () => LoginExpiryHandler.logout(),
  translate: (key) => localization.text(key),
};

// Two classes, as a page keeps one view model instance for each class.

/** The view model of the set-up in the page's popup. */
export class PopupConfigWifiViewModel extends BleConfigWifiViewModel {
  constructor() {
    super(provisioning, false);
  }
}

/** The view model of the set-up on the native screens. */
export class NativeConfigWifiViewModel extends BleConfigWifiViewModel {
  constructor() {
    super(provisioning, true);
  }
}
