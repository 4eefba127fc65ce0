/*
 * Runs the real MQTT library against a real broker inside the test process, over WebSocket on the
 * local host. Each test opens links through `open`, whose handlers are mocks, and lets the broker
 * speak through `publish`. The server and broker are shared by the tests, so each test leaves no
 * socket open for the next.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Aedes } from 'aedes';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createWebSocketStream, WebSocketServer } from 'ws';
import { type BrokerHandlers, loadBroker } from './broker-link';

const HOST = '127.0.0.1';
let server: Server;
let broker: Aedes;
let sockets: WebSocketServer;

beforeAll(async () => {
  broker = await Aedes.createBroker({
    // Any password but `good` is refused, which gives the tests a failed login.
    authenticate: (_client, _user, password, done) => done(null, password?.toString() === 'good'),
  });
  server = createServer();
  sockets = new WebSocketServer({ server });
  sockets.on('connection', (socket, request) => {
    const stream = createWebSocketStream(socket);
    // A cut socket makes its stream emit an error, which would be thrown as uncaught without a
    // listener.
    stream.on('error', () => socket.terminate());
    broker.handle(stream, request);
  });
  // Port 0 lets the system pick a free port; `open` reads the chosen one from the server.
  server.listen(0, HOST);
  await once(server, 'listening');
});
afterAll(async () => {
  await new Promise<void>((resolve) => broker.close(resolve));
  server.close();
});

async function open(password = 'good') {
  const handlers = { onConnect: vi.fn(), onMessage: vi.fn(), onClose: vi.fn() } satisfies BrokerHandlers;
  const url = `ws://${HOST}:${(server.address() as AddressInfo).port}`;
  const link = (await loadBroker())({ url, user: 'u', password, topicPrefix: 't' }, handlers);
  return { link, ...handlers };
}

function publish(text: string): void {
  const packet = {
    cmd: 'publish',
    topic: 't/7',
    payload: Buffer.from(text),
    qos: 0,
    dup: false,
    retain: false,
  };
  broker.publish(packet as never, () => {});
}

test('goes on after a message that could not be taken', async () => {
  const { link, onConnect, onMessage } = await open();
  await vi.waitFor(() => expect(onConnect).toHaveBeenCalledOnce());
  await link.subscribe('t/+', { qos: 0 });
  // Only the first message throws. The second call proves that the client still reads from the
  // broker afterwards.
  onMessage.mockImplementationOnce(() => {
    throw new Error('a report without its fields');
  });
  for (const text of ['odd', 'sound']) publish(text);
  await vi.waitFor(() => expect(onMessage).toHaveBeenCalledTimes(2));
  link.end();
});

test('brings messages, has its calls acknowledged, and is silent after its end', async () => {
  const { link, onConnect, onMessage, onClose } = await open();
  await vi.waitFor(() => expect(onConnect).toHaveBeenCalledOnce());
  await link.subscribe('t/+', { qos: 0 });
  // The broker acknowledges this filter though nobody subscribed to it; `probeLiveness` relies on
  // that.
  await link.unsubscribe('never/subscribed');
  publish('hi');
  await vi.waitFor(() => expect(onMessage).toHaveBeenCalledOnce());
  expect(onMessage.mock.calls[0]!.slice(0, 2).map(String)).toEqual(['t/7', 'hi']);

  link.end();
  // Waiting until the broker's side has closed gives a wrong `onClose` time to show up.
  await vi.waitFor(() => expect(sockets.clients.size).toBe(0));
  expect(onClose).not.toHaveBeenCalled();
});

test('tells of a lost and of a refused connection once, and does not connect again', async () => {
  const good = await open();
  await vi.waitFor(() => expect(good.onConnect).toHaveBeenCalled());
  for (const socket of sockets.clients) socket.terminate();
  const refused = await open('bad');
  for (const { onClose } of [good, refused]) await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
  expect(refused.onConnect).not.toHaveBeenCalled();
  // An empty set means that the refused socket was closed too and that neither link dialled again.
  expect(sockets.clients.size).toBe(0);
});
