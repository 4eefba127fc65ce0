/*
 * Lets sockets call the native services: a message is offered to the remote calls first and, if
 * they don't take it, run as a service call and answered under its id with code 0 or -1. An event
 * pushed by a running call goes to its caller, while the relay's own `push` goes to each client
 * that isn't an executor.
 */
import { once } from 'node:events';
import { type WebSocket, WebSocketServer } from 'ws';
import { isLocalOrigin } from '../loopback';
import { RemoteCalls } from './remote-calls';
import type { Caller, NativeService } from './service';

export const RELAY_PORT = 9527;

export interface Relay {
  push(service: string, eventName: string, data: unknown): void;
  close(): Promise<void>;
}

interface NativeCall {
  id: number;
  service: string;
  method: string;
  params: unknown;
}

/** The socket on which a page outside of the app reaches the native services. */
export async function startRelay(
  services: Record<string, NativeService>,
  { address, port }: { address: string; port: number },
): Promise<Relay> {
  const server = new WebSocketServer({
    host: address,
    port,
    // Browsers don't hold back sockets to other origins, so the check has to happen here, at the
    // handshake.
    verifyClient: ({ origin }: { origin?: string }) => isLocalOrigin(origin),
  });
  // If the port is taken, this rejects, and the start fails instead of giving back a dead relay.
  await once(server, 'listening');
  const remoteCalls = new RemoteCalls();

  server.on('connection', (socket, request) => {
    socket.on('message', (data) => {
      // The answers to a burst of calls leave together: each by itself costs more than the call.
      request.socket.cork();
      // Corks are counted, so the socket writes only when the last uncork has followed. A result
      // that comes later is sent on its own.
      process.nextTick(() => request.socket.uncork());
      const message = parse(String(data));
      if (!message) console.warn('[phone] dropped a message that is no JSON record');
      else if (!remoteCalls.take(socket, message)) callService(socket, message as unknown as NativeCall);
    });
    // Without this, clients would wait forever for an executor that is gone.
    socket.on('close', () => remoteCalls.leave(socket));
    socket.on('error', (error) => console.warn('[phone] socket failed:', error.message));
  });

  function callService(socket: WebSocket, { id, service, method, params }: NativeCall): void {
    const succeed = (data: unknown) => send(socket, { type: 'response', data: { id, code: 0, data } });
    const fail = (error: unknown) => {
      const message = error instanceof Error ? error.message : String(error);
      // The page often deletes and reads files that may not exist.
      if ((error as NodeJS.ErrnoException | undefined)?.code !== 'ENOENT')
        console.warn(`[phone] ${service}.${method} failed: ${message}`);
      send(socket, { type: 'response', data: { id, code: -1, message } });
    };
    const caller: Caller = {
      push: (eventName, data) => send(socket, event(service, eventName, data)),
    };
    try {
      const run = services[service]?.[method];
      if (!run) throw new Error('the simulated phone does not have it');
      const result = run(params as never, caller);
      // A plain value is answered at once, while the socket is still corked. Waiting for it as a
      // promise would delay it.
      if (result instanceof Promise) result.then(succeed, fail);
      else succeed(result);
    } catch (error) {
      fail(error);
    }
  }

  return {
    push(service, eventName, data) {
      for (const socket of server.clients) {
        if (!remoteCalls.isExecutor(socket)) send(socket, event(service, eventName, data));
      }
    },
    async close() {
      // Closing the server doesn't end its open connections but waits for them, so they are cut
      // first.
      for (const socket of server.clients) socket.terminate();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

function event(service: string, eventName: string, data: unknown) {
  return { type: 1, data: { service, eventName, data } };
}

function send(socket: WebSocket, message: object): void {
  socket.send(JSON.stringify(message));
}

function parse(text: string): Record<string, unknown> | undefined {
  try {
    const message = JSON.parse(text);
    // `null` is an object to `typeof`, hence the first check.
    return message && typeof message === 'object' ? message : undefined;
  } catch {
    return undefined;
  }
}
