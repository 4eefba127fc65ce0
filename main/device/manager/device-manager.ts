import { splitInstanceId } from '@/common/instance-id';
import { singleFlight } from '@/common/timing';
import type { KeyValueStorage } from '@/ext-framework/contract/app-context';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { Ext } from '@/ext-framework/contract/ext';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { changeTasksQuietly } from '@/ext-framework/contract/task-writes';
import { createLogger } from '@/main/bridge/logger';
import type { AccountMqttClient } from '../cloud/account-mqtt-client';
import type { DeviceConnector } from '../connector/device-connector';
import { type DeviceItem, findByAddress } from '../list/device-item';
import type { LanDiscoveryItem, WifiDeviceScanner } from '../sweep/wifi-device-scanner';
import { DisconnectReason } from '../wire/disconnect';
import { AlarmVisits } from './alarm-visits';
import { AutoReconnector } from './auto-reconnector';
import { addressOf, ConnectFlow, findDevice, type KnownDevices, type LoadedExtensions } from './connect-flow';
import type { ConnectionManager } from './connection-manager';
import { CurrentDeviceHolder } from './current-device';
import { DeviceSwitcher } from './device-switcher';
import { isAtWork } from './ext-session';
import { LastOrders } from './last-orders';
import { watchProcessing } from './processing-watch';
import type { ConnectStatus } from './session-registry';

const logger = createLogger('[设备管理]');

/** The failed attempts after which the cloud is asked for its list. Not after each, as a machine may be off for hours. */
const LIST_ATTEMPTS = { first: 12, every: 4 };

export interface DeviceManagerServices {
  connections: ConnectionManager;
  extensions: LoadedExtensions & { readonly exts: readonly Ext[] };
  devices: KnownDevices;
  scanner: Pick<WifiDeviceScanner, 'wifiList' | 'stopWifiList'>;
  /** The same storage that extensions have. */
  storage(): KeyValueStorage;
  account: Pick<
    AccountMqttClient,
    'isDeviceBound' | 'isCloudChannelBlocked' | 'mqttConnected' | 'queryDeviceOnline'
  >;
  /** The current device is lost, though the user has not disconnected it. */
  onCurrentLost(): void;
  bindProjectData(ext: Ext): void;
  /** Finds the files of a running job again. */
  restoreTask(ext: Ext): void;
}

const LEFT = '连接已被取消或被设备拒绝';

const connectorOf = (ext?: Ext) => ext?.connector as DeviceConnector | undefined;

/** The app's entry to connected devices: connects them, knows the current one and gets it back when it is lost. */
export class DeviceManager extends CurrentDeviceHolder {
  /** Machines that the last search of the LAN has found. */
  wifiDevices: LanDiscoveryItem[] = [];
  private readonly connectFlow: ConnectFlow;
  private readonly switcher: DeviceSwitcher;
  private readonly autoReconnector = new AutoReconnector();
  private readonly alarmVisits: AlarmVisits;
  private readonly lastOrders: LastOrders;
  /** How many users have signed out. */
  private departures = 0;
  private readonly askWhoIsOnline = singleFlight(() => this.services.account.queryDeviceOnline());

  constructor(private readonly services: DeviceManagerServices) {
    const { account, extensions, bindProjectData, onCurrentLost } = services;
    const findExt = (instanceId: string) => extensions.ext(instanceId);
    super(findExt);
    this.switcher = new DeviceSwitcher({
      currentInstanceId: this.currentInstanceId,
      findExt,
      bindProjectData,
      resetReconnects: () => {
        this.resetAutoReconnect();
        for (const ext of this.sessionRegistry.lostAtWork) this.autoReconnectExt(ext);
      },
    });
    this.connectFlow = new ConnectFlow({
      ...services,
      registry: this.sessionRegistry,
      currentInstanceId: () => this.currentInstanceId.value,
      switchTo: (instanceId) => this.activateInstance(instanceId),
      isCurrent: (ext) => this.isCurrent(ext),
      isFollowed: (ext) => this.isFollowed(ext),
      reconnect: (ext) => this.autoReconnectExt(ext),
      cancelReconnect: (ext) => this.resetAutoReconnect(ext.instanceId),
      isCloudChannelBlocked: () => account.isCloudChannelBlocked(),
      onCurrentLost,
    });
    this.alarmVisits = new AlarmVisits({
      ...services,
      isReconnected: (ext) => this.isFollowed(ext) && services.connections.isWanted(addressOf(ext)),
      visit: (device, stay) => this.connectFlow.visit(device, stay),
    });
    this.lastOrders = new LastOrders((ext) => this.alarmVisits.isAlarmOff(ext));
  }

