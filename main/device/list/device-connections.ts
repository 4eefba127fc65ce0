import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { ProtocolConnector } from '../channel/protocol-connector';
import type { DeviceItem } from './device-item';

/** What the device list needs of the connections. They in turn use the list, so it can't import them. */
export interface DeviceConnections {
  /** The info of the connected extension registered under an address, "-" and an id. Must be observable. */
  getConnectedInfo(key: string): DeviceInfo | undefined;
  /** The connected LAN connector for an address. */
  getOrCreateConnection(address: string): Promise<ProtocolConnector>;
  getDeviceInfo(address: string): Promise<DeviceInfo | undefined>;
  /** Tells the account's cloud channel which machines are bound. */
  updateBindDeviceList(devices: readonly DeviceItem[]): void;
  /** Ends the search for machines that are new on the LAN. */
  stopWifiList(): Promise<unknown>;
}
