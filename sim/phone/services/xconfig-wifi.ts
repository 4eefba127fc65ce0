import { answer, type Caller, type NativeService, type PhoneContext } from '../service';

/** How the phone hears from a Bluetooth device that it is linked to. */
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
  /** It lets itself be found and linked. */
  readonly isFindable: boolean;
  connect(link: BluetoothLink): void;
  disconnect(): void;
  receive(bytes: Buffer): void;
}

const SEARCH_PAUSE = 200;

const inReach = new Map<string, BluetoothDevice[]>();

/** The Bluetooth devices near the phone with this address; whoever has one adds it. */
export function bluetoothNear(phoneAddress: string): BluetoothDevice[] {
  const devices = inReach.get(phoneAddress) ?? [];
  inReach.set(phoneAddress, devices);
  return devices;
}

/** The Bluetooth link to a new machine, on a phone whose user has allowed everything. */
export function xconfigWifi({ address }: PhoneContext): NativeService {
  let search: ReturnType<typeof setInterval> | undefined;
  let linked: BluetoothDevice | undefined;

  function scan(caller: Caller): void {
    const reported = new Set<BluetoothDevice>();
    const look = () => {
      for (const device of bluetoothNear(address)) {
        if (!device.isFindable || reported.has(device)) continue;
        reported.add(device);
        const { name, uuid, rssi } = device;
        caller.push('didDiscoverDevice', { name, uuid, rssi });
      }
    };
    clearInterval(search);
    search = setInterval(look, SEARCH_PAUSE).unref();
  }

  return {
    isOpenBluetoothIos: answer(true),
    isGrantedBluetoothPermissionIos: answer(0),
    grantBluetoothPermissionIos: answer(true),
    openBluetoothSettingsPageIos: answer(true),
    scanBlueToothDevice(_: unknown, caller) {
      // A page that is gone may have left it.
      linked?.disconnect();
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
      if (!device?.isFindable) {
        caller.push('connectStatusChange', false);
        throw new Error('the device does not answer');
      }
      linked = device;
      device.connect({
        receive: (chunk) => caller.push('didReceiveData', chunk),
        end() {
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
