/*
 * Runs one HTTP server for every server environment and attaches the broker to the same port, both
 * working on a single `CloudState`. A request passes through `handle`, which checks its origin and
 * sets the CORS headers, and then `answer`, which reads the whole body, picks a route and returns
 * its result. `handle` wraps that result in a `{code, data}` record, unless the route gave a
 * `RawReply`. WebSocket upgrades take neither path and go straight to the broker.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { isLocalOrigin } from '../loopback';
import { BROKER_PATH, startBroker } from './broker';
import { controlPage } from './control-page';
import { type CloudRoutes, RawReply, Refusal } from './route';
import { accountRoutes } from './routes/account';
import { cameraCorrectionRoutes } from './routes/camera-corrections';
import { captchaRoutes } from './routes/captcha';
import { deviceRoutes } from './routes/devices';
import { fontRoutes } from './routes/fonts';
import { languageRoutes } from './routes/languages';
import { objectStoreRoutes } from './routes/object-store';
import { packageRoutes } from './routes/packages';
import { supportRoutes } from './routes/support';
import { uploadRoutes } from './routes/uploads';
import { CloudState } from './state';

const CLOUD_PORT = 9600;

const ENVIRONMENTS = ['production', 'production_cn', 'test', 'test_us', 'dev'];

/**
 * The keys must differ between the services, because a later spread silently replaces an earlier
 * route with the same method and path.
 */
const routes: CloudRoutes = {
  ...accountRoutes,
  ...cameraCorrectionRoutes,
  ...captchaRoutes,
  ...deviceRoutes,
  ...fontRoutes,
  ...languageRoutes,
  ...objectStoreRoutes,
  ...packageRoutes,
  ...supportRoutes,
  ...uploadRoutes,
};

export interface CloudOptions {
  address?: string;
  port?: number;
}

export interface Cloud {
  url: string;
  state: CloudState;
  stop(): Promise<void>;
}

/**
 * Text that is no JSON comes back as a string, which the XML bodies of the object store rely on.
 * Decoding damages binary uploads, so routes that store files take `content` instead.
 */
function parseBody(content: Buffer): unknown {
  const body = content.toString('utf8');
  try {
    return JSON.parse(body);
  } catch {
    return body;
  }
}

async function answer(request: IncomingMessage, cloud: CloudState, origin: string): Promise<unknown> {
  const { pathname, searchParams } = new URL(request.url ?? '/', origin);
  const content = await buffer(request);
  const body = parseBody(content);
  if (pathname === '/') return new RawReply('text/html; charset=utf-8', controlPage(cloud));
  if (pathname === '/sim/switches') {
    if (request.method === 'POST') cloud.setSwitches(body as Partial<CloudState['switches']>);
    return new RawReply('application/json', JSON.stringify(cloud.switches));
  }
  // `/test/passport/v1/user/login` gives the environment `test` and the path
  // `passport/v1/user/login`. Without a known environment in front, the first part stays in the
  // path and the environment is `production`.
  const [first = '', ...rest] = pathname.split('/').filter(Boolean);
  const isEnvironment = ENVIRONMENTS.includes(first);
  const parts = isEnvironment ? rest : [first, ...rest];
  const path = parts.join('/');
  const route = routes[`${request.method} ${path}`] ?? routes[`${request.method} ${parts[0]}/*`];
  if (!route) return new RawReply('text/plain', `nothing at ${pathname}`, 404);
  const token = String(request.headers.utoken ?? request.headers.authtoken ?? '');
  const environment = isEnvironment ? first : 'production';
  return route({
    environment,
    path,
    query: searchParams,
    body,
    content,
    token,
    headers: request.headers,
    origin,
    cloud,
  });
}

async function handle(request: IncomingMessage, response: ServerResponse, cloud: CloudState, origin: string) {
  if (!isLocalOrigin(request.headers.origin)) {
    response.writeHead(403).end();
    return;
  }
  response.setHeader('access-control-allow-origin', request.headers.origin ?? '*');
  response.setHeader(
    'access-control-allow-headers',
    request.headers['access-control-request-headers'] ?? '*',
  );
  response.setHeader('access-control-expose-headers', '*');
  response.setHeader('access-control-allow-methods', 'GET, POST, PUT, PATCH, DELETE');
  // The preflight ends here, after the CORS headers are set, so no route ever sees an OPTIONS
  // request.
  if (request.method === 'OPTIONS') {
    response.writeHead(204).end();
    return;
  }
  let reply: unknown;
  try {
    reply = { code: 0, data: await answer(request, cloud, origin) };
  } catch (error) {
    // A `Refusal` is a normal answer with its own code and HTTP status 200. Other errors go on to
    // the catch in `startCloud`, which logs them and answers 500.
    if (!(error instanceof Refusal)) throw error;
    reply = { code: error.code, message: error.message };
  }
  // A refusal has no `data`, so it is sent as JSON like a plain result. When a route returns
  // undefined, `JSON.stringify` drops the field and the app gets `{"code":0}`.
  const { data } = reply as { data?: unknown };
  const raw = data instanceof RawReply ? data : new RawReply('application/json', JSON.stringify(reply));
  const { type, body, status } = raw;
  // The length of a stream is unknown here, so a route that knows it must pass the header itself,
  // as the package download does.
  const isWhole = typeof body === 'string' || body instanceof Uint8Array;
  const length = isWhole && { 'content-length': Buffer.byteLength(body) };
  response.writeHead(status, { 'content-type': type, ...length, ...raw.headers });
  if (isWhole) response.end(body);
  // An app that no longer wants the rest just closes the connection.
  else await pipeline(Readable.from(body), response).catch(() => undefined);
}

/** The maker's cloud as far as the app calls it, for all server environments at one address. */
export async function startCloud({
  address = '127.0.0.1',
  port = CLOUD_PORT,
}: CloudOptions = {}): Promise<Cloud> {
  const state = new CloudState();
  const url = `http://${address}:${port}`;
  const server = createServer((request, response) => {
    handle(request, response, state, url).catch((error) => {
      console.error('[cloud]', error);
      response.writeHead(500).end();
    });
  });
  // The broker must be ready before the port opens, since the upgrade listener uses it at once.
  const broker = await startBroker(state);
  server.on('upgrade', (request, socket, head) => {
    const isWelcome = request.url === BROKER_PATH && isLocalOrigin(request.headers.origin);
    if (isWelcome && !state.switches.brokerDown) broker.handleUpgrade(request, socket, head);
    else socket.destroy();
  });
  server.listen(port, address);
  await once(server, 'listening');
  return {
    url,
    state,
    // The close event comes only after the last connection has ended, so open ones are cut first;
    // otherwise a stalled download would hold up the stop forever. `closeAllConnections` does not
    // cover upgraded sockets, which belong to the broker.
    async stop() {
      await broker.close();
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
