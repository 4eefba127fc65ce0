/*
 * Answers the plain-text set-up commands of the older dialect. A frame is unwrapped and checked,
 * its text is split at spaces, and the first word picks the answer, which is wrapped in the same
 * way and sent as a frame of its own. The class keeps nothing between frames.
 */
import { type Firmware, type MachineSide, STEP_TIME } from './firmware';
import { networks, OPEN_NETWORK, openNetwork, UNKNOWN_BIND_CODE, WifiError } from './networks';

const START = 0xf0;
const END = 0xf7;
const ROUTE = Buffer.from([0x00, 0x10, 0x00]);

/**
 * Only seven bits are kept, so the sum can't look like START or END, which are both above 0x7f: a
 * sum of 300 gives 44.
 */
const checksum = (bytes: Buffer) => bytes.reduce((sum, byte) => sum + byte, 0) & 0x7f;

function encode(text: string): Buffer {
  const content = Buffer.concat([ROUTE, Buffer.from(`${text}\n`)]);
  return Buffer.from([START, ...content, checksum(content), END]);
}

function decode(frame: Buffer): string | undefined {
  const content = frame.subarray(1, -2);
  const isWhole = frame[0] === START && frame.at(-1) === END && frame.at(-2) === checksum(content);
  return isWhole ? content.subarray(ROUTE.length).toString().trim() : undefined;
}

/** Older firmware sends plain texts, one in each notification. */
export class OlderFirmware implements Firmware {
  constructor(private readonly machine: MachineSide) {}

  receive(bytes: Buffer): void {
    // A frame that is damaged or in the other dialect decodes to nothing, matches no command and
    // gets no answer.
    const [command, ...fields] = decode(bytes)?.split(' ') ?? [];
    if (command === 'M2500') this.listNetworks();
    if (command === 'M2501') this.setWifi(fields);
    if (command === 'M2504') this.send(`M2502 D${this.machine.cloudId}`);
    if (command === 'M2503') this.bind(fields);
  }

  private listNetworks(): void {
    this.send('M2500 S1');
    for (const { name, signal } of networks) this.send(`M2500 S2 ${encodeURIComponent(name)} ${signal}`);
    this.send(`M2500 S2 ${encodeURIComponent(OPEN_NETWORK.name)} ${OPEN_NETWORK.signal} OPEN`);
    this.send('M2500 S3');
  }

  private setWifi(fields: string[]): void {
    const [name = '', password = ''] = fields.map(decodeURIComponent);
    const network = openNetwork(name, password);
    setTimeout(() => {
      if (network?.ending === 'silence') return;
      if (network?.ending === 'linkBreaks') return this.machine.breakLink();
      if (!network) return this.send(`M2501 A2 ${WifiError.WRONG_PASSWORD}`);
      // Fails before joinWifi and as the only reply, while current firmware joins and reports two
      // steps first.
      if (network.ending === 'offline') return this.send(`M2501 A2 ${WifiError.NO_NETWORK}`);
      this.machine.joinWifi();
      this.send(`M2501 A1 I${this.machine.address} S${this.machine.sn}`);
    }, STEP_TIME);
  }

  private bind([code = '']: string[]): void {
    setTimeout(() => {
      // The token stays here: this dialect only tells the phone whether the binding worked.
      const isBound = this.machine.bind(code.replace(/^A/, '')) !== undefined;
      this.send(isBound ? 'M2503 A1' : `M2503 A2 ${UNKNOWN_BIND_CODE}`);
    }, STEP_TIME);
  }

  private send(text: string): void {
    this.machine.send(encode(text));
  }
}
