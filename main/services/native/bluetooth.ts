/*
 * Sends commands to a Bluetooth accessory and passes what it reports to callbacks. Plain commands
 * go out as requests and end with their answer. The firmware upload and the connection status go
 * on after their first call: the callback is stored, the phone is told to begin, and later events
 * reach `processEvent`, which picks the callback by event name. There is one slot for each of the
 * two, so a new callback replaces the former one.
 */
import type { BridgeEvent } from '../../bridge/hub';
import { createLogger } from '../../bridge/logger';
import { call, nativeClient } from '../native-client';

const logger = createLogger('[Bluetooth]');

/** -1: the user was not asked yet; 0: granted; other values: refused. */
export type BluetoothPermission = number;

const calls = {
  isGrantedBluetoothPermission: call<() => BluetoothPermission>(),
  grantBluetoothPermission: call<() => boolean>(),
  isOpenBluetooth: call<() => boolean>(),
  cancelScan: call<(value: unknown) => unknown>(),
};

/** The link to a Bluetooth accessory, with its firmware upload. */
export class BluetoothClient extends nativeClient('xbluetooth', calls) {
  bluetoothOTAProcess?: (progress: number) => void;
  bluetoothConnectStatus?: (isConnected: boolean) => void;

  openBluetoothSettingsPage(): void {
    this.notify('openBluetoothSettingsPage', []);
  }

  startConnect(timeout: number, a: unknown, b: unknown, c: unknown): Promise<unknown> {
    // The time limit comes first in the signature but is not part of the list sent to the phone.
    return this.request('startConnect', [a, b, c], timeout);
  }

  reconnect(timeout: number, a: unknown, b: unknown, c: unknown): Promise<unknown> {
    return this.request('reconnect', [a, b, c], timeout);
  }

  sendCmdData(data: unknown, timeout?: number): Promise<unknown> {
    return this.request('sendCmdData', [data], timeout);
  }

  isBootloader(value: unknown, timeout?: number): Promise<boolean> {
    return this.request('isBootloader', [value], timeout);
  }

  disconnect(timeout?: number): Promise<unknown> {
    return this.request('disconnect', [], timeout);
  }

  /**
   * Resolves with the first answer. After that, `onProgress` gets the progress, or a negative value if the upload has
   * failed.
   */
  async uploadFirmware(
    a: unknown,
    b: unknown,
    c: unknown,
    d: unknown,
    timeout?: number,
    onProgress?: (progress: number) => void,
  ): Promise<unknown> {
    // Stored before the request, so that progress reported ahead of the answer is not lost. An
    // upload without `onProgress` clears the callback of the one before.
    this.bluetoothOTAProcess = onProgress;
    const accepted = await this.request('uploadFirmware', [a, b, c, d], timeout);
    // A falsy answer rejects with this plain string, not with an Error, so a handler finds no
    // `message` on it.
    if (!accepted) throw 'upload error';
    return accepted;
  }

  listenConnectStatus(callback: (isConnected: boolean) => void): void {
    this.bluetoothConnectStatus = callback;
    this.notify('listenConnectStatus');
  }

  override processEvent({ eventName, data }: BridgeEvent): void {
    if (eventName === 'uploadFirmware') {
      logger.log('uploadFirmware', data);
      this.bluetoothOTAProcess?.(data as number);
    } else if (eventName === 'listenConnectStatus') {
      logger.log('蓝牙状态变化，是否连接？', data);
      this.bluetoothConnectStatus?.(data as boolean);
    }
  }
}
