/*
 * Creates the connection, extension and device managers and joins them with the cloud client, the
 * device list and the native side. The managers depend on each other in a circle, which is closed
 * by callbacks that read the other constants only when they are called. Some of the objects are
 * also put on global objects. The device manager is initialised by a timer, not while the module
 * loads.
 */
import type { ExtMessage } from '@/ext-framework/contract/ext-messages';
import { QoApi } from '@/main/services/facade';
import { taskManager } from '@/main/services/tasks/task-manager';
import { localization } from '@/main/shell/localization/localization';
import { ModuleService } from '@/main/shell/modules/module-service';
import { createProtocolConnector, detectNewProtocol, oldDeviceHttp } from '../channel/app-wiring';
import { createMqttConnector, mqttClient } from '../cloud/app-wiring';
import { getHostType } from '../cloud/host-type';
import { createDeviceConnector } from '../connector/app-wiring';
import { ExtAppContext } from '../extensions/ext-app-context';
import { createExtDeviceContext } from '../extensions/ext-device-context';
import { ExtensionManager } from '../extensions/ext-manager';
import { importExtension, readExtConfigs } from '../extensions/ext-modules';
import { subscribeHost } from '../extensions/host-events';
import { onlineDeviceManager } from '../list/app-wiring';
import { installDeviceConnections } from '../list/device-connections';
import { lanSweep } from '../sweep/app-wiring';
import { WifiDeviceScanner } from '../sweep/wifi-device-scanner';
import { ConnectionManager } from './connection-manager';
import { DeviceManager } from './device-manager';
import { projectData } from './project-data';

declare global {
  interface DeviceSingletons {
    deviceManager: DeviceManager;
  }
}

interface MessageReceiver {
  distributeExtensionMessage(message: ExtMessage): void;
}

/**
 * In milliseconds, counted from the loading of this module.
 */
const FOLLOW_JOBS_AFTER = 1000;

export const connectionManager = new ConnectionManager({
  createDeviceConnector,
  createMqttConnector,
  createProtocolConnector,
  detectNewProtocol,
  oldDeviceHttp,
  usbLink: onlineDeviceManager,
});

export const ExtManager: ExtensionManager = new ExtensionManager({
  readExtConfigs,
  importExtension,
  // May run only after `deviceManager`, declared further down, has its value; reading the constant
  // earlier throws a ReferenceError.
  async createContexts() {
    const [version, appType] = await Promise.all([QoApi.app.getAppVersion(), getHostType()]);
    return {
      appContext: new ExtAppContext({ version, appType, deviceManager, onlineDeviceManager }),
      deviceContext: createExtDeviceContext(),
    };
  },
  addMessages: (messages) => localization.updateExtLocalFile(messages as never),
  subscribe: (ext) =>
    subscribeHost(ext, {
      updateCurrentData: (data, instanceId) => deviceManager.updateCurrentData(data, instanceId),
      distributeExtensionMessage(message) {
        // Looked up for each message, so a service that is set later is still found. While there
        // is none, the message is dropped.
        const receiver = globalThis.KWS?.kwsExtService as unknown as MessageReceiver | undefined;
        receiver?.distributeExtensionMessage(message);
      },
    }),
});

export const deviceManager: DeviceManager = new DeviceManager({
  connections: connectionManager,
  extensions: ExtManager,
  devices: onlineDeviceManager,
  scanner: new WifiDeviceScanner(lanSweep, () => ExtManager.extConfigList),
  account: mqttClient,
  // The rejection is swallowed, as nobody waits for this call and it would otherwise surface as
  // unhandled.
  onCurrentLost: () => void QoApi.openNative.deviceDidConnect(false).catch(() => undefined),
  bindProjectData(ext) {
    // A holder that already has a data source is only updated with the new extension, others are
    // initialised. Without a holder nothing happens, and the editor service is not asked for
    // either.
    const holder = projectData();
    if (holder?.dataSource) holder.update(ext);
    else holder?.init(ext, ModuleService.editorService().canvasManager);
  },
  restoreTask: (ext) => taskManager.checkTaskExist(ext),
});

/** The model label of a device, or the id itself for a model without one. */
export function getTagNameById(id: string): string {
  return ExtManager.getTagNameById(id) || id;
}

Object.assign(globalThis, { ExtManager });
// An existing object is kept and extended, so singletons that are already on it survive.
globalThis.QO ??= {} as DeviceSingletons;
QO.deviceManager = deviceManager;
// The callback can't run before the rest of this module has, so the cloud client and the device
// connections have their callbacks by then.
setTimeout(() => deviceManager.init(), FOLLOW_JOBS_AFTER);

mqttClient.devices = {
  getMqttConnection: (deviceId) => connectionManager.getMqttConnection(deviceId),
  getAllMqttConnections: () => connectionManager.getAllMqttConnections(),
  getUserBindDevices: () => onlineDeviceManager.getUserBindDevices(),
  forgetDevice(deviceId) {
    deviceManager.forgetDevice(deviceId);
    onlineDeviceManager.removeBoundDevice(deviceId);
  },
  leaveDevice(deviceId) {
    // Leaving a device other than the current one changes nothing here.
    if (deviceManager.deviceInfo.value.deviceId === deviceId) deviceManager.clearDevice();
  },
};

installDeviceConnections({
  async connectExt(device) {
    const ext = await deviceManager.connectExt(device);
    // The attempts go on in the background, but the user has tapped for a device that is there now.
    if (!ext.connected) throw new Error('the device cannot be reached');
  },
  getConnectedInfo: (key) => deviceManager.sessionRegistry.find(key)?.deviceInfo,
  // No options are passed on, so a connect begun here is not interactive and names no device.
  getOrCreateConnection: (address) => connectionManager.getOrCreateConnection(address),
  getDeviceInfo: (address) => connectionManager.getDeviceInfo(address),
  updateBindDeviceList: (devices) => mqttClient.updateBindDeviceList(devices),
  stopWifiList: () => deviceManager.stopWifiList(),
});
