/*
 * Serves apps over WebSockets that share one port and differ by the `function` in their address.
 * An app first opens its instruction socket, which creates an `AppLink` under the app's id, and
 * logs in there. Only then can further sockets with the same id join that link, for example the
 * one for files. Requests go through the link to the calls of the machine, and reports of the
 * machine are passed back through it. Closing the instruction socket ends the link, its transfers
 * and its file stream.
 */
import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { createRestartableTimeout, sleep } from '@/common/timing';
import { isLocalOrigin } from '../loopback';
import type { Visitor } from './admission';
import { topicOf } from './cloud-link';
import { encodeFrame, FrameReader, STREAM } from './frames';
import type { Machine, Report } from './machine';
import { newCallsOf } from './new-calls';
import { command, type MachineCalls, MachineRefusal, replyTo, runCall } from './request';
import type { Road } from './road';
import { Transfers } from './transfers';

export const NEW_PROTOCOL_PORT = 28900;

const PING = 0x02;
const PONG = Buffer.from([0x82]);
/** The firmware drops connections on which nothing arrives. */
const MAX_SILENCE = 60_000;

/** An app, whose connections belong together by the id in their addresses. */
class AppLink implements Visitor {
  userId?: string;
  sessionToken?: string;
  fileStream: WebSocket | undefined;
  readonly transfers: Transfers;
  /** The calls that concern this connection. They come in addition to the machine's own calls. */
  private readonly calls: MachineCalls = {
    'GET /user/ping': () => ({}),
    'GET /user/parity': ({ admission }, { data }) => admission.parity(this, data),
    'GET /user/auth-status': ({ admission }) => admission.waitForButton(this),
    'PUT /filetransfer/upload': command((_, { data }) => this.transfers.upload(data)),
    'PUT /filetransfer/download': (_, { data }) => this.transfers.download(data),
    'PUT /filetransfer/finish': (_, { data }) => this.transfers.finish(data.channel),
  };

  constructor(
    private readonly machine: Machine,
    private readonly instruction: WebSocket,
    readonly comesByCable: boolean,
  ) {
    this.transfers = new Transfers(machine.files, {
      sendPacket: async (packet) => {
        // The delay is read for every packet, so turning the switch also affects a transfer that
        // is under way.
        if (machine.switches.transferDelay) await sleep(machine.switches.transferDelay);
        await new Promise<void>((resolve) => {
          // Resolves without a stream too, and after a failed send, because the callback runs in
          // either case. Otherwise a transfer would wait forever for an app that has gone.
          if (this.fileStream) this.fileStream.send(encodeFrame(packet, STREAM), () => resolve());
          else resolve();
        });
      },
      sendFinish: (data) =>
        this.tell({ type: 'request', method: 'PUT', url: '/v1/filetransfer/finish', data }),
    });
  }

  tell(message: object): void {
    this.instruction.send(encodeFrame(Buffer.from(JSON.stringify(message))));
  }

  async onRequest(payload: Buffer): Promise<void> {
    const message: AppRequest = JSON.parse(payload.toString('utf8'));
    const { reqId, sessionToken, url = '', method = 'GET', params, data } = message;
    // Some entries of the app's tables lack the slash, some callers add the version.
    const path = `/${url}`.replace(/^\/+(v1\/)?/, '/');
    // Missing `params` and `data` become empty objects, so handlers can read their fields without
    // a check.
    const request = { path, method: method.toUpperCase(), params: params ?? {}, data: data ?? {} };
    // Calls under `/user/` must work without a session, since they are the ones by which an app
    // obtains it.
    const isAdmitted = path.startsWith('/user/') || this.machine.admission.admits(this, sessionToken);
    const reply = isAdmitted
      ? await runCall(this.machine, { ...newCallsOf(this.machine), ...this.calls }, request)
      : await replyTo(this.machine, () => {
          throw new MachineRefusal(403, 'session token invalid');
        });
    this.tell({ type: 'response', transactionId: reqId, ...reply });
  }
}

interface AppRequest {
  url?: string;
  method?: string;
  params?: Record<string, unknown>;
  data?: unknown;
  reqId?: number;
  sessionToken?: string;
}

