import { EventEmitter } from '@/common/events';
import type { Logger } from '@/common/log';
import { IntervalTimer, withTimeout } from '@/common/timing';
import { type Bytes, buildFrame, FrameType } from './frame';
import { FrameBuffer, splitFrames } from './frame-buffer';
import { binaryOf, isOpen, openWebSocket, type SocketFactory } from './web-socket';

const CONNECT_TIMEOUT = 5000;
const BUFFER_CAPACITY = 5 * 1024 * 1024;
/** The machine closes a stream that carried nothing for 60 s. */
export const PING_INTERVAL = 15_000;

const PING_FRAME = buildFrame(Uint8Array.of(0x02), FrameType.STREAM);
export const PONG = 0x82;

export interface StreamSocketOptions {
  logger: Logger;
  /** Names the stream in its errors and log lines. */
  prefix: string;
  createSocket?: SocketFactory;
}

/** A WebSocket for packets in frames: it opens when it is needed and may be opened again after its end. */
export abstract class StreamSocket extends EventEmitter<{ disconnect: [error: Error] }> {
  protected readonly logger: Logger;
  protected readonly prefix: string;
  protected readonly pingTimer = new IntervalTimer(PING_INTERVAL, () => this.sendPing());
  private readonly createSocket: SocketFactory;
  private websocket: WebSocket | undefined;
  private frameBuffer = new FrameBuffer(0);
  private opening: Promise<void> | undefined;
  private failOpening: ((error: Error) => void) | undefined;
  private sent = 0;

  constructor(
    readonly url: string,
    { logger, prefix, createSocket = openWebSocket }: StreamSocketOptions,
  ) {
    super();
    this.logger = logger;
    this.prefix = prefix;
    this.createSocket = createSocket;
  }

  get isConnected(): boolean {
    return isOpen(this.websocket);
  }

  get isConnecting(): boolean {
    return this.websocket !== undefined && this.websocket.readyState === this.websocket.CONNECTING;
  }

  /** Also true while the socket closes, as its end has yet to be reported. */
  protected get hasSocket(): boolean {
    return this.websocket !== undefined;
  }

  /** Bytes that were sent and have not left yet. */
  get bufferedAmount(): number {
    return this.websocket?.bufferedAmount ?? 0;
  }

  /** How many bytes have left so far. The number grows on a slow link, but not on a dead one. */
  protected get departed(): number {
    return this.sent - this.bufferedAmount;
  }

  async createConnection(): Promise<void> {
    if (this.isConnected) return;
    this.logger.log(`${this.prefix} createConnection`, this.url);
    if (this.isConnecting) this.logger.log(`${this.prefix} createConnection isConnecting`);
    // The old socket is still closing and has not reported its end yet.
    else if (this.websocket) this.lose('close');
    this.opening ??= this.open();
    await withTimeout(this.opening, CONNECT_TIMEOUT, new Error(`${this.prefix} websocket connect timeout`));
  }

  protected abstract onOpen(): void;
  protected abstract onPayload(payload: Bytes): void;
  /** The socket ended by itself. */
  protected onLost(_end: string): void {}

  /** Drops the frame when the stream is down. Its users are told by "disconnect". */
  send(frame: Bytes): void {
    if (!this.isConnected) return;
    this.sent += frame.length;
    this.websocket?.send(frame);
  }

  protected sendPing(): void {
    this.send(PING_FRAME);
  }

  /** Ends the connection, if there is one. Callers that wait for it to open get the error. */
  protected release(error: Error): void {
    const socket = this.websocket;
    this.websocket = undefined;
    this.opening = undefined;
    this.pingTimer.stop();
    this.frameBuffer.dispose();
    this.failOpening?.(error);
    socket?.close();
  }

  private open(): Promise<void> {
    const socket = this.createSocket(this.url);
    this.websocket = socket;
    // A socket that was released still reports its end.
    const whileCurrent =
      <E extends Event>(kind: string, handle: (event: E) => void) =>
      (event: E) => {
        if (this.websocket === socket) handle(event);
        else this.logger.log(`${this.prefix} 忽略旧连接的 ${kind} 回调`);
      };
    socket.onclose = whileCurrent('close', (event: CloseEvent) => this.lose('close', event.code));
    socket.onerror = whileCurrent('error', () => this.lose('error'));
    socket.onmessage = whileCurrent('message', (event: MessageEvent) => this.receive(event.data));
    const opening = new Promise<void>((resolve, reject) => {
      this.failOpening = reject;
      socket.onopen = whileCurrent('open', () => {
        this.frameBuffer = new FrameBuffer(BUFFER_CAPACITY);
        resolve();
        this.onOpen();
      });
    });
    // Prevents an unhandled rejection: every caller may have stopped waiting by then.
    opening.catch(() => {});
    return opening;
  }

  protected lose(kind: string, code: number | '' = ''): void {
    const end = `${kind} ${code}`;
    const error = new Error(`${this.prefix} websocket ${end}`);
    this.onLost(end);
    this.release(error);
    this.emit('disconnect', error);
  }

  private receive(data: unknown): void {
    const bytes = binaryOf(data);
    if (!bytes) return;
    let payloads: Bytes[];
    try {
      payloads = splitFrames(this.frameBuffer, bytes);
    } catch (error) {
      this.logger.error(`${this.prefix} 帧解析失败（跳过）`, (error as Error).message);
      return;
    }
    for (const payload of payloads) this.onPayload(payload);
  }
}
