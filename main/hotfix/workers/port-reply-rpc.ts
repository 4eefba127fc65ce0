import { buffersToHandOver, type OperationTable, operationNamed, type WorkerScope } from './worker-scope';

export interface PortReplyRequest {
  type: string;
  /** Any value. It is returned in the reply. */
  pid: unknown;
  params: unknown[];
}

export type PortReply<T = unknown> =
  | { success: true; pid: unknown; data: T }
  /** The reply to a message that could not be decoded. */
  | { success: false; data: null };

/**
 * Answers each request on the port that was sent with it. If the operation is unknown or fails, there is no answer, so the
 * caller needs a time limit.
 */
export class PortReplyWorkerRpc {
  constructor(
    private readonly operations: OperationTable,
    scope: WorkerScope = globalThis as unknown as WorkerScope,
  ) {
    scope.addEventListener('message', (event: MessageEvent<PortReplyRequest>) => void this.answer(event));
    scope.addEventListener('messageerror', ({ ports }: MessageEvent) =>
      ports[0]?.postMessage({ success: false, data: null } satisfies PortReply),
    );
  }

  private async answer({ data: request, ports }: MessageEvent<PortReplyRequest>): Promise<void> {
    try {
      const { type, pid, params } = request;
      const operation = operationNamed(this.operations, type);
      if (!operation) return;
      const data = await operation(...(params as never[]));
      ports[0]?.postMessage({ success: true, pid, data } satisfies PortReply, buffersToHandOver(data));
    } catch (error) {
      console.error(`=> ${request?.type} failed`, error);
    }
  }
}
