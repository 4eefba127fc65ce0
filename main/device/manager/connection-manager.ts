import { failureRecord } from '@/common/failure-text';
import { isOtherMachine } from '@/common/ids';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import type { LanConnectorOptions } from '../channel/lan-connector';
import type { OldDeviceHttp } from '../channel/old-info-fetcher';
import { ConnectorEvent, type ProtocolConnector } from '../channel/protocol-connector';
import type { ConnectIntent } from '../connector/connect-intent';
import type { ChannelSource, DeviceConnector } from '../connector/device-connector';
import type { DeviceItem } from '../list/device-item';
import { DisconnectReason } from '../wire/disconnect';
import { buildInitialDeviceInfo } from './initial-device-info';

const INFO_TIMEOUT = 10_000;

const logger = createLogger('[连接管理]');

export interface ConnectionServices {
  createDeviceConnector(device: DeviceItem, channels: ChannelSource, intent?: ConnectIntent): DeviceConnector;
  createMqttConnector(device: DeviceItem): ProtocolConnector;
  createProtocolConnector(address: string, options: LanConnectorOptions): ProtocolConnector;
  detectNewProtocol(address: string): Promise<boolean>;
  oldDeviceHttp: Pick<OldDeviceHttp, 'getInfo' | 'getDeviceLogs'>;
  /** The accessory link of Android; its address is empty while there is none. */
  usbLink: { readonly aoaIp: string; readonly aoaPort: number };
}

export interface DeviceConnectOptions {
  userInitiated?: boolean;
  /** For a new connector; one of the same machine at another address hands on its own. */
  intent?: ConnectIntent;
}

type LanOptions = Pick<LanConnectorOptions, 'interactiveAuth' | 'device'>;

interface LanConnect extends LanOptions {
  promise: Promise<ProtocolConnector>;
}

const connectorKey = ({ id, ip }: Pick<DeviceItem, 'id' | 'ip'>) => `${id}-${ip}`;

/** Owns every connection of the app: one logical one for each machine, and the channels below it. */
export class ConnectionManager {
  private readonly deviceConnections = new Map<string, DeviceConnector>();
  /** By cloud id. */
  private readonly mqttConnections = new Map<string, ProtocolConnector>();
  /** By address, as are the connects that still run. */
  private readonly connectedConnections = new Map<string, ProtocolConnector>();
  private readonly connectingPromises = new Map<string, LanConnect>();
  /** The user waits for these, so only their machines may ask for the button. */
  private readonly awaited = new Set<DeviceConnector>();

  private closings = 0;

  constructor(private readonly services: ConnectionServices) {}