  /** Follows the jobs and alarms of all devices from now on. */
  init(): void {
    watchProcessing(this, { findExt: (id) => this.getExt(id), restoreTask: this.services.restoreTask });
    this.alarmVisits.begin();
  }

  /** The keys are made of the device's address, "-" and its cloud id. */
  get connectedExts(): ReadonlyMap<string, Ext> {
    return this.sessionRegistry.connectedExts;
  }

  get connectStatus(): Readonly<Record<string, ConnectStatus>> {
    return this.sessionRegistry.connectStatus;
  }

  addConnectedExt(key: string, ext: Ext): void {
    this.sessionRegistry.register(key, ext);
  }

  delConnectedExt(key: string): void {
    this.sessionRegistry.remove(key);
  }

  removeConnectedExtsByDeviceId(deviceId: string): void {
    this.sessionRegistry.removeByDeviceId(deviceId);
  }

  getExt(instanceId: string): Ext | undefined {
    return this.services.extensions.ext(instanceId);
  }

  /** Connects a device and makes it the current one, unless the user picks another one meanwhile. */
  connectExt(device: DeviceItem, instanceId?: string, userInitiated = true): Promise<Ext> {
    if (userInitiated) {
      this.lastOrders.comeBack(device);
    } else if (this.lastOrders.isLeaving(device)) {
      // Only the user himself can take back that he has left the device.
      return Promise.reject(new Error(LEFT));
    }
    return this.connectFlow.connectExt(device, instanceId, userInitiated);
  }

  /** The number of the last tap on a device. A tap that shares an earlier attempt still has a number of its own. */
  get lastTap(): number {
    return this.connectFlow.claims.lastTap;
  }

  /** The user has been told that the device can't be reached. If it connects later, it doesn't become the current one. */
  giveUpTap(tap: number): void {
    this.connectFlow.claims.giveUp(tap);
  }

  async connectExtSimple(
    { ip, id }: { ip?: string; id?: string },
    instanceId?: string,
    userInitiated = true,
  ): Promise<Ext> {
    if (!ip && !id) throw new Error('ip 和 id 不能同时为空');
    const { allDevices } = this.services.devices;
    const device = findDevice(allDevices, { id }) ?? (ip && findByAddress(allDevices, ip));
    if (!device) throw new Error('设备不存在');
    return this.connectExt(device, instanceId, userInitiated);
  }

  /** Makes an extension the current one without a device. */
  loadExt(extId: string): Promise<Ext> {
    return this.connectFlow.loadExt(extId);
  }

  async reconnectDevice(instanceId: string): Promise<void> {
    const ext = this.getExt(instanceId);
    if (ext && this.lastOrders.exts.includes(ext)) throw new Error(LEFT);
    await this.connectFlow.reconnectDevice(instanceId);
  }

  /** Changes the current device; the empty text leaves the app without one. */
  activateInstance(instanceId: string): void {
    this.switcher.switchTo(instanceId);
  }

  updateCurrentInstanceId(instanceId: string): void {
    this.activateInstance(instanceId);
  }

  /** Ends the connection, or the attempts to get it back. */
  closeConnect(instanceId: string): void {
    logger.log('[关闭连接]', instanceId);
    const ext = this.getExt(instanceId);
    const connector = connectorOf(ext);
    // The device may still be connecting for the first time, and would become the current one.
    if (!connector) this.services.connections.disconnectMachine(splitInstanceId(instanceId));
    if (!ext) return;
    const { departures } = this;
    this.sessionRegistry.lostAtWork.delete(ext);
    this.lastOrders.close(ext, () => {
      this.endConnections(ext);
      if (departures === this.departures) return;
      if (connector) this.services.connections.release(connector);
      this.forgetData([instanceId]);
    });
  }

  clearDevice(): void {
    const { value: instanceId } = this.currentInstanceId;
    logger.log('[清除设备]', instanceId);
    this.closeConnect(instanceId);
    this.activateInstance('');
  }

  disconnectDevice(address: string): void {
    logger.log('[断开连接]', address);
    this.closeBehindOrders(
      ({ connectIdentity }) => connectIdentity === address,
      () => this.services.connections.disconnectDevice(address),
    );
  }

