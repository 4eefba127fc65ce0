import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { ProtocolConnector } from '../channel/protocol-connector';
import type { DeviceItem } from './device-item';

/** What the device list uses of the connections. They in turn use the list, so they are installed from outside. */
export interface DeviceConnections {
  /** Connects a machine that the user has picked and makes it the current one. */
  connectExt(device: DeviceItem): Promise<unknown>;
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

let installed: DeviceConnections | undefined;

export function installDeviceConnections(connections: DeviceConnections): void {
  installed = connections;
}

export function deviceConnections(): DeviceConnections {
  if (!installed) throw new Error('the device connections are not installed');
  return installed;
}
