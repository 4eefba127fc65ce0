/*
 * Plays a machine over real WebSockets, so that tests can run a connection and its file transfers
 * from end to end. Each socket names its purpose in its URL: 'instruction' carries JSON requests,
 * and the other sockets carry packets of files. An upload begins with a request on the first
 * socket, continues as windows that the machine asks for on the stream, and ends with a 'finish'
 * message on the first again. For a download, the client asks for the windows. One upload is
 * tracked at a time.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { WebSocket as Socket, WebSocketServer } from 'ws';
import {
  buildDataPacket,
  buildWindowRequest,
  DATA,
  readData,
  readOffset,
  readWindowLength,
} from '../files/packets';
import type { RequestRecord } from '../wire/connector-context';
import { type Bytes, buildFrame } from '../wire/frame';
import { FrameBuffer, splitFrames } from '../wire/frame-buffer';

interface Reply {
  code: number;
  message?: string;
  data?: unknown;
}

/**
 * An upload in progress. `received` is both the number of bytes taken so far and the only offset
 * that is accepted next.
 */
interface Incoming {
  channel: number;
  filesize: number;
  digestdata: string;
  parts: Bytes[];
  received: number;
}

/**
 * Frames must arrive as an `ArrayBuffer`, as in a browser, while the Node library would deliver a
 * `Buffer` by default.
 */
export const openNodeSocket = (url: string): WebSocket => {
  const socket = new Socket(url);
  socket.binaryType = 'arraybuffer';
  return socket as unknown as WebSocket;
};

/** A machine of the new protocol for tests, on a loopback address and without TLS. */
export class FakeMachine {
  readonly requests: RequestRecord[] = [];
  /** Answers that a test sets in place of the default ones; `null` sends none. */
  answers: Record<string, (request: RequestRecord) => Reply | null> = {};
  /** The content of every download. */
  file = new Uint8Array();
  uploaded: Uint8Array | undefined;
  packetSize = 64 * 1024;
  windowSize = 1024 * 1024;
  /** Called for each packet of the file stream. If it returns true, the packet is lost. */
  intercept: (packet: Bytes) => boolean = () => false;

  /**
   * The latest socket of each name. A reconnect under the same name replaces the entry, so `tell`
   * and `sendStream` reach the new socket.
   */
  private readonly sockets = new Map<string, Socket>();
  private incoming: Incoming | undefined;

  private constructor(private readonly server: WebSocketServer) {
    server.on('connection', (socket, request) => {
      // A server sees only the path and query of the request, so a dummy base is needed to parse
      // them.
      const name = new URL(request.url ?? '', 'ws://machine').searchParams.get('function') ?? '';
      const buffer = new FrameBuffer(5 * 1024 * 1024);
      socket.binaryType = 'arraybuffer';
      this.sockets.set(name, socket);
      socket.on('message', (data) => {
        for (const payload of splitFrames(buffer, new Uint8Array(data as ArrayBuffer))) {
          if (name === 'instruction') this.onRequest(JSON.parse(new TextDecoder().decode(payload)));
          else if (!this.intercept(payload)) this.onPacket(payload);
        }
      });
    });
  }

  static async start(host: string): Promise<FakeMachine> {
    // Port 0 lets the system pick a free port, so machines in parallel tests don't collide. The
    // port is known only once the server listens.
    const server = new WebSocketServer({ host, port: 0 });
    await once(server, 'listening');
    return new FakeMachine(server);
  }

  get port(): number {
    return (this.server.address() as AddressInfo).port;
  }

  get openSockets(): number {
    return this.server.clients.size;
  }

  stop(): void {
    this.dropAll();
    this.server.close();
  }

  dropAll(): void {
    // Terminating skips the closing handshake, so the client sees its link break off.
    for (const socket of this.server.clients) socket.terminate();
  }

  /** Ends one of the machine's sockets and leaves the others. */
  drop(name: string): void {
    this.sockets.get(name)?.terminate();
  }

