/*
 * Plays the machine's end of an encrypted set-up talk. Bytes are cut into frames, each frame is
 * checked against its signature and decrypted, and its command is run; replies are signed and sent
 * back through the machine. START has to come first: it is read with keys made from the Bluetooth
 * name and brings the keys for what follows. Joining a network and binding answer after STEP_TIME,
 * and the token that binding yields is kept for a later TOKEN command.
 */
import { createCipheriv, createDecipheriv, createHmac, randomBytes } from 'node:crypto';
import { encodeFrame, FrameReader } from '../frames';
import { type Firmware, type MachineSide, STEP_TIME } from './firmware';
import { networks, OPEN_NETWORK, openNetwork, UNKNOWN_BIND_CODE, WifiError } from './networks';

const START = 0x11;
const WIFI_LIST = 0x12;
const SET_WIFI = 0x13;
const BIND = 0x14;
const TOKEN = 0x15;
const END_PAIRING = 0x16;

const HMAC_LENGTH = 64;
const IV_LENGTH = 16;
const PROTOCOL_VERSION = 1;
const LINK_END_TIME = 100;

interface Keys {
  aes: string;
  hmac: string;
}

const base64 = (text: string) => Buffer.from(text).toString('base64');
const sign = ({ hmac }: Keys, bytes: Buffer) => createHmac('sha512', hmac).update(bytes).digest();

function decrypt(keys: Keys, data: Buffer): string {
  // A command without data carries no IV either, so there is nothing to decrypt. encrypt does the
  // same for an empty text.
  if (data.length === 0) return '';
  const decipher = createDecipheriv('aes-256-cbc', keys.aes, data.subarray(0, IV_LENGTH));
  return Buffer.concat([decipher.update(data.subarray(IV_LENGTH)), decipher.final()]).toString();
}

function encrypt(keys: Keys, text: string): Buffer {
  if (!text) return Buffer.alloc(0);
  const iv = randomBytes(IV_LENGTH);
  const cipher = createCipheriv('aes-256-cbc', keys.aes, iv);
  return Buffer.concat([iv, cipher.update(text), cipher.final()]);
}

/** Current firmware encrypts its messages. A message that isn't signed with the right key gets no answer. */
export class CurrentFirmware implements Firmware {
  private readonly frames = new FrameReader();
  private readonly firstKeys: Keys;
  private keys: Keys | undefined;
  private token = '';

  constructor(private readonly machine: MachineSide) {
    // Even a name of one letter is long enough for both keys this way: "Tarvo-1" becomes 448
    // characters, of which 32 and 64 are used.
    const name = machine.bluetoothName.repeat(HMAC_LENGTH);
    this.firstKeys = { aes: name.slice(0, 32), hmac: name.slice(0, HMAC_LENGTH) };
  }

  receive(bytes: Buffer): void {
    for (const body of this.frames.read(bytes)) {
      const signed = body.subarray(0, -HMAC_LENGTH);
      const command = signed[0]!;
      // START is read with the first keys even when others are set, so a phone that connects again
      // can bring new ones. Any other command before START finds no keys and is dropped.
      const keys = command === START ? this.firstKeys : this.keys;
      if (!keys || !sign(keys, signed).equals(body.subarray(-HMAC_LENGTH))) continue;
      this.run(command, decrypt(keys, signed.subarray(1)));
    }
  }

  private run(command: number, text: string): void {
    if (command === START) this.start(text);
    if (command === WIFI_LIST) this.listNetworks();
    if (command === SET_WIFI) this.setWifi(text);
    if (command === BIND) this.bind(text);
    if (command === TOKEN) this.reply(TOKEN, this.token);
    if (command === END_PAIRING) {
      this.reply(END_PAIRING);
      this.machine.endPairing();
      // The reply is sent first.
      setTimeout(() => this.machine.breakLink(), LINK_END_TIME);
    }
  }

  private start(text: string): void {
    const [, , , aes = '', hmac = ''] = text.split(' ');
    // Set before the reply, which is already encrypted and signed with the new keys.
    this.keys = { aes, hmac };
    this.reply(START, JSON.stringify({ ver: PROTOCOL_VERSION }));
  }

  /** Sends the list in two parts, like a machine that sees many networks. */
  private listNetworks(): void {
    const entries = networks.map(({ name, signal }) => `${base64(name)} ${signal} WPA2`);
    entries.push(`${base64(OPEN_NETWORK.name)} ${OPEN_NETWORK.signal} OPEN`);
    const half = Math.ceil(entries.length / 2);
    for (const part of [entries.slice(0, half), entries.slice(half)]) {
      this.reply(WIFI_LIST, part.map((entry) => `${entry};`).join(''));
    }
  }

  private setWifi(text: string): void {
    // The fields are split before they are decoded, so a name may contain an encoded space or
    // semicolon.
    const [name = '', password = ''] = text.replace(/;$/, '').split(' ').map(decodeURIComponent);
    const network = openNetwork(name, password);
    setTimeout(() => {
      if (network?.ending === 'silence') return;
      if (network?.ending === 'linkBreaks') return this.machine.breakLink();
      if (!network) return this.reply(SET_WIFI, '', WifiError.WRONG_PASSWORD);
      this.machine.joinWifi();
      this.reply(SET_WIFI, '\x00');
      this.reply(SET_WIFI, '\x01');
      if (network.ending === 'offline') this.reply(SET_WIFI, '', WifiError.NO_NETWORK);
      else this.reply(SET_WIFI, '\x02');
    }, STEP_TIME);
  }

  private bind(code: string): void {
    setTimeout(() => {
      const token = this.machine.bind(code);
      // Without a token the field becomes empty, so a token from an earlier binding is not given
      // out again.
      this.token = token ?? '';
      this.reply(BIND, '', token === undefined ? UNKNOWN_BIND_CODE : 0);
    }, STEP_TIME);
  }

  private reply(command: number, text = '', code = 0): void {
    const keys = this.keys!;
    // A reply has the command plus 0x80, then the code in two bytes, high byte first: BIND with
    // 10011 gives 0x94, 0x27, 0x1b.
    const head = Buffer.from([command + 0x80, code >> 8, code & 0xff]);
    const signed = Buffer.concat([head, encrypt(keys, text)]);
    this.machine.send(encodeFrame(Buffer.concat([signed, sign(keys, signed)])));
  }
}
