import { failureRecord } from '@/common/failure-text';
import { isOtherMachine } from '@/common/ids';
import { hasPassed } from '@/common/timing';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import type { ConnectIntent } from '../connector/connect-intent';
import type { ChannelSource, DeviceConnector } from '../connector/device-connector';
import type { DeviceItem } from '../list/device-item';
import { DisconnectReason } from '../wire/disconnect';
import { moveStops } from '../wire/late-stops';
import { ChannelPool, type ChannelServices } from './channel-pool';
import { buildInitialDeviceInfo } from './initial-device-info';

const logger = createLogger('[连接管理]');

/** The pause between two searches for a machine that the user has not tapped: it may be off for hours. */
const SEARCH_PAUSE_MS = 10_000;

export interface ConnectionServices extends ChannelServices {
  /** Finds the machine's new address in the phone's network, if it has another one than the last. */
  findAddress(serialNumber: string, last: string): Promise<string | undefined>;
  /** The machine's row in the device list, by cloud id. */
  findRow(id: string): DeviceItem | undefined;
  createDeviceConnector(device: DeviceItem, channels: ChannelSource, intent?: ConnectIntent): DeviceConnector;
}

export interface DeviceConnectOptions {
  userInitiated?: boolean;
  /** For a new connector. If it replaces one of the same machine at another address, that one's intent counts. */
  intent?: ConnectIntent;
}

const connectorKey = ({ id, ip }: Pick<DeviceItem, 'id' | 'ip'>) => `${id}-${ip}`;

/** The connections of the app: one for each machine, whatever channels it has. */
export class ConnectionManager extends ChannelPool<ConnectionServices> {
  private readonly deviceConnections = new Map<string, DeviceConnector>();
  /** The user waits for these connections, so only their machines may ask him to press their button. */
  private readonly awaited = new Set<DeviceConnector>();
  /** When the network was last searched for a machine, by serial number. */
  private readonly searches = new Map<string, number>();

  /** Never fails: the caller looks whether the machine is connected. */
  async getOrCreateDeviceConnection(
    device: DeviceItem,
    options: DeviceConnectOptions = {},
  ): Promise<DeviceConnector> {
    const present = this.findConnector(device);
    // Native screens connect a copy of the row, which may name an old address. To connect that would end the present
    // connection.
    const isKnown = [this.services.findRow(device.id)?.ip, device.usbIp].includes(device.ip);
    if (present?.isLocalConnected && !(device.ip && isKnown)) device.ip = present.ip;
    const { ip } = device;
    // Runs beside the attempt, which takes as long to find out that nobody answers.
    const search = this.searchLan(device, options);
    const connector = await this.connectDevice(device, options);
    // If the connection is lost again, the next search may begin at once.
    if (connector.isConnected) this.searches.delete(device.sn);
    const { isOnlyMqttDevice, isRefused } = connector;
    const isMissed = () => !connector.isConnected && !isOnlyMqttDevice && !isRefused && this.isWanted(device);
    const told = isMissed() && (await search);
    // Another attempt may have found it first.
    const address = device.ip === ip ? told : device.ip;
    if (!address || !isMissed()) return connector;
    this.moveDevice(device, address);
    const found = await this.connectDevice(device, options);
    // A machine that refuses the app has the new address all the same.
    if (!found.isConnected && !device.isLocalOnline) this.moveDevice(device, ip);
    return found;
  }

  private moveDevice(device: DeviceItem, newIp: string): void {
    const { id, ip: oldIp } = device;
    logger.log('[局域网检测] 更新设备 IP', { id, oldIp, newIp });
    moveStops(oldIp, newIp);
    for (const item of [device, this.services.findRow(id)]) if (item) item.ip = newIp;
  }

  /**
   * Without the cloud, only this search shows that the router has given the machine another address, or that its USB cable
   * is out.
   */
  private async searchLan(
    { sn, ip, usbIp, isBind }: DeviceItem,
    { userInitiated = true }: DeviceConnectOptions,
  ): Promise<string | undefined> {
    const isDue = userInitiated || hasPassed(SEARCH_PAUSE_MS, this.searches.get(sn) ?? 0);
    const isOnCable = ip !== '' && ip === usbIp;
    const known = this.getConnectedConnection(ip);
    // Another machine may have the address by now.
    const isThere = known?.isConnected && !isOtherMachine(sn, known.deviceInfo?.snCode);
    if (!sn || !isBind || !isDue || isOnCable || isThere) return undefined;
    this.searches.set(sn, Date.now());
    return this.services.findAddress(sn, ip);
  }

  private async connectDevice(
    device: DeviceItem,
    { userInitiated = true, intent }: DeviceConnectOptions,
  ): Promise<DeviceConnector> {
    const known = this.findConnectorOf(device);
    if (known) {
      logger.log('复用已有设备连接器', { id: device.id, ip: device.ip, isConnected: known.isConnected });
      known.updateConfig({ deviceItem: device });
    }
    const connector = known ?? this.createDeviceConnection(device, intent);
    if (userInitiated) this.awaited.add(connector);
    try {
      // In the background, a connector only connects if the user has asked for its machine before.
      await connector.connect({ userInitiated });
    } catch (error) {
      logger.error('connect 失败，返回原 connector', failureRecord(error));
    }
    if (userInitiated) this.awaited.delete(connector);
    return connector;
  }

  getDeviceConnection(device: Pick<DeviceItem, 'id' | 'ip'>): DeviceConnector | undefined {
    return this.deviceConnections.get(connectorKey(device));
  }

  isDeviceConnectable({ isOnline, isLocalOnline }: Pick<DeviceItem, 'isOnline' | 'isLocalOnline'>): boolean {
    return Boolean(isOnline || isLocalOnline);
  }

