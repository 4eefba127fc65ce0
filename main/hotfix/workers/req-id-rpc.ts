import { buffersToHandOver, type OperationTable, operationNamed, type WorkerScope } from './worker-scope';

export interface ReqIdRequest<Data = unknown> {
  type: string;
  reqId: unknown;
  data: Data;
}

/** A reply. With the type "error" and without `reqId` it reports a failure. */
export interface ReqIdMessage {
  type: string;
  reqId?: unknown;
  data?: unknown;
}

const FAILURE = '=> worker process error';

/**
 * Requests and replies use the worker's own channel. An operation gets the whole request and replies itself with `send`. If
 * it fails, an error notice is sent instead.
 */
export class ReqIdWorkerRpc {
  constructor(private readonly scope: WorkerScope = globalThis as unknown as WorkerScope) {
    scope.addEventListener('error', ({ filename, lineno, colno, error }: ErrorEvent) => {
      const failure = { source: filename, lineno, colno, error };
      console.error(FAILURE, failure);
      this.sendError(failure);
    });
  }

  setup(operations: OperationTable): void {
    this.scope.addEventListener('message', ({ data: request }: MessageEvent<ReqIdRequest>) => {
      const pending = operationNamed(operations, request?.type)?.(request as never);
      if (!(pending instanceof Promise)) return;
      pending.catch((error: unknown) => {
        console.error(FAILURE, error);
        this.sendError(error);
      });
    });
  }

  send(message: unknown): void {
    const data = (message as ReqIdMessage | undefined)?.data;
    this.scope.postMessage(message, buffersToHandOver(data));
  }

  /** The reply to a request. */
  reply({ type, reqId }: ReqIdRequest, data: unknown): void {
    this.send({ type, reqId, data } satisfies ReqIdMessage);
  }

  private sendError(error: unknown): void {
    try {
      this.send({ type: 'error', data: error } satisfies ReqIdMessage);
    } catch {
      // Some errors contain data that can't be sent in a message, but the notice must not be lost.
      this.send({ type: 'error', data: String(error) } satisfies ReqIdMessage);
    }
  }
}

/** For operations that only compute something: the result becomes the `data` of the reply. */
export function replyingWith<Table extends Record<string, (data: never) => unknown>>(
  rpc: ReqIdWorkerRpc,
  table: Table,
): OperationTable {
  return Object.fromEntries(
    Object.entries(table).map(([type, compute]) => [
      type,
      async (request: ReqIdRequest) => rpc.reply(request, await compute(request.data as never)),
    ]),
  );
}
