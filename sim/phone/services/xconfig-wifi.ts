import type { Caller, NativeService, PhoneContext } from '../service';
import { xbluetooth } from './xbluetooth';

/** How the phone gets messages from a linked Bluetooth device. */
export interface BluetoothLink {
  receive(chunk: number[]): void;
  /** The link has ended, whoever ended it. */
  end(): void;
}

export interface BluetoothDevice {
  readonly uuid: string;
  readonly name: string;
  /** The strength of its signal. */
  readonly rssi: number;
  /** Whether the device can be found and linked. */
  readonly isFindable: boolean;
  connect(link: BluetoothLink): void;
  disconnect(): void;
  receive(bytes: Buffer): void;
}

const SEARCH_PAUSE = 200;

const inReach = new Map<string, BluetoothDevice[]>();

/** The Bluetooth devices near the phone with this address. A simulated machine adds itself to the list. */
export function bluetoothNear(phoneAddress: string): BluetoothDevice[] {
  const devices = inReach.get(phoneAddress) ?? [];
  inReach.set(phoneAddress, devices);
  return devices;
}

/** The Bluetooth link to a new machine. */
export function xconfigWifi(phone: PhoneContext): NativeService {
  const { address, access } = phone;
  const settings = xbluetooth(phone);
  const isUsable = () => access.bluetooth && access.mayUseBluetooth;
  let search: ReturnType<typeof setInterval> | undefined;
  let linked: BluetoothDevice | undefined;

  function scan(caller: Caller): void {
    const look = () => {
      // As on a real phone, the search doesn't go on by itself when Bluetooth is back.
      if (!isUsable()) clearInterval(search);
      for (const device of isUsable() ? bluetoothNear(address) : []) {
        if (!device.isFindable) continue;
        const { name, uuid, rssi } = device;
        caller.push('didDiscoverDevice', { name, uuid, rssi });
      }
    };
    clearInterval(search);
    search = setInterval(look, SEARCH_PAUSE).unref();
  }

  return {
    ...Object.fromEntries(Object.entries(settings).map(([name, run]) => [`${name}Ios`, run])),
    scanBlueToothDevice(_: unknown, caller) {
      scan(caller);
      return true;
    },
    stopScanBlueToothDevice() {
      clearInterval(search);
      return true;
    },
    connectBlueToothDevice([uuid]: [string], caller) {
      const device = bluetoothNear(address).find((known) => known.uuid === uuid);
      linked?.disconnect();
      if (!device?.isFindable || !isUsable()) {
        caller.push('connectStatusChange', false);
        throw new Error('the device does not answer');
      }
      linked = device;
      const watch = setInterval(() => isUsable() || device.disconnect(), SEARCH_PAUSE).unref();
      device.connect({
        receive: (chunk) => caller.push('didReceiveData', chunk),
        end() {
          clearInterval(watch);
          if (linked === device) linked = undefined;
          caller.push('connectStatusChange', false);
        },
      });
      caller.push('connectStatusChange', true);
      return true;
    },
    disconnectBlueToothDevice() {
      linked?.disconnect();
      return true;
    },
    sendBlueToothData([bytes]: [number[]]) {
      if (!linked) throw new Error('no device is linked');
      linked.receive(Buffer.from(bytes));
      return true;
    },
  };
}
