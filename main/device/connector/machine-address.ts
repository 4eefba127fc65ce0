import { DisconnectReason } from '../wire/disconnect';
import type { ChannelMessage } from '../wire/message-codec';
import type { DeviceChannels } from './device-channels';
import { reportedAddresses } from './reported-address';

type MovingConnection = Pick<
  DeviceChannels,
  'config' | 'ip' | 'isLocalConnected' | 'logger' | 'mqttConnector' | 'wsConnector'
>;

interface AddressOptions {
  /** Only the cloud carries the machine, and the LAN channel is wanted. */
  isMissed(): boolean;
  isReachable(address: string): Promise<boolean>;
  /** Notes the new address. */
  moveTo(ip: string): void;
}

/** Follows the address of a machine in the LAN: its router may give it a new one at any time. */
export class MachineAddress {
  /** The machine was asked for its address and has not answered. */
  isOwed = false;
  /** The machine has told a new address, but the LAN channel still leads to the old one. */
  isChannelOutdated = false;

  constructor(
    private readonly connection: MovingConnection,
    private readonly options: AddressOptions,
  ) {}

  /** Asks the machine through the cloud. */
  async ask(): Promise<void> {
    const { connection, options } = this;
    if (!options.isMissed()) return;
    this.isOwed = false;
    const data = await connection.mqttConnector!.getInfo();
    this.isOwed = !data;
    const told = reportedAddresses({ data });
    const hasEthernet = told[1] !== undefined;
    const ip = hasEthernet && (await this.findReachable(told));
    if (!connection.isLocalConnected) this.follow({ data: ip ? { ip } : data });
  }

  /** Reads the address from whatever the machine tells through the cloud. */
  follow(message: ChannelMessage): void {
    const { connection } = this;
    const { ip: oldIp, usbIp } = connection.config.deviceItem;
    const told = reportedAddresses(message, connection.isLocalConnected ? connection.ip : undefined);
    const newIp = told.includes(oldIp) ? oldIp : told[0];
    const isOnCable = connection.isLocalConnected && connection.ip === usbIp;
    if (!newIp || isOnCable) return;
    if (newIp !== oldIp) {
      this.options.moveTo(newIp);
      // A late device list may have put an old address in place of the one that the channel leads to.
      this.isChannelOutdated = connection.ip !== newIp;
    }
    // The device list may have told the address before.
    if (!connection.isLocalConnected || connection.ip === newIp) return;
    const addresses = { wsIp: connection.ip, previousIp: oldIp, newIp };
    connection.logger.log('[本地通道] 设备已换址，断开连在旧 IP 的本地 WS', addresses);
    connection.wsConnector!.disconnect(DisconnectReason.TransportError);
  }

  /** A machine may be in one network by Wi-Fi and in another by Ethernet, and the phone in only one of them. */
  private async findReachable(told: readonly (string | undefined)[]): Promise<string | undefined> {
    const last = told.filter((address) => address === this.connection.config.deviceItem.ip);
    for (const address of new Set([...last, ...told]))
      if (address && (await this.options.isReachable(address))) return address;
    return undefined;
  }
}
