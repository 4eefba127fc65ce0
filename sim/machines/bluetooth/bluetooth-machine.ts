import type { BluetoothDevice, BluetoothLink } from '../../phone/services/xconfig-wifi';
import { CurrentFirmware } from './current-firmware';
import type { Firmware, MachineSide } from './firmware';
import { OlderFirmware } from './older-firmware';

/** The sizes of the pieces in which a link delivers what was sent, in turn. */
const PIECES = [20, 182, 7, 1, 64];

export interface BluetoothMachineOptions
  extends Pick<
    MachineSide,
    'bluetoothName' | 'address' | 'sn' | 'cloudId' | 'joinWifi' | 'bind' | 'endPairing'
  > {
  dialect: 'current' | 'older';
  rssi: number;
  /** Whether the machine waits to be set up. */
  isPairing(): boolean;
}

/** A new machine's Bluetooth side. */
export class BluetoothMachine implements BluetoothDevice {
  readonly uuid: string;
  readonly name: string;
  readonly rssi: number;
  /** The machine accepts the link, but never answers. */
  isSilent = false;
  private readonly firmware: Firmware;
  private link: BluetoothLink | undefined;
  private unsent = Buffer.alloc(0);

  constructor(private readonly options: BluetoothMachineOptions) {
    const { bluetoothName, sn, rssi, dialect } = options;
    this.uuid = `bluetooth-${sn}`;
    this.name = bluetoothName;
    this.rssi = rssi;
    const side: MachineSide = {
      ...options,
      breakLink: () => this.disconnect(),
      send: (bytes) => this.send(bytes),
    };
    this.firmware = dialect === 'current' ? new CurrentFirmware(side) : new OlderFirmware(side);
  }

  get isFindable(): boolean {
    return !this.link && this.options.isPairing();
  }

  connect(link: BluetoothLink): void {
    this.link = link;
  }

  disconnect(): void {
    const { link } = this;
    this.link = undefined;
    this.unsent = Buffer.alloc(0);
    link?.end();
  }

  receive(bytes: Buffer): void {
    if (!this.isSilent) this.firmware.receive(bytes);
  }

  private send(bytes: Buffer): void {
    if (this.options.dialect === 'older') {
      this.link?.receive([...bytes]);
      return;
    }
    // Messages that are sent at the same moment arrive as one stream, cut at any place.
    if (this.unsent.length === 0) setImmediate(() => this.flush());
    this.unsent = Buffer.concat([this.unsent, bytes]);
  }

  private flush(): void {
    for (let piece = 0; this.unsent.length > 0; piece++) {
      const chunk = this.unsent.subarray(0, PIECES[piece % PIECES.length]);
      this.unsent = this.unsent.subarray(chunk.length);
      this.link?.receive([...chunk]);
    }
  }
}
