import type { BridgeEvent } from '../../bridge/hub';
import { call, nativeClient } from '../native-client';
import type { BluetoothPermission } from './bluetooth';

const calls = {
  isOpenBluetooth: call<() => boolean>(undefined, { method: 'isOpenBluetoothIos' }),
  isGrantedBluetoothPermission: call<() => BluetoothPermission>(undefined, {
    method: 'isGrantedBluetoothPermissionIos',
  }),
  grantBluetoothPermission: call<() => boolean>(undefined, { method: 'grantBluetoothPermissionIos' }),
  openBluetoothSettingsPage: call(undefined, { method: 'openBluetoothSettingsPageIos' }),
  scanBlueToothDevice: call(30_000),
  stopScanBlueToothDevice: call(5000),
  disconnectBlueToothDevice: call(5000),
};

/** The Bluetooth link over which a new machine is given its Wi-Fi. */
export class ConfigWifiClient extends nativeClient('xconfigWifi', calls) {
  didDiscoverDeviceHandler?: (device: unknown) => void;
  didReceiveDataHandler?: (data: unknown) => void;
  connectStatusChangeHandler?: (isConnected: boolean) => void;

  connectBlueToothDevice(deviceId: string, timeout = 15_000): Promise<unknown> {
    return this.request('connectBlueToothDevice', [deviceId], timeout);
  }

  sendBlueToothData(bytes: number[], timeout?: number): Promise<unknown> {
    return this.request('sendBlueToothData', [bytes], timeout);
  }

  /** Simulates data from a machine, to test the page without one. */
  mockReceiveData(data: unknown): void {
    this.didReceiveDataHandler?.(data);
  }

  override processEvent({ eventName, data }: BridgeEvent): void {
    if (eventName === 'didDiscoverDevice' && data) this.didDiscoverDeviceHandler?.(data);
    // The first bytes show which protocol the machine speaks, so empty data is ignored.
    if (eventName === 'didReceiveData' && (data as number[] | null)?.length)
      this.didReceiveDataHandler?.(data);
    if (eventName === 'connectStatusChange') this.connectStatusChangeHandler?.(data as boolean);
  }
}
