/*
 * Opens connections to machines and shares them among callers, by address in the local network and
 * by id through the cloud. A request for an address gets the finished connection, joins a connect
 * that still runs, or starts one once the protocol is known. Connectors drop out of the maps
 * through their own disconnect events. Questions for info and logs go over HTTP to machines with
 * the old protocol and over a connection to the others. A connect that was overtaken by a closing
 * of all connections is recognised by the changed count `closings`.
 */
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import type { LanConnectorOptions } from '../channel/lan-connector';
import type { OldDeviceHttp } from '../channel/old-info-fetcher';
import { ConnectorEvent, type ProtocolConnector } from '../channel/protocol-connector';
import type { DeviceItem } from '../list/device-item';
import { DisconnectReason } from '../wire/disconnect';

const INFO_TIMEOUT = 10_000;

const logger = createLogger('[连接管理]');

export interface ChannelServices {
  createMqttConnector(device: DeviceItem): ProtocolConnector;
  createProtocolConnector(address: string, options: LanConnectorOptions): ProtocolConnector;
  detectNewProtocol(address: string): Promise<boolean>;
  oldDeviceHttp: Pick<OldDeviceHttp, 'getInfo' | 'getDeviceLogs'>;
  /** The accessory link of Android; its address is empty while there is none. */
  usbLink: { readonly aoaIp: string; readonly aoaPort: number };
}

type LanOptions = Pick<LanConnectorOptions, 'interactiveAuth' | 'device'>;

interface LanConnect extends LanOptions {
  connector: ProtocolConnector;
  promise: Promise<ProtocolConnector>;
  /**
   * The pool's count when this connect began; a caller that began after a later closing must not
   * join it.
   */
  closings: number;
}

/**
 * The channels to all machines, shared by all parts of the app: one LAN channel for each address, and the cloud channels.
 */
export class ChannelPool<S extends ChannelServices> {
  /** By cloud id. */
  private readonly mqttConnections = new Map<string, ProtocolConnector>();
  /** By address. `connectingPromises` holds the connects that still run, by address and protocol. */
  private readonly connectedConnections = new Map<string, ProtocolConnector>();
  private readonly connectingPromises = new Map<string, LanConnect>();
  /** How often all connections were closed at once. */
  protected closings = 0;

  constructor(protected readonly services: S) {}

  getMqttConnection(deviceId: string): ProtocolConnector | undefined {
    return this.mqttConnections.get(deviceId);
  }

  getAllMqttConnections(): ProtocolConnector[] {
    return [...this.mqttConnections.values()];
  }

  /**
   * Hands out the connector as it was created; `connect` is not called on it here.
   */
  getOrCreateMqttConnection(device: DeviceItem): ProtocolConnector {
    const { id } = device;
    const known = this.mqttConnections.get(id);
    if (known) {
      logger.log('复用已有 mqtt 连接器', id);
      return known;
    }
    return this.createMqttConnection(device);
  }

  /**
   * Only forgets the connector, like `removeConnection` does for an address; neither of them
   * disconnects it.
   */
  deleteMqttConnection(deviceId: string): void {
    this.mqttConnections.delete(deviceId);
  }

  getConnectedConnection(address: string): ProtocolConnector | undefined {
    return this.connectedConnections.get(address);
  }

  /**
   * Looks only at connects that still run: true once the channel is open although the connect has
   * not finished. An established connection does not count.
   */
  isAnswering(address: string): boolean {
    return [...this.connectingPromises.values()].some(({ connector }) => {
      return connector.ip === address && connector.ctx.isOpen;
    });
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

  /** A connection that was made only for the question is closed after it, as some machines serve one app at a time. */
  private async ask<T>(address: string, question: (connector: ProtocolConnector) => Promise<T>): Promise<T> {
    const known = this.getConnectedConnection(address);
    const connector = known ?? (await this.getOrCreateConnection(address));
    try {
      return await question(connector);
    } finally {
      // Read after the answer, since another part may have begun to use the connection in the
      // meantime; it must stay open then.
      const isInUse = connector.messageHandler !== undefined;
      if (!known && !isInUse) connector.disconnect(DisconnectReason.UserInitiated);
    }
  }

  /**
   * Loops over a copy, because a disconnect can remove entries from the map. Connects that still
   * run are not touched; they give up by themselves only if `closings` was raised too.
   */
  protected closeChannels(isSpared: (connector: ProtocolConnector) => boolean): void {
    for (const connector of [...this.connectedConnections.values()]) {
      if (!isSpared(connector)) connector.disconnect(DisconnectReason.UserInitiated);
    }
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
    // Noted before the first wait, so that a closing during the protocol question counts as well.
    const { closings } = this;
    const { aoaIp, aoaPort } = this.services.usbLink;
    // Without an accessory link its address is empty, so an empty `address` would match if it were
    // not excluded.
    const aoa = address !== '' && address === aoaIp;
    // The accessory link is taken to speak the new protocol, which spares the question to the
    // machine.
    const useNewProtocol = aoa || (await this.useNewProtocol(address));
    // Another caller may have connected the machine while it was asked for its protocol.
    const connected = this.getConnectedConnection(address);
    if (connected) return connected;

    const key = `${address}-${useNewProtocol ? 'new' : 'old'}`;
    // Nothing is awaited from here to the `set` below, so two callers can't both start a connect
    // under the same key.
    const running = this.connectingPromises.get(key);
    if (running) {
      logger.log('复用进行中的连接', address);
      const isSameDevice = running.device?.deviceId === device?.deviceId;
      const isWanted = running.closings === closings;
      // A background request may join an interactive connect, but an interactive one does not
      // simply join a background connect, which may not ask for the button. The device must be the
      // same too, where two requests without a device count as equal.
      if (isWanted && isSameDevice && (running.interactiveAuth || !interactiveAuth)) return running.promise;
      // If the running connect fails, this one tries itself: the other may have used another device's key, or have been
      // refused because a background connect may not ask for the button.
      return running.promise.catch(() => this.getOrCreateConnection(address, { interactiveAuth, device }));
    }
    const options = { useNewProtocol, aoa, aoaPort: aoa ? aoaPort : undefined, interactiveAuth, device };
    logger.log('创建连接', { ip: address, 协议: protocolName(useNewProtocol) });
    const connector = this.services.createProtocolConnector(address, options);
    // The callback of `finally` runs asynchronously even if the connect fails at once, so the
    // entry is deleted after it was set, not before.
    const promise = this.connect(address, connector, closings).finally(() =>
      this.connectingPromises.delete(key),
    );
    this.connectingPromises.set(key, { connector, promise, interactiveAuth, device, closings });
    return promise;
  }

  /** `closings` is the count from before the machine was first asked anything. */
  private async connect(
    address: string,
    connector: ProtocolConnector,
    closings: number,
  ): Promise<ProtocolConnector> {
    await connector.connect();
    // If the connect began at a count of 0 and all connections were closed during the wait, the
    // count is now 1. The new connection is then closed instead of being entered in the map, where
    // it would outlive the closing.
    if (closings !== this.closings) {
      connector.disconnect(DisconnectReason.UserInitiated);
      throw new Error('all connections were closed meanwhile');
    }
    logger.log('连接成功', { ip: address, instanceId: connector.instanceId });
    // Entered only after `connect` has succeeded, so callers that find a connection here need not
    // wait for it.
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