  tell(message: unknown): void {
    this.sockets.get('instruction')?.send(buildFrame(new TextEncoder().encode(JSON.stringify(message))));
  }

  sendStream(frame: Bytes, name = 'file_stream'): void {
    this.sockets.get(name)?.send(frame);
  }

  private onRequest(request: RequestRecord): void {
    this.requests.push(request);
    // The default answer is used only if the test has set no function for this address. A function
    // that returns null keeps the machine silent.
    const reply = (this.answers[request.url!] ?? ((sent) => this.ownAnswer(sent)))(request);
    if (reply) this.tell({ type: 'response', transactionId: request.reqId, ...reply });
  }

  private ownAnswer({ url, data }: RequestRecord): Reply {
    const asked = data as Incoming;
    switch (url) {
      case '/user/parity':
        return { code: 0, data: { sessionToken: 'session-1' } };
      case '/device/machineInfo':
        return {
          code: 0,
          data: { deviceCode: 'LR320', sn: 'SN1', firmware: { package_version: '40.52.018.00' } },
        };
      case '/v1/filetransfer/upload':
        this.incoming = { ...asked, parts: [], received: 0 };
        // Delayed so that the reply with the channel goes out before the first window is asked
        // for.
        setImmediate(() => this.askForWindow());
        return { code: 0, data: { channel: asked.channel, packetsize: this.packetSize } };
      case '/v1/filetransfer/download': {
        const digestdata = createHash('md5').update(this.file).digest('hex');
        return { code: 0, data: { channel: asked.channel, filesize: this.file.length, digestdata } };
      }
      default:
        return { code: 0 };
    }
  }

  private onPacket(packet: Bytes): void {
    // One-byte packets are answered at once and must be caught first, as they have no room for an
    // offset.
    if (packet.length === 1) this.sendStream(buildFrame(Uint8Array.of(0x82), 0xa1));
    else if (packet[0] === DATA) this.take(readOffset(packet), readData(packet));
    else this.serveWindow(packet[1]!, readOffset(packet), readWindowLength(packet));
  }

  private askForWindow(): void {
    const { channel, received, filesize } = this.incoming!;
    if (received < filesize) this.sendStream(buildWindowRequest(channel, received, this.windowSize));
    else this.finishUpload();
  }

  private take(offset: number, data: Bytes): void {
    const incoming = this.incoming!;
    // After a lost packet, the later ones don't fit and are dropped, so `parts` never has a gap.
    // The sender has to go back to the missing offset.
    if (offset !== incoming.received) return;
    incoming.parts.push(data);
    incoming.received += data.length;
    // With the default sizes, 16 packets of 64 KiB fill a window of 1 MiB. A file of 1.5 MiB thus
    // leads to requests at 0 and 1,048,576, and the upload finishes at 1,572,864. The count must
    // land exactly on these borders, or no further window is asked for.
    if (incoming.received === incoming.filesize || incoming.received % this.windowSize === 0)
      this.askForWindow();
  }

  private finishUpload(): void {
    const { channel, parts, digestdata } = this.incoming!;
    this.uploaded = Buffer.concat(parts);
    // The digest announced at the start decides the outcome, so a damaged upload ends with code 7
    // instead of 0.
    const isGood = createHash('md5').update(this.uploaded).digest('hex') === digestdata;
    const data = { channel, code: isGood ? 0 : 7, message: isGood ? 'success' : 'md5 not match' };
    this.tell({ type: 'request', method: 'PUT', url: '/v1/filetransfer/finish', data });
  }

  private serveWindow(channel: number, offset: number, length: number): void {
    // The window may reach past the end of the file. A file of 100,000 bytes is sent as 65,536 and
    // 34,464 bytes.
    const end = Math.min(offset + length, this.file.length);
    for (let at = offset; at < end; at += this.packetSize) {
      const data = this.file.subarray(at, Math.min(at + this.packetSize, end));
      this.sendStream(buildDataPacket(channel, at, data));
    }
  }
}