  /** Drops the LAN channel only: the cloud channel and the reconnects stay. */
  disconnectLocalChannel(instanceId = this.currentInstanceId.value): void {
    const connector = connectorOf(this.getExt(instanceId));
    if (!connector) {
      logger.log('[本地通道] 无对应设备连接器，跳过主动断开 WS', { instanceId });
    } else if (!connector.isLocalConnected) {
      logger.log('[本地通道] WS 未连接，无需主动断开', { instanceId });
    } else {
      logger.log('[本地通道] 主动断开 WS（保留云通道与自动重连）', { instanceId });
      connector.disconnect(DisconnectReason.TransportError);
    }
  }

  useNewProtocol(address: string): Promise<boolean> {
    return this.services.connections.useNewProtocol(address);
  }

  getDeviceInfo(address: string): Promise<DeviceInfo | undefined> {
    return this.services.connections.getDeviceInfo(address);
  }

  getDeviceLogs(address: string): Promise<Blob | undefined> {
    return this.services.connections.getDeviceLogs(address);
  }

  /** Searches the LAN. The callback hears of every machine as soon as it is found. */
  async wifiList(
    onFound?: (devices: LanDiscoveryItem[], device: LanDiscoveryItem) => void,
  ): Promise<LanDiscoveryItem[]> {
    const { scanner } = this.services;
    const devices: LanDiscoveryItem[] = [];
    this.wifiDevices = devices;
    try {
      await scanner.stopWifiList();
      await scanner.wifiList({
        onDiscover: (device) => {
          // A newer search has taken over.
          if (devices !== this.wifiDevices) return;
          if (!device.product || devices.some(({ ip }) => ip === device.ip)) return;
          devices.push(device);
          onFound?.(devices, device);
        },
      });
    } catch (error) {
      logger.error('[WiFi列表] 搜索设备失败', error);
    }
    return devices;
  }

  async stopWifiList(): Promise<void> {
    this.wifiDevices = [];
    await this.services.scanner.stopWifiList();
  }

  autoReconnectExt(ext: Ext): void {
    this.autoReconnector.schedule({
      instanceId: ext.instanceId,
      attempt: (failCount) => this.runReconnectAttempt(ext, failCount),
      guard: () => this.shouldContinueReconnect(ext),
    });
  }

  resetAutoReconnect(instanceId?: string): void {
    this.autoReconnector.reset(instanceId);
  }

  /**
   * Whether a device works on a job of this phone, or may still do so while it is disconnected. Also true for a device that
   * only the cloud reaches: back in the LAN, the user may have to stop it.
   */
  isAtOwnJob(deviceId: string): boolean {
    const lost = [...this.sessionRegistry.lostAtWork].find(({ deviceInfo }) => deviceInfo.id === deviceId);
    if (lost && this.services.connections.isWanted(addressOf(lost))) return true;
    return [...this.connectedExts.values()].some(({ deviceInfo, job, isHeadAtJob }) => {
      // Between two steps of the job the device reports that it is idle.
      const isAtJob = job?.state.isProcessing || isHeadAtJob;
      return deviceInfo.id === deviceId && isAtJob && job?.state.isLocalTask;
    });
  }

  /** Devices that are still in use, though the account's last list lacks them. */
  findStrays(): { id: string; isAtWork: boolean }[] {
    const { connectedExts, lostAtWork } = this.sessionRegistry;
    return [...connectedExts.values(), ...lostAtWork]
      .filter((ext) => connectorOf(ext)?.config.deviceItem.isBind && this.hasLeftAccount(ext))
      .map((ext) => ({ id: ext.deviceInfo.id!, isAtWork: lostAtWork.has(ext) || Boolean(isAtWork(ext)) }));
  }

  /** Forgets a device that has left the account. */
  forgetDevice(deviceId: string): void {
    this.closeBehindOrders(
      ({ id }) => id === deviceId,
      () => this.services.connections.removeDeviceConnectionsByDeviceId(deviceId),
      { isForGood: true },
    );
    this.removeConnectedExtsByDeviceId(deviceId);
  }

