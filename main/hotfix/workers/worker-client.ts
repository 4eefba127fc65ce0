import { AsyncQueue } from '@/common/queue';
import { createRestartableTimeout, startLimit, TimeoutError } from '@/common/timing';
import type { PortReply, PortReplyRequest } from './port-reply-rpc';
import type { ReqIdMessage, ReqIdRequest } from './req-id-rpc';

export type WorkerLike = Pick<
  Worker,
  'postMessage' | 'addEventListener' | 'removeEventListener' | 'terminate'
>;

export interface CallOptions {
  timeoutMs?: number;
  /** Buffers in the arguments that are moved to the worker. Copying large ones would block the page. */
  transfer?: Transferable[];
}

interface Exchange<T> {
  resolve(result: T): void;
  reject(error: unknown): void;
}

const TIMEOUT_MS = 120_000;
const IDLE_MS = 30_000;

/**
 * Starts a worker when it is needed, and ends it when it has been idle for a while, as only that frees its memory. Calls run
 * one after another. If a call takes too long, the worker is ended, as it would hold up the next calls.
 */
abstract class WorkerClient {
  private worker: WorkerLike | undefined;
  private queue = new AsyncQueue();
  private stops = 0;
  private fail: ((error: unknown) => void) | undefined;
  private readonly idle = createRestartableTimeout(() => this.end(), IDLE_MS);

  constructor(private readonly create: () => WorkerLike) {}

  /** Makes all unfinished calls fail. */
  stop(): void {
    this.stops++;
    this.fail?.(new Error('The work was stopped'));
    this.end();
  }

  /** `start` sends the request and calls `settle` with the result. It returns a function that removes its listeners. */
  protected run<T>(
    start: (worker: WorkerLike, settle: Exchange<T>) => () => void,
    timeoutMs = TIMEOUT_MS,
  ): Promise<T> {
    const { stops } = this;
    return this.queue.pushAsync(async () => {
      if (stops !== this.stops) throw new Error('The work was stopped');
      this.idle.stop();
      this.worker ??= this.create();
      const { worker } = this;
      let takeDown = () => {};
      let stopLimit = () => {};
      const onError = ({ message }: ErrorEvent) =>
        this.fail?.(new Error(message || 'The worker did not start'));
      worker.addEventListener('error', onError as EventListener);
      try {
        return await new Promise<T>((resolve, reject) => {
          this.fail = (error) => {
            this.end();
            reject(error);
          };
          stopLimit = startLimit(timeoutMs, () => this.fail?.(new TimeoutError('The worker took too long')));
          takeDown = start(worker, { resolve, reject });
        });
      } finally {
        stopLimit();
        this.fail = undefined;
        worker.removeEventListener('error', onError as EventListener);
        takeDown();
        if (this.worker) this.idle.start(true);
      }
    });
  }

  private end(): void {
    this.idle.stop();
    this.worker?.terminate();
    this.worker = undefined;
  }
}

let lastId = 0;

/**
 * Calls the operations of a `PortReplyWorkerRpc`. These send no answer if they fail, so the call ends when its time is up.
 */
export class PortReplyClient<
  Operations extends Record<string, (...params: never[]) => unknown>,
> extends WorkerClient {
  call<Type extends keyof Operations & string>(
    type: Type,
    params: Parameters<Operations[Type]>,
    { timeoutMs, transfer = [] }: CallOptions = {},
  ): Promise<Awaited<ReturnType<Operations[Type]>>> {
    return this.run((worker, { resolve, reject }) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = ({ data: reply }: MessageEvent<PortReply>) => {
        if (reply.success) resolve(reply.data as Awaited<ReturnType<Operations[Type]>>);
        else reject(new Error(`The worker could not read the request "${type}"`));
      };
      const request: PortReplyRequest = { type, pid: ++lastId, params };
      worker.postMessage(request, [port2, ...transfer]);
      return () => port1.close();
    }, timeoutMs);
  }
}

/** Calls the operations of a `ReqIdWorkerRpc`. Its error notices name no request, so they are related to the running one. */
export class ReqIdClient<Operations extends Record<string, (data: never) => unknown>> extends WorkerClient {
  call<Type extends keyof Operations & string>(
    type: Type,
    data: Parameters<Operations[Type]>[0],
    { timeoutMs, transfer = [] }: CallOptions = {},
  ): Promise<Awaited<ReturnType<Operations[Type]>>> {
    return this.run((worker, { resolve, reject }) => {
      const request: ReqIdRequest = { type, reqId: ++lastId, data };
      const onMessage = ({ data: message }: MessageEvent<ReqIdMessage>) => {
        if (message.type === 'error') reject(toError(message.data));
        else if (message.reqId === request.reqId) resolve(message.data as never);
      };
      worker.addEventListener('message', onMessage as EventListener);
      worker.postMessage(request, transfer);
      return () => worker.removeEventListener('message', onMessage as EventListener);
    }, timeoutMs);
  }
}

/** For an uncaught error, the message also contains its place in the script. */
function toError(data: unknown): Error {
  const error = (data as { error?: unknown } | undefined)?.error ?? data;
  return error instanceof Error ? error : new Error(String(error));
}
