import type { WebSocket } from 'ws';

interface RunningCall {
  caller: WebSocket;
  executor: WebSocket;
}

/**
 * Passes calls on to a page and answers back: the page registers with "executor_register", and any other client sends "rpc"
 * and gets "rpcResult".
 */
export class RemoteCalls {
  private readonly executors = new Set<WebSocket>();
  private readonly running = new Map<string, RunningCall>();

  isExecutor(socket: WebSocket): boolean {
    return this.executors.has(socket);
  }

  /** Handles a message that belongs to remote calls. Answers false for any other message. */
  take(socket: WebSocket, message: Record<string, unknown>): boolean {
    const requestId = String(message.requestId);
    switch (message.type) {
      case 'executor_register':
        this.executors.add(socket);
        return true;
      case 'rpc': {
        // If several pages are open, the user looks at the one that was opened last.
        const executor = [...this.executors].at(-1);
        if (!executor) return fail(socket, requestId, 'no page is open on this phone');
        this.running.set(requestId, { caller: socket, executor });
        executor.send(JSON.stringify(message));
        return true;
      }
      case 'rpcResult':
        this.running.get(requestId)?.caller.send(JSON.stringify(message));
        this.running.delete(requestId);
        return true;
      default:
        return false;
    }
  }

  /** Forgets a closed socket, and reports the failure to the clients that wait for its answers. */
  leave(socket: WebSocket): void {
    this.executors.delete(socket);
    for (const [requestId, { caller, executor }] of this.running) {
      if (socket === executor) fail(caller, requestId, 'the page was closed during the call');
      if (socket === executor || socket === caller) this.running.delete(requestId);
    }
  }
}

function fail(caller: WebSocket, requestId: string, fatal: string): true {
  caller.send(JSON.stringify({ type: 'rpcResult', requestId, fatal }));
  return true;
}
