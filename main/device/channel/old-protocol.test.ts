/*
 * Runs the connector of the old protocol against real servers at one address: HTTP on port 8080
 * for info and requests, a WebSocket on port 8081 for reports. The tests share both servers and
 * the serial number that the info tells. Some change this number while connected, which plays a
 * router that has given the address to another machine. Others check what happens to stops, moves,
 * caches and foreign pages.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { HttpClient } from '@/common/http-client';
import { type ApiEntry, byAction } from '@/ext-framework/contract/device-api';
import { freeAddress } from '@/tests/harness/free-address';
import type { ConnectorContext } from '../wire/connector-context';
import { DisconnectReason } from '../wire/disconnect';
import { SilenceHeartbeat } from '../wire/heartbeats';
import { openNodeSocket } from './fake-machine';
import { createLanConnector } from './lan-connector';

/**
 * The code under test fixes port 8080, so test servers that run at the same time can be kept apart
 * just by their address.
 */
const HOST = await freeAddress();
/**
 * The server leaves requests to this path open, so they end when their sender gives them up.
 */
const UNANSWERED = '/home';
/** Pages with which networks answer instead of the machine. */
const SIGN_IN_PAGES: Record<string, string> = {
  '/caught': '<!DOCTYPE html><title>Sign in to the Wi-Fi</title>',
  '/of-a-router': '<?xml version="1.0"?><!DOCTYPE html><title>Unknown address</title>',
  '/sent-on': '<script>top.location.href = "http://10.0.0.1/"</script>',
};
/**
 * Tests append to this and do not reset it. Later tests still work, because a new connector learns
 * the current value when it connects.
 */
let sn = 'SN2';
/** Questions that a cache may answer, or hold back. */
const forCaches: unknown[] = [];
const http = createServer(async (request, response) => {
  const { method, url, headers } = request;
  // A fetch with the cache mode no-store carries this header. A GET without it was sent in a way
  // that lets a cache take part.
  if (method === 'GET' && headers['cache-control'] !== 'no-cache') forCaches.push(url);
  if (request.url === UNANSWERED) return;
  const page = SIGN_IN_PAGES[request.url!];
  if (page) return void response.end(page);
  const body = (await request.toArray()).join('');
  // There is no deviceCode here, so the LR330 that the first test expects has to be derived from
  // the firmware version.
  const machineInfo = { ip: { 'wlan0-ip': HOST }, sn, firmware: { package_version: '40.53.002.00' } };
  const isInfo = request.url === '/device/machineInfo';
  // Other paths echo the method, the URL and the body, so a test can see exactly what has reached
  // the machine.
  response.end(JSON.stringify({ code: 0, data: isInfo ? machineInfo : [request.method, request.url, body] }));
});
const reports = new WebSocketServer({ host: HOST, port: 8081 });