  /** The user has signed out: ends every connection, also those that are still being made. */
  leaveAccount(): void {
    this.sessionRegistry.lostAtWork.clear();
    this.clearDevice();
    // `clearDevice` lets a printer go on with what it does for the user, as when he turns to another device.
    for (const { instanceId } of [...this.connectedExts.values()]) this.closeConnect(instanceId);
    this.departures++;
    this.lastOrders.leaveForGood();
    this.connectFlow.leaveAccount();
    this.services.connections.closeAll(this.lastOrders.exts.map(connectorOf));
    for (const key of [...this.connectedExts.keys()]) this.delConnectedExt(key);
    for (const ext of this.services.extensions.exts) {
      // An unanswered cancel of this user would end the next user's job.
      this.lastOrders.whenLeft(ext, () => ext.job?.forget());
      ext.deviceErrorManager.forget?.();
      ext.minimizedProcessManager?.restoreAll();
    }
    // Also for machines that were not connected since the app was started.
    changeTasksQuietly(() => new ProcessingTaskStore().forgetUser());
    this.forgetData();
  }

  /** Devices that the user has left, and that get their last orders through the cloud alone. */
  get leftBehindCloud(): Ext[] {
    return this.lastOrders.exts.filter((ext) => !connectorOf(ext)?.isLocalConnected);
  }

  whenLeft(exts: readonly Ext[]): Promise<unknown> {
    return Promise.all(
      exts.map((ext) => new Promise<void>((resolve) => this.lastOrders.whenLeft(ext, resolve))),
    );
  }

  private closeBehindOrders(
    isMeant: (info: DeviceInfo) => boolean,
    close: () => void,
    options?: { isForGood: boolean },
  ): void {
    const ext = [...this.connectedExts.values()].find(({ deviceInfo }) => isMeant(deviceInfo));
    if (ext) this.lastOrders.close(ext, close, options);
    else close();
  }

  private endConnections(ext: Ext): void {
    ext.device?.closeConnect();
    // A reconnect that is under way may have another connector.
    this.services.connections.disconnectMachine(ext.deviceInfo);
  }

  private isCurrent(ext: Ext): boolean {
    return this.services.extensions.isSameInstance(ext.instanceId, this.currentInstanceId.value);
  }

  private isFollowed(ext: Ext): boolean {
    return this.isCurrent(ext) || this.sessionRegistry.lostAtWork.has(ext);
  }

  private shouldContinueReconnect(ext: Ext): boolean {
    const { connections } = this.services;
    if (!this.isFollowed(ext) || this.isRestored(ext) || this.lastOrders.exts.includes(ext)) return false;
    if (!connections.isWanted(addressOf(ext))) return false;
    // The cloud's list may wrongly lack a machine. One that was lost at work must not burn on out of reach.
    if (!this.hasLeftAccount(ext) || this.sessionRegistry.lostAtWork.has(ext)) return true;
    logger.log('[重连] 设备已从绑定列表移除，停止重连', { deviceId: ext.deviceInfo.id });
    return false;
  }

  private async runReconnectAttempt(ext: Ext, failCount: number): Promise<void> {
    // The cloud's last list may wrongly lack the machine, and nobody else would ask for a new one.
    const isDue = failCount < LIST_ATTEMPTS.first || failCount % LIST_ATTEMPTS.every === 0;
    const isHeard = this.services.account.mqttConnected;
    if (isDue && isHeard && this.sessionRegistry.lostAtWork.has(ext)) void this.askWhoIsOnline();
    await this.connectFlow.reconnectDevice(ext.instanceId, 'return');
    if (this.isRestored(ext)) return;
    const isConnected = connectorOf(ext)?.isFullyConnected;
    const isWired = this.sessionRegistry.isRegistered(ext);
    logger.log('[重连] 未完全连接', {
      instanceId: ext.instanceId,
      连接器已连: isConnected,
      业务层已接: isWired,
    });
    throw new Error('[重连] 未完全连接');
  }

  /** Every channel that the device can have now is up, and its extension works on it. */
  private isRestored(ext: Ext): boolean {
    const connector = connectorOf(ext);
    if (!connector || !this.sessionRegistry.isRegistered(ext)) return false;
    // The connector itself takes the cloud channel as soon as the device is online there.
    return connector.isFullyConnected || (connector.isLocalConnected && !connector.isDeviceItemCloudOnline());
  }

  private hasLeftAccount(ext: Ext): boolean {
    const { id, connectIdentity } = ext.deviceInfo;
    // Machines on the USB port, whose id is their address, and development entries were never in the account.
    const wasNever = id === connectIdentity || this.connectFlow.findDeviceOf(ext)?.isBind === false;
    return Boolean(id) && !wasNever && !this.services.account.isDeviceBound(id!);
  }
}
