import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { finished } from 'node:stream/promises';
import { WebSocketServer } from 'ws';
import { ownEntry } from '@/common/records';
import { sleep } from '@/common/timing';
import { isLocalOrigin } from '../loopback';
import type { Machine } from './machine';
import { oldCallsOf } from './old-calls';
import { prepareJob, replaceFrame } from './operations';
import { command, type MachineReply, replyTo, runCall } from './request';
import type { Road } from './road';

const OLD_HTTP_PORT = 8080;
const OLD_SOCKET_PORT = 8081;
const OLD_FIRMWARE_PORT = 8087;
const OLD_CAMERA_PORT = 8329;
/** How long the machine keeps an unused connection open. */
const KEPT_MS = 60_000;

/** The old firmware puts a header in front of its messages, which nobody reads. */
const HEADER = Buffer.alloc(10);
const JOB_FILE = 1;

/** The socket brings reports only, and an empty message for every ping. */
function createReportServer(machine: Machine, road: Road): Server {
  const server = createServer();
  const sockets = new WebSocketServer({
    server,
    verifyClient: ({ origin }: { origin?: string }) => isLocalOrigin(origin),
  });
  sockets.on('connection', (socket, request) => {
    const onReport = (report: object) =>
      socket.send(Buffer.concat([HEADER, Buffer.from(JSON.stringify(report))]));
    road.join(socket, request.socket);
    machine.on('report', onReport);
    socket.on('message', () => socket.send(HEADER));
    socket.on('error', () => socket.terminate());
    socket.once('close', () => machine.off('report', onReport));
  });
  return server;
}

/** A program comes as the request's body, its order in the address. */
async function takeProgram(
  machine: Machine,
  request: IncomingMessage,
  query: URLSearchParams,
): Promise<void> {
  const order = Object.fromEntries(query);
  const isFrame = order.gcodeType !== 'processing';
  const job = order.fileType === 'txt' ? 'task.gcode' : 'orvel.xf';
  const path = machine.files.path(JOB_FILE, isFrame ? 'frame.gcode' : job);
  const { outages } = machine;
  await takeFile(machine, request, path);
  if (outages !== machine.outages) throw new Error('it has lost its power');
  if (request.url?.startsWith('/processing/replace')) await replaceFrame(machine, path, order);
  // Before a job, its frame is only stored for the machine's own button.
  else if (order.operate !== 'upload') await prepareJob(machine, path, order);
}

async function takeFile(machine: Machine, request: IncomingMessage, path: string): Promise<void> {
  const arriving = await machine.files.receive(path);
  let isWhole = false;
  try {
    for await (const chunk of request) {
      if (machine.switches.transferDelay) await sleep(machine.switches.transferDelay);
      await arriving.file.appendFile(chunk);
    }
    isWhole = true;
  } finally {
    await machine.files.settle(arriving, isWhole);
  }
}

/** Firmware is burnt as soon as it is there. */
async function takeFirmware(machine: Machine, request: IncomingMessage): Promise<void> {
  machine.firmware.prepare();
  await takeFile(machine, request, machine.firmware.packagePath);
  await machine.firmware.burn();
}

type FileCall = (machine: Machine, request: IncomingMessage, query: URLSearchParams) => Promise<void>;

/** Posts whose body is a file. */
const fileCalls: Readonly<Record<string, FileCall>> = {
  '/processing/upload': takeProgram,
  '/processing/replace': takeProgram,
  '/package': takeFirmware,
  '/upload': (machine, request, query) =>
    takeFile(machine, request, machine.accessories.packagePath(query.get('filename'))),
};

async function answer(machine: Machine, request: IncomingMessage): Promise<MachineReply> {
  const { pathname: path, searchParams } = new URL(request.url ?? '/', 'http://machine');
  const method = request.method ?? 'GET';
  const takeUpload = method === 'POST' ? ownEntry(fileCalls, path) : undefined;
  if (takeUpload) {
    const take = command(() => takeUpload(machine, request, searchParams));
    return replyTo(machine, () => take(machine, { method, path, params: {}, data: {} }));
  }
  const body = await text(request);
  // Printers also take archives and print data, which nobody looks into.
  const isFile = /octet-stream|zip/.test(request.headers['content-type'] ?? '');
  const data = body && !isFile ? JSON.parse(body) : {};
  return runCall(machine, oldCallsOf(machine), {
    method,
    path,
    params: Object.fromEntries(searchParams),
    data,
  });
}

function createHttpServer(machine: Machine, served?: readonly string[]): Server {
  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { origin } = request.headers;
    if (!isLocalOrigin(origin)) {
      response.writeHead(403).end();
      return;
    }
    response.setHeader('access-control-allow-origin', origin ?? '*');
    response.setHeader(
      'access-control-allow-headers',
      request.headers['access-control-request-headers'] ?? '*',
    );
    if (!machine.switches.keepsConnections) response.setHeader('connection', 'close');
    if (request.method === 'OPTIONS') response.writeHead(204).end();
    else if (served && !served.includes(request.url!.split('?')[0]!)) response.writeHead(404).end();
    else if (request.url === '/dev/log')
      response.end('The simulated machine has nothing to complain about.\n');
    else if (/^\/(camera\/)?snap/.test(request.url ?? '') && machine.ways.photograph)
      response.end(await machine.ways.photograph());
    else {
      const reply = await answer(machine, request);
      // An app that is refused in the middle of a program only reads the answer after it has sent all of it.
      if (!request.readableEnded) await finished(request.resume());
      response.setHeader('content-type', 'application/json');
      response.end(JSON.stringify(reply));
    }
  }
  return createServer({ keepAliveTimeout: KEPT_MS }, (request, response) => {
    handle(request, response).catch((error) => {
      // An app that breaks off in the middle of a program is no fault.
      if (!request.destroyed) console.error(`[${machine.name}]`, error);
      response.destroy();
    });
  });
}

/** Some machines of the new protocol still take the firmware of their accessories in the old way. */
export function serveAccessoryFirmware(machine: Machine, road: Road): void {
  road.serve(OLD_HTTP_PORT, createHttpServer(machine, ['/upload', '/parts', '/partsProgress']));
}

/** Serves the old protocol to apps that connect over `road`. */
export function serveOldProtocol(machine: Machine, road: Road): void {
  road.serve(OLD_HTTP_PORT, createHttpServer(machine));
  road.serve(OLD_FIRMWARE_PORT, createHttpServer(machine));
  road.serve(OLD_CAMERA_PORT, createHttpServer(machine));
  road.serve(OLD_SOCKET_PORT, createReportServer(machine, road));
}