/** Serves the new protocol to apps that connect over `road`. */
export function serveNewProtocol(
  machine: Machine,
  road: Road,
  server: Server,
  { isCable = false } = {},
): void {
  road.serve(NEW_PROTOCOL_PORT, server);
  // The upgrade is handled below, where the origin is checked first. A message may have at most 2
  // ** 25 = 33,554,432 bytes.
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 2 ** 25 });
  const apps = new Map<string, AppLink>();

  /** Only accepts the stream of an app that was admitted. */
  function openStream(
    name: string | null,
    id: string,
    socket: WebSocket,
  ): ((payload: Buffer) => void) | undefined {
    if (name === 'instruction') return openInstruction(id, socket);
    const app = apps.get(id);
    // Without a logged-in instruction socket of the same id there is no stream, and the caller
    // closes the socket.
    if (!app?.sessionToken) return undefined;
    const pong = (payload: Buffer) => {
      if (payload[0] !== PING) return false;
      socket.send(encodeFrame(PONG, STREAM));
      return true;
    };
    if (name !== 'file_stream') return (payload) => void pong(payload);
    app.fileStream = socket;
    socket.once('close', () => {
      // The app may already have opened a newer stream. The late close of the old one must not
      // remove it or finish its transfers.
      if (app.fileStream !== socket) return;
      app.fileStream = undefined;
      void app.transfers.finishAll();
    });
    // A ping is answered and goes no further, so `onPacket` sees only the packets of files.
    return (payload) => pong(payload) || app.transfers.onPacket(payload);
  }

  function openInstruction(id: string, socket: WebSocket): (payload: Buffer) => void {
    const app = new AppLink(machine, socket, isCable);
    const onReport = (report: Report) => {
      const { frameOf, tellsTopics } = machine.ways;
      const url = (tellsTopics && topicOf(machine, report)) || '/device/report';
      const frame = frameOf ? { data: frameOf(report) } : { url, data: report };
      // Nothing is reported before the login. A model's `frameOf` may also return nothing, which
      // keeps that report from the app.
      if (app.sessionToken && frame.data) app.tell({ type: 'request', method: 'REPORT', ...frame });
    };
    apps.set(id, app);
    machine.on('report', onReport);
    socket.once('close', () => {
      machine.off('report', onReport);
      machine.admission.leave(app);
      // An app that reconnects with the same id has replaced the entry by then, and the new link
      // has to stay.
      if (apps.get(id) === app) apps.delete(id);
      void app.transfers.leave();
      app.fileStream?.close();
    });
    return (payload) => {
      // The request runs asynchronously, so the `try` around the frames cannot catch its errors.
      // Invalid JSON, for example, ends up here.
      app.onRequest(payload).catch((error) => {
        console.error(`[${machine.name}]`, error);
        socket.terminate();
      });
    };
  }

  server.on('upgrade', (request: IncomingMessage, duplex: Duplex, head: Buffer) => {
    if (!isLocalOrigin(request.headers.origin)) return duplex.destroy();
    sockets.handleUpgrade(request, duplex, head, (socket) => {
      const { searchParams } = new URL(request.url ?? '/', 'ws://machine');
      // A missing id becomes an empty string, so such sockets share one entry in `apps`.
      const onPayload = openStream(searchParams.get('function'), searchParams.get('id') ?? '', socket);
      if (!onPayload) return socket.close(1008, 'not admitted');
      road.join(socket, duplex);
      // One reader per socket, because it keeps the beginning of a frame until later messages
      // complete it.
      const frames = new FrameReader();
      const silence = createRestartableTimeout(() => socket.terminate(), MAX_SILENCE);
      silence.start();
      socket.once('close', () => silence.stop());
      socket.on('error', () => socket.terminate());
      socket.on('message', (bytes: Buffer) => {
        // Any message counts as a sign of life, even one that does not complete a frame.
        silence.start(true);
        try {
          for (const payload of frames.read(bytes)) onPayload(payload);
        } catch (error) {
          console.error(`[${machine.name}] cannot read a packet:`, error);
          socket.terminate();
        }
      });
    });
  });
}
