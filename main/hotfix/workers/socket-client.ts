import { withTimeout } from '@/common/timing';
import type { DeviceCommand } from './device-socket';
import type { ReqIdMessage } from './req-id-rpc';
import type { WorkerLike } from './worker-client';

/** A message that the worker sends without a request. */
export type SocketNotice = { type: 'open' | 'heartbeat' | 'message' | 'error' | 'close'; data: unknown };

const OPEN_MS = 10_000;
/** The worker itself limits the time for a command. This margin is for a worker that no longer exists. */
const MARGIN_MS = 1000;
const ANSWER_MS = 5000;

/** Sends text commands to a device. Several commands may wait at the same time. */
export class SocketClient {
  private lastId = 0;

  constructor(private readonly worker: WorkerLike) {}

  /** Returns a function that removes the listener. */
  listen(onNotice: (notice: SocketNotice) => void): () => void {
    return this.onMessage((message) => {
      if (typeof message !== 'string' && message.reqId === undefined) onNotice(message as SocketNotice);
    });
  }

  /** Fails if the socket is closed before it has opened. */
  async open(url: string): Promise<void> {
    await this.ask('createSocket', { url }, OPEN_MS, (message) => message.type === 'close');
  }

  close(): void {
    this.worker.postMessage({ type: 'closeSocket', reqId: ++this.lastId });
  }

  /** The answer, or "" if there is none in time. */
  async execute(command: DeviceCommand): Promise<unknown> {
    return this.ask('execCmd', command, (command.timeout ?? ANSWER_MS) + MARGIN_MS);
  }

  /** This also closes the socket. */
  end(): void {
    this.worker.terminate();
  }

  private async ask(
    type: string,
    data: unknown,
    timeoutMs: number,
    isFailure: (message: ReqIdMessage) => boolean = () => false,
  ): Promise<unknown> {
    const reqId = ++this.lastId;
    let stop = () => {};
    const answer = new Promise((resolve, reject) => {
      stop = this.onMessage((message) => {
        if (typeof message === 'string') return;
        if (message.reqId === reqId) resolve(message.data);
        else if (isFailure(message)) reject(new Error(`The device's socket failed: ${type}`));
      });
    });
    this.worker.postMessage({ type, reqId, data });
    return withTimeout(answer, timeoutMs).finally(stop);
  }

  private onMessage(listener: (message: ReqIdMessage | string) => void): () => void {
    const onMessage = (({ data }: MessageEvent) => listener(data)) as EventListener;
    this.worker.addEventListener('message', onMessage);
    return () => this.worker.removeEventListener('message', onMessage);
  }
}