beforeAll(async () => {
  // The WebSocket server begins to listen when it is constructed, but this one has to be started
  // and waited for.
  http.listen(8080, HOST);
  await once(http, 'listening');
});
afterAll(() => {
  reports.close();
  http.close();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The old protocol connects without a login. If it asked for one, the rejection would show it.
 */
const environment = {
  http: new HttpClient(),
  auth: { authenticate: () => Promise.reject(new Error('nobody asks')) },
  createSocket: openNodeSocket,
};

test('reports come over the socket, requests go over HTTP', async () => {
  const connector = createLanConnector(HOST, { useNewProtocol: false }, environment);
  // Awaited later but registered now, since the event may come before connect resolves.
  const connected = once(reports, 'connection') as Promise<[WebSocket]>;
  await connector.connect();
  expect(connector.deviceInfo).toMatchObject({ extId: 'LR330', sn: 'SN2', version: '40.53.002.00' });

  const { start, status } = connector.apiParserNext(
    [
      { name: 'start', url: '/start', type: 'post' },
      { name: 'status', url: '/status' },
    ],
    HOST,
  );
  await expect(start!({ data: { a: 1 } })).resolves.toEqual(['POST', '/start', '{"a":1}']);
  await expect(status!({ params: { b: 2 } })).resolves.toEqual(['GET', '/status?b=2', '']);

  const report = new Promise((resolve) => {
    connector.messageHandler = resolve;
  });
  const [machine] = await connected;
  // The expected data holds just the object, so the ten bytes in front of the JSON have to be cut
  // off.
  machine.send(Buffer.from('0123456789{"level":3}'));
  await expect(report).resolves.toMatchObject({ method: 'REPORT', data: { level: 3 } });
  connector.disconnect(DisconnectReason.UserInitiated);
});

test('only the machine itself answers, no cache', async () => {
  const connector = createLanConnector(HOST, { useNewProtocol: false }, environment);
  await connector.connect();
  await connector.apiParserNext([{ name: 'ask', url: '/status' }], HOST).ask!();
  connector.disconnect(DisconnectReason.UserInitiated);
  // The list also holds what earlier tests have sent, so their GET requests are checked as well.
  expect(forCaches).toEqual([]);
});

test('only received messages keep the connection alive', () => {
  vi.useFakeTimers();
  const disconnect = vi.fn();
  const rawSend = vi.fn();
  const logger = { log: vi.fn() };
  const heartbeat = new SilenceHeartbeat();
  heartbeat.start({ isConnected: true, rawSend, disconnect, logger } as unknown as ConnectorContext);
  vi.advanceTimersByTime(9000);
  heartbeat.notifyMessage();
  vi.advanceTimersByTime(9000);
  expect(disconnect).not.toHaveBeenCalled();
  // The last message came at 9 s. At 18 s the silence is 9 s and still allowed, at 19 s it reaches
  // 10 s and ends the connection.
  vi.advanceTimersByTime(1000);
  expect(disconnect).toHaveBeenCalledWith(DisconnectReason.HeartbeatTimeout);
  expect(rawSend).toHaveBeenCalledTimes(19);
  heartbeat.stop();
  // A message that comes after the stop must not start a timer again.
  heartbeat.notifyMessage();
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  { order: 'job', entry: { does: 'make' }, request: {} },
  { order: 'job that the phone posts', entry: { does: 'make' }, request: { method: 'info' } },
  { order: 'stop', entry: { isUrgent: true }, request: {} },
] as const)('a $order fails when another machine has got the address', async (row) => {
  const { entry, request } = row;
  const connector = createLanConnector(HOST, { useNewProtocol: false }, environment);
  await connector.connect();
  // The server sends nothing over the socket, so the link counts as silent and the requester asks
  // who is there, before an order or along with a stop.
  const { give } = connector.apiParserNext([{ name: 'give', url: '/give', type: 'post', ...entry }], HOST);
  expect(JSON.stringify(await give!(request))).toContain('/give');
  sn += ' of another';
  await expect(give!(request)).rejects.toThrow('another machine');
  expect(connector.isConnected).toBe(false);
});

// The question is neither an order nor a stop, so no extra check goes with it. Its own reply tells
// the serial number, which is compared with the one known since connecting.
test('a question to a machine fails when another machine has got its address', async () => {
  const connector = createLanConnector(HOST, { useNewProtocol: false }, environment);
  await connector.connect();
  const { ask } = connector.apiParserNext([{ name: 'ask', url: '/device/machineInfo' }], HOST);
  await expect(ask!()).resolves.toMatchObject({ sn });
  sn += ' of another';
  await expect(ask!()).rejects.toThrow('another machine');
  expect(connector.isConnected).toBe(false);
});

test('the stop of a move does not wait for a question', async () => {
  const connector = createLanConnector(HOST, { useNewProtocol: false }, environment);
  await connector.connect();
  const does = byAction({ goTo: 'move' });
  // The action 'stop' is not in the table, so the request starts no activity. As the entry has a
  // does, the requester treats it as a stop.
  const { focus } = connector.apiParserNext([{ name: 'focus', url: '/focus', type: 'post', does }], HOST);
  let isHeard = false;
  http.once('request', () => {
    isHeard = true;
  });
  // The identity is told only after the stop has reached the server. If the stop waited for the
  // identity, both would wait for each other and the poll would fail.
  vi.spyOn(connector, 'getInfo').mockImplementation(async () => {
    await expect.poll(() => isHeard).toBe(true);
    return connector.deviceInfo;
  });
  await expect(focus!({ data: { action: 'stop' } })).resolves.toContain('/focus');
  connector.disconnect(DisconnectReason.UserInitiated);
});

test('a move that a machine without power has not received does not begin when it is back', async () => {
  const connector = createLanConnector(HOST, { useNewProtocol: false }, environment);
  await connector.connect();
  // A machine heard just now gets the order at once. Otherwise the requester would first ask for
  // its identity.
  connector.heardAt = Date.now();
  const entry = { name: 'home', url: UNANSWERED, type: 'post', does: 'move', timeout: 0 } as const;
  const { home } = connector.apiParserNext([entry], HOST);
  const heard = once(http, 'request');
  const homed = home!();
  // The disconnect has to hit a request that is under way, not one that has yet to leave.
  await heard;
  connector.disconnect(DisconnectReason.HeartbeatTimeout);
  await expect(homed).rejects.toThrow('canceled');
});

test.each(Object.keys(SIGN_IN_PAGES))(
  'the sign-in page of a network does not count as the answer to a stop, nor as a photo (%s)',
  async (url) => {
    const connector = createLanConnector(HOST, { useNewProtocol: false }, environment);
    const table: ApiEntry[] = [
      { name: 'stop', url, isUrgent: true },
      { name: 'photograph', url, responseType: 'blob' },
    ];
    // Connecting is not needed here, because these requests go over HTTP, outside the socket.
    const { stop, photograph } = connector.apiParserNext(table, HOST);
    await expect(stop!()).rejects.toThrow('a page came');
    // The page arrives as a Blob, so the requester has to read its beginning as text to recognise
    // it.
    await expect(photograph!()).rejects.toThrow('a page came');
  },
);
