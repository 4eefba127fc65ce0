import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { createRestartableTimeout } from '@/common/timing';
import type { MachineFiles } from './machine-files';
import { MachineRefusal } from './request';

/*
 * Packets of the file stream: kind | channel | offset, 5 bytes | window length, 3 bytes, or data. The receiver asks for a
 * window, and the sender answers with data.
 */
const WINDOW_REQUEST = 0x01;
const DATA = 0x81;
const DATA_AT = 7;

const WINDOW = 1024 * 1024;
const DATA_WAIT = 5000;
const MAX_WAITS = 3;

const SUCCESS = 0;
const CHANNEL_OCCUPIED = 3;
/** How long a channel stays occupied after its app has gone in the middle of a file. */
const ABANDONED_MS = 5000;
const DATA_TIMEOUT = 6;
const WRONG_DIGEST = 7;

export interface TransferOrder {
  filetype: number;
  filename: string;
  filesize: number;
  digestdata: string;
  packetsize: number;
  channel: number;
}

export interface TransferPeer {
  /** Sends a packet over the file stream, when it has room. */
  sendPacket(packet: Buffer): Promise<void>;
  /** Tells the app over the instruction channel that a transfer has ended. */
  sendFinish(data: { channel: number; code: number; message: string }): void;
}

interface Transfer {
  onPacket(packet: Buffer): void;
  close(isWhole: boolean): Promise<void>;
}

interface Ending {
  close(isWhole: boolean): Promise<void>;
  end(code: number, message: string): Promise<void>;
}

function packet(kind: number, channel: number, offset: number, rest: Uint8Array): Buffer {
  const head = Buffer.from([kind, channel, 0, 0, 0, 0, 0]);
  head.writeUIntBE(offset, 2, 5);
  return Buffer.concat([head, rest]);
}

function windowRequest(channel: number, offset: number, length: number): Buffer {
  return packet(WINDOW_REQUEST, channel, offset, Buffer.from([length >> 16, length >> 8, length]));
}

/** All files that travel over one app's file stream, told apart by their channel. */
export class Transfers {
  private readonly running = new Map<number, Transfer>();
  /** How often the app's file stream has ended. */
  private ends = 0;
  private hasLeft = false;

  constructor(
    private readonly files: MachineFiles,
    private readonly peer: TransferPeer,
  ) {}

  onPacket(bytes: Buffer): void {
    this.running.get(bytes[1]!)?.onPacket(bytes);
  }

  async upload(order: TransferOrder) {
    this.assertFree(order.channel);
    const { channel, packetsize } = order;
    const { ends } = this;
    const path = this.files.path(order.filetype, order.filename);
    const arriving = await this.files.receive(path);
    if (this.hasLeft || this.ends !== ends) {
      await this.files.settle(arriving, false);
      throw new MachineRefusal(DATA_TIMEOUT, 'the app has gone');
    }
    const incoming = new Incoming(order, arriving.file, this.peer, {
      close: (isWhole) => this.files.settle(arriving, isWhole),
      end: async (code, message) => {
        if (this.running.get(channel) !== incoming) return;
        await this.finish(channel, code === SUCCESS);
        this.peer.sendFinish({ channel, code, message });
      },
    });
    this.running.set(channel, incoming);
    incoming.start();
    return { channel, packetsize };
  }

  async download({ filetype, filename, channel, packetsize }: TransferOrder) {
    this.assertFree(channel);
    const { ends } = this;
    const path = this.files.path(filetype, filename);
    const filesize = await this.files.size(path);
    const hash = createHash('md5');
    await pipeline(createReadStream(path), hash);
    const file = await open(path);
    if (this.hasLeft || this.ends !== ends) {
      await file.close();
      throw new MachineRefusal(DATA_TIMEOUT, 'the app has gone');
    }
    this.running.set(channel, new Outgoing(file, packetsize, this.peer));
    return { channel, packetsize, filesize, digestdata: hash.digest('hex') };
  }

  /** Ends a transfer; what has arrived of a file that is not whole is dropped. */
  async finish(channel: number, isWhole = false): Promise<void> {
    const transfer = this.running.get(channel);
    this.running.delete(channel);
    await transfer?.close(isWhole);
  }