  isWanted(device: Pick<DeviceItem, 'id' | 'ip'>): boolean {
    return this.findConnector(device)?.connectIntent === 'want';
  }

  removeDeviceConnection(device: Pick<DeviceItem, 'id' | 'ip'>): void {
    const connector = this.findConnector(device);
    if (connector) this.release(connector);
  }

  /** Ends a connection that nobody uses any more. */
  release(connector: DeviceConnector): void {
    const entry = [...this.deviceConnections].find(([, known]) => known === connector);
    if (entry) this.drop(...entry, '移除设备连接器缓存');
  }

  removeDeviceConnectionsByDeviceId(deviceId: string): void {
    for (const [key, connector] of this.connectorsOf(deviceId.trim())) {
      this.drop(key, connector, '移除设备连接器缓存（按 deviceId 解绑清理）');
    }
  }

  /** Ends all connections, also those that are still being made. Those in `spared` are closed by somebody else. */
  closeAll(spared: readonly (DeviceConnector | undefined)[] = []): void {
    this.closings++;
    for (const [key, connector] of [...this.deviceConnections]) {
      if (spared.includes(connector)) connector.leaveCloud();
      else this.drop(key, connector, '移除设备连接器缓存（账号变更）');
    }
    this.closeChannels((connector) => spared.some((owner) => owner?.wsConnector === connector));
  }

  disconnectDevice(address: string, reason: DisconnectReason = DisconnectReason.UserInitiated): void {
    if (!address) return;
    logger.log('[断开] 主动断开', address);
    this.disconnectAll(({ ip }) => ip === address, reason);
    this.getConnectedConnection(address)?.disconnect(reason);
  }

  /** Ends every connection to a machine, on whatever road. */
  disconnectMachine({ id, snCode }: Pick<DeviceInfo, 'id' | 'snCode'>): void {
    const isMeant = (device: DeviceItem) => (id && device.id === id) || (snCode && device.sn === snCode);
    this.disconnectAll(isMeant, DisconnectReason.UserInitiated);
  }

  /**
   * Every machine on the USB cable has the same address. The extension of the last one still holds its connector, so the
   * next one must not get that: it would receive the other's orders.
   */
  private findConnectorOf(device: DeviceItem): DeviceConnector | undefined {
    const known = this.getDeviceConnection(device) ?? this.takeMoved(device);
    if (!known || !isOtherMachine(known.config.deviceItem.sn, device.sn)) return known;
    this.release(known);
    return undefined;
  }

  /** Finds a connector that has followed its machine to this address by itself. It stays, as it may be sending a job. */
  private takeMoved(device: DeviceItem): DeviceConnector | undefined {
    const isThere = ({ isLocalConnected, ip }: DeviceConnector) => isLocalConnected && ip === device.ip;
    const [oldKey, connector] = this.connectorsOf(device.id).find(([, known]) => isThere(known)) ?? [];
    if (!oldKey || !connector) return undefined;
    this.deviceConnections.delete(oldKey);
    this.deviceConnections.set(connectorKey(device), connector);
    return connector;
  }

  private createDeviceConnection(device: DeviceItem, givenIntent?: ConnectIntent): DeviceConnector {
    const key = connectorKey(device);
    logger.log('创建新的设备连接器, key =', key);
    const stale = this.connectorsOf(device.id);
    // Read first, as dropping the connector ends its intent.
    const intent = stale[0]?.[1].connectIntent ?? givenIntent;
    for (const [oldKey, connector] of stale) {
      this.drop(oldKey, connector, '设备 ip 变化，清理旧连接器孤儿', { 旧: oldKey, 新: key });
    }
    const channels: ChannelSource = {
      getConnectedConnection: (address) => this.getConnectedConnection(address),
      isAnswering: (address) => this.isAnswering(address),
      getOrCreateMqttConnection: (item) => this.getOrCreateMqttConnection(item),
      moveDevice: (item, newIp) => this.moveDevice(item, newIp),
      getOrCreateConnection: (address) => {
        const { id: deviceId, sn, isBind } = connector.config.deviceItem;
        const meant = isBind ? { deviceId, sn } : undefined;
        const interactiveAuth = this.awaited.has(connector);
        return this.getOrCreateConnection(address, { interactiveAuth, device: meant });
      },
    };
    const connector: DeviceConnector = this.services.createDeviceConnector(device, channels, intent);
    connector.deviceInfo = buildInitialDeviceInfo(device);
    if (stale[0]) connector.speakFor(stale[0][1]);
    this.deviceConnections.set(key, connector);
    return connector;
  }

  /** Also finds a connector that was made when the machine had another address. */
  private findConnector(device: Pick<DeviceItem, 'id' | 'ip'>): DeviceConnector | undefined {
    return this.getDeviceConnection(device) ?? this.connectorsOf(device.id)[0]?.[1];
  }

  /** Machines outside the cloud have an empty id, which says nothing. */
  private connectorsOf(deviceId: string): [key: string, connector: DeviceConnector][] {
    if (!deviceId) return [];
    return [...this.deviceConnections].filter(([key]) => key.startsWith(`${deviceId}-`));
  }

  /** Also ends the intent to connect, even of connections that are still being made: otherwise they would be back at once. */
  private disconnectAll(isMeant: (device: DeviceItem) => unknown, reason: DisconnectReason): void {
    for (const connector of this.deviceConnections.values()) {
      if (isMeant(connector.config.deviceItem)) connector.disconnect(reason);
    }
  }

  private drop(key: string, connector: DeviceConnector, message: string, detail: unknown = key): void {
    logger.log(message, detail);
    connector.disconnect(DisconnectReason.Unbind);
    this.deviceConnections.delete(key);
  }
}