  /** Never fails: whether the machine is connected is for the caller to see. */
  async getOrCreateDeviceConnection(
    device: DeviceItem,
    { userInitiated = true, intent }: DeviceConnectOptions = {},
  ): Promise<DeviceConnector> {
    const known = this.findConnectorOf(device);
    if (known) {
      logger.log('复用已有设备连接器', { id: device.id, ip: device.ip, isConnected: known.isConnected });
      known.updateConfig({ deviceItem: device });
    }
    const connector = known ?? this.createDeviceConnection(device, intent);
    if (userInitiated) this.awaited.add(connector);
    try {
      // A connector that nobody has asked for anything leaves a background connect undone.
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

  /** Nothing that was connected or is on its way survives this, but for those that somebody else closes. */
  closeAll(spared: readonly (DeviceConnector | undefined)[] = []): void {
    this.closings++;
    for (const [key, connector] of [...this.deviceConnections]) {
      if (spared.includes(connector)) connector.leaveCloud();
      else this.drop(key, connector, '移除设备连接器缓存（账号变更）');
    }
    for (const connector of [...this.connectedConnections.values()]) {
      const isSpared = spared.some((owner) => owner?.wsConnector === connector);
      if (!isSpared) connector.disconnect(DisconnectReason.UserInitiated);
    }
  }

  getMqttConnection(deviceId: string): ProtocolConnector | undefined {
    return this.mqttConnections.get(deviceId);
  }

  getAllMqttConnections(): ProtocolConnector[] {
    return [...this.mqttConnections.values()];
  }

  getOrCreateMqttConnection(device: DeviceItem): ProtocolConnector {
    const { id } = device;
    const known = this.mqttConnections.get(id);
    if (known) {
      logger.log('复用已有 mqtt 连接器', id);
      return known;
    }
    return this.createMqttConnection(device);
  }

  deleteMqttConnection(deviceId: string): void {
    this.mqttConnections.delete(deviceId);
  }

  getConnectedConnection(address: string): ProtocolConnector | undefined {
    return this.connectedConnections.get(address);
  }

  removeConnection(address: string): void {
    this.connectedConnections.delete(address);
  }

  async getOrCreateConnection(address: string, options: LanOptions = {}): Promise<ProtocolConnector> {
    const known = this.getConnectedConnection(address);
    if (!known) return this.createConnection(address, options);
    logger.log('复用已有 ws 连接器', address);
    return known;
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

  async useNewProtocol(address: string): Promise<boolean> {
    const known = this.getConnectedConnection(address);
    if (known) {
      logger.log('[协议检测] 复用已有连接', address);
      return known.isNewProtocol;
    }
    const isNew = await this.services.detectNewProtocol(address);
    logger.log('[协议检测]', { ip: address, 协议: protocolName(isNew) });
    return isNew;
  }

  async getDeviceInfo(address: string): Promise<DeviceInfo | undefined> {
    if (!(await this.useNewProtocol(address))) {
      return this.services.oldDeviceHttp.getInfo(address, INFO_TIMEOUT);
    }
    return this.ask(address, (connector) => connector.getInfo(INFO_TIMEOUT));
  }

  async getDeviceLogs(address: string): Promise<Blob | undefined> {
    if (!(await this.useNewProtocol(address))) return this.services.oldDeviceHttp.getDeviceLogs(address);
    return this.ask(address, (connector) => connector.getDeviceLogs());
  }

  /** A connection that was made for the question alone ends with it: some machines serve one app at a time. */
  private async ask<T>(address: string, question: (connector: ProtocolConnector) => Promise<T>): Promise<T> {
    const known = this.getConnectedConnection(address);
    const connector = known ?? (await this.getOrCreateConnection(address));
    try {
      return await question(connector);
    } finally {
      const isInUse = connector.messageHandler !== undefined;
      if (!known && !isInUse) connector.disconnect(DisconnectReason.UserInitiated);
    }
  }

  /**
   * Every machine on the cable has the same address. The extension of the last one still holds its connector, whose
   * orders the next one must not get.
   */
  private findConnectorOf(device: DeviceItem): DeviceConnector | undefined {
    const known = this.getDeviceConnection(device);
    if (!known || !isOtherMachine(known.config.deviceItem.sn, device.sn)) return known;
    this.release(known);
    return undefined;
  }

  private createDeviceConnection(device: DeviceItem, givenIntent?: ConnectIntent): DeviceConnector {
    const key = connectorKey(device);
    logger.log('创建新的设备连接器, key =', key);
    const stale = this.connectorsOf(device.id);
    // To be read first: the eviction itself ends the intent.
    const intent = stale[0]?.[1].connectIntent ?? givenIntent;
    for (const [oldKey, connector] of stale) {
      this.drop(oldKey, connector, '设备 ip 变化，清理旧连接器孤儿', { 旧: oldKey, 新: key });
    }
    const channels: ChannelSource = {
      getConnectedConnection: (address) => this.getConnectedConnection(address),
      getOrCreateMqttConnection: (item) => this.getOrCreateMqttConnection(item),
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

  /** Also when the machine was at another address then. */
  private findConnector(device: Pick<DeviceItem, 'id' | 'ip'>): DeviceConnector | undefined {
    return this.getDeviceConnection(device) ?? this.connectorsOf(device.id)[0]?.[1];
  }

  /** Machines that are not in the cloud have no id, and nothing in common. */
  private connectorsOf(deviceId: string): [key: string, connector: DeviceConnector][] {
    if (!deviceId) return [];
    return [...this.deviceConnections].filter(([key]) => key.startsWith(`${deviceId}-`));
  }

  /** Ends the wish for the connections too, also while they are being made: they would otherwise be back at once. */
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

  private createMqttConnection(device: DeviceItem): ProtocolConnector {
    logger.log('创建新的 mqtt 连接器');
    const { id } = device;
    const connector = this.services.createMqttConnector(device);
    this.mqttConnections.set(id, connector);
    connector.once(ConnectorEvent.MQTT_DISCONNECTED, () => {
      logger.log('mqtt 连接断开，删除已创建的 mqtt 连接器', id);
      this.deleteMqttConnection(id);
    });
    return connector;
  }

  private async createConnection(
    address: string,
    { interactiveAuth = false, device }: LanOptions,
  ): Promise<ProtocolConnector> {
    logger.log('创建新的 ws 连接器');
    const { aoaIp, aoaPort } = this.services.usbLink;
    const aoa = address !== '' && address === aoaIp;
    const useNewProtocol = aoa || (await this.useNewProtocol(address));
    // Somebody else may have connected the machine while it was asked for its protocol.
    const connected = this.getConnectedConnection(address);
    if (connected) return connected;

    const key = `${address}-${useNewProtocol ? 'new' : 'old'}`;
    const running = this.connectingPromises.get(key);
    if (running) {
      logger.log('复用进行中的连接', address);
      const isSameDevice = running.device?.deviceId === device?.deviceId;
      if (isSameDevice && (running.interactiveAuth || !interactiveAuth)) return running.promise;
      // It may have been refused with another device's key, or because a background connect asks for no button.
      return running.promise.catch(() => this.getOrCreateConnection(address, { interactiveAuth, device }));
    }
    const promise = this.connect(address, {
      useNewProtocol,
      aoa,
      aoaPort: aoa ? aoaPort : undefined,
      interactiveAuth,
      device,
    }).finally(() => this.connectingPromises.delete(key));
    this.connectingPromises.set(key, { promise, interactiveAuth, device });
    return promise;
  }

  private async connect(address: string, options: LanConnectorOptions): Promise<ProtocolConnector> {
    logger.log('创建连接', { ip: address, 协议: protocolName(options.useNewProtocol) });
    const { closings } = this;
    const connector = this.services.createProtocolConnector(address, options);
    await connector.connect();
    if (closings !== this.closings) {
      connector.disconnect(DisconnectReason.UserInitiated);
      throw new Error('all connections were closed meanwhile');
    }
    logger.log('连接成功', { ip: address, instanceId: connector.instanceId });
    this.connectedConnections.set(address, connector);
    connector.once(ConnectorEvent.DISCONNECTED, () => {
      logger.log('连接断开', address);
      this.removeConnection(address);
    });
    return connector;
  }
}

function protocolName(isNew: boolean): string {
  return isNew ? '新协议' : '旧协议';
}
