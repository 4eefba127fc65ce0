/** How long a machine takes to join a network, and to be bound, in ms. */
export const STEP_TIME = 1000;

/** What the firmware uses of the machine that it runs on. */
export interface MachineSide {
  /** The name under which the machine is found. */
  readonly bluetoothName: string;
  readonly address: string;
  readonly sn: string;
  readonly cloudId: string;
  joinWifi(): void;
  /** Gives the owner's permanent token, or nothing when the cloud does not know the code. */
  bind(code: string): string | undefined;
  /** From now on the machine can't be found any more. */
  endPairing(): void;
  /** Ends the Bluetooth link, as a machine does that goes too far away. */
  breakLink(): void;
  send(bytes: Buffer): void;
}

/** One dialect in which a new machine is set up. */
export interface Firmware {
  receive(bytes: Buffer): void;
}