  async finishAll(): Promise<void> {
    this.ends++;
    for (const channel of this.running.keys()) {
      this.files.abandonedChannels.add(channel);
      setTimeout(() => this.files.abandonedChannels.delete(channel), ABANDONED_MS).unref();
    }
    await Promise.all([...this.running.keys()].map((channel) => this.finish(channel)));
  }

  /** After this, no request of the app that is still being handled begins a transfer. */
  leave(): Promise<void> {
    this.hasLeft = true;
    return this.finishAll();
  }

  private assertFree(channel: number): void {
    const isTaken = this.running.has(channel) || this.files.abandonedChannels.has(channel);
    if (isTaken) throw new MachineRefusal(CHANNEL_OCCUPIED, 'channel occupied');
  }
}

/** A file from the app. It asks for the next window while the last one goes to disk. */
class Incoming implements Transfer {
  private readonly hash: Hash = createHash('md5');
  private received = 0;
  private windowEnd = 0;
  private packets: Buffer[] = [];
  private writing: Promise<unknown> = Promise.resolve();
  private waits = 0;
  private isClosed = false;
  private readonly wait = createRestartableTimeout(() => {
    if (++this.waits < MAX_WAITS) this.askForWindow();
    else void this.ending.end(DATA_TIMEOUT, 'timeout');
  }, DATA_WAIT);

  constructor(
    private readonly order: TransferOrder,
    private readonly file: FileHandle,
    private readonly peer: TransferPeer,
    private readonly ending: Ending,
  ) {}

  start(): void {
    if (this.order.filesize) this.askForWindow();
    else setImmediate(() => void this.complete());
  }

  onPacket(bytes: Buffer): void {
    if (bytes[0] !== DATA || bytes.readUIntBE(2, 5) !== this.received) return;
    const data = bytes.subarray(DATA_AT);
    this.hash.update(data);
    this.packets.push(data);
    this.received += data.length;
    this.waits = 0;
    if (this.received < this.windowEnd) this.wait.start(true);
    else void this.nextWindow();
  }

  async close(isWhole: boolean): Promise<void> {
    this.isClosed = true;
    this.wait.stop();
    await this.writing;
    await this.ending.close(isWhole);
  }

  private async nextWindow(): Promise<void> {
    this.wait.stop();
    const { packets } = this;
    this.packets = [];
    const before = this.writing;
    this.writing = before.then(() => this.file.appendFile(Buffer.concat(packets)));
    if (this.received >= this.order.filesize) return this.complete();
    // The disk may be one window behind, so that memory does not grow with the file.
    await before;
    if (!this.isClosed) this.askForWindow();
  }

  private askForWindow(): void {
    const length = Math.min(WINDOW, this.order.filesize - this.received);
    this.windowEnd = this.received + length;
    this.wait.start(true);
    void this.peer.sendPacket(windowRequest(this.order.channel, this.received, length));
  }

  private async complete(): Promise<void> {
    const isGood = this.hash.digest('hex') === this.order.digestdata;
    await this.ending.end(isGood ? SUCCESS : WRONG_DIGEST, isGood ? 'success' : 'md5 not match');
  }
}

/** A file to the app, which asks for window after window. */
class Outgoing implements Transfer {
  private isClosed = false;

  constructor(
    private readonly file: FileHandle,
    private readonly packetSize: number,
    private readonly peer: TransferPeer,
  ) {}

  onPacket(bytes: Buffer): void {
    if (bytes[0] === WINDOW_REQUEST) {
      void this.sendWindow(bytes[1]!, bytes.readUIntBE(2, 5), bytes.readUIntBE(DATA_AT, 3));
    }
  }

  async close(): Promise<void> {
    this.isClosed = true;
    await this.file.close();
  }

  private async sendWindow(channel: number, start: number, length: number): Promise<void> {
    const { buffer, bytesRead } = await this.file.read(Buffer.alloc(length), 0, length, start);
    for (let at = 0; at < bytesRead && !this.isClosed; at += this.packetSize) {
      const data = buffer.subarray(at, Math.min(at + this.packetSize, bytesRead));
      await this.peer.sendPacket(packet(DATA, channel, start + at, data));
    }
  }
}
