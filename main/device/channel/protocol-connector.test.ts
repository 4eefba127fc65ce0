/*
 * Drives the connector of the new protocol over real WebSockets to a fake machine on the same
 * computer. A test sets the machine's answers by path, where null holds the reply back, and then
 * looks at the requests that arrived, the events of the connector and the number of open sockets.
 * The tests share this one machine, so after each of them its answers and requests are cleared and
 * the connectors are disconnected. Where the order of messages matters, a further request serves
 * as a marker: its reply shows that what was sent before it has been handled.
 */
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { MOCK_TOKEN_AUTH_SCENARIO_STORAGE_KEY } from '../auth/token-auth-mock';
import type { Authenticator } from '../wire/connector-context';
import { APP_CLOSE_CODE, DisconnectReason, DROP_CLOSE_CODE } from '../wire/disconnect';
import { buildFrame } from '../wire/frame';
import { isStopDue } from '../wire/late-stops';
import { SocketRequester } from '../wire/socket-requester';
import { FakeMachine, openNodeSocket } from './fake-machine';
import { usesNewProtocol } from './firmware-models';
import { createLanConnector } from './lan-connector';
import { ConnectorEvent, type ProtocolConnector } from './protocol-connector';

const HOST = '127.0.0.1';
let machine: FakeMachine;
const opened: ProtocolConnector[] = [];

beforeAll(async () => {
  machine = await FakeMachine.start(HOST);
});
afterEach(() => {
  machine.answers = {};
  machine.requests.length = 0;
  // splice empties the shared list while handing over its connectors, so the next test starts with
  // none.
  for (const connector of opened.splice(0)) connector.disconnect(DisconnectReason.Unbind);
});
afterAll(() => machine.stop());

/**
 * This login takes one request, which is why '/user/parity' comes first among the requests of a
 * connection.
 */
const auth: Authenticator = {
  async authenticate({ request, setSessionToken }) {
    const { sessionToken } = await request<{ sessionToken: string }>({ url: '/user/parity' });
    setSessionToken(sessionToken);
  },
};

function createConnector(address = HOST) {
  // aoaPort leads the sockets to the fake machine. Without aoa they go to port 28900, as the test
  // of the shared id shows.
  const connector = createLanConnector(
    address,
    { useNewProtocol: true, aoa: true, aoaPort: machine.port },
    { http: { send: vi.fn() }, auth, createSocket: openNodeSocket },
  );
  opened.push(connector);
  const events: string[] = [];
  connector.on(ConnectorEvent.CONNECTED, () => events.push('connected'));
  connector.on(ConnectorEvent.DISCONNECTED, () => events.push('disconnected'));
  // The code comes through this handler and not through the event, so both are written into one
  // list to show their order.
  connector.disconnectHandler = ({ code }) => events.push(`closed ${code}`);
  return { connector, events };
}

const sentUrls = () => machine.requests.map(({ url }) => url);

test('connects once for all who ask, and knows the machine then', async () => {
  const { connector, events } = createConnector();
  // Two calls at the same time and one after them have to share a single login, a single question
  // for the info and a single socket.
  await Promise.all([connector.connect(), connector.connect()]);
  await connector.connect();
  expect(sentUrls()).toEqual(['/user/parity', '/device/machineInfo']);
  expect(machine.openSockets).toBe(1);
  expect(connector.instanceId).toBe('SabloMax:SN1');
  expect(events).toEqual(['connected']);
});

test('asks the second address for the info before it gives up', async () => {
  // The code 404 makes the request fail, which leads the fetcher to its second address.
  machine.answers['/device/machineInfo'] = () => ({ code: 404 });
  // This info lacks most fields, and its firmware is null. The IP then comes from the connection,
  // the power becomes 0 and the serial number an empty string.
  const info = { deviceCode: 'PV210', firmware: null };
  machine.answers['/platform/device/machine-info'] = () => ({ code: 0, data: info });
  const good = createConnector();
  await good.connector.connect();
  expect(good.connector.deviceInfo).toMatchObject({ extId: 'PV210', ip: HOST, power: 0, sn: '' });

  machine.answers['/platform/device/machine-info'] = () => ({ code: 404 });
  const bad = createConnector();
  await expect(bad.connector.connect()).rejects.toThrow('设备信息获取失败');
  // The socket that remains belongs to the good connector, which is still connected.
  await vi.waitFor(() => expect(machine.openSockets).toBe(1));
  // There is no 'connected', because the event waits for the info.
  expect(bad.events).toEqual(['disconnected', `closed ${APP_CLOSE_CODE}`]);
});

test.each([
  [DisconnectReason.UserInitiated, APP_CLOSE_CODE],
  [DisconnectReason.Unbind, APP_CLOSE_CODE],
  [DisconnectReason.HeartbeatTimeout, DROP_CLOSE_CODE],
  [DisconnectReason.TransportError, DROP_CLOSE_CODE],
])('a disconnect for "%s" closes once with %i', async (reason, code) => {
  const { connector, events } = createConnector();
  await connector.connect();
  connector.disconnect(reason);
  // The first reason decides. If this second call counted, the rows with the other code would
  // fail, or a second set of events would appear.
  connector.disconnect(DisconnectReason.UserInitiated);
  await vi.waitFor(() => expect(machine.openSockets).toBe(0));
  expect(events).toEqual(['connected', 'disconnected', `closed ${code}`]);
  expect(connector.isConnected).toBe(false);
});

test('a lost connection fails the waiting requests at once', async () => {
  const { connector, events } = createConnector();
  await connector.connect();
  machine.answers['/slow'] = () => null;
  const waiting = connector.request({ url: '/slow' });
  // The request has to be at the machine before the connection is cut, otherwise the test would
  // not show what happens to one that waits for its reply.
  await vi.waitFor(() => expect(sentUrls()).toContain('/slow'));
  machine.dropAll();
  await expect(waiting).rejects.toMatchObject({ code: 'disconnected' });
  // After the end a new request fails, too, and does not wait for another connection.
  await expect(connector.request({ url: '/next' })).rejects.toMatchObject({ code: 'disconnected' });
  // 1006 is the code that WebSocket reports when a connection ends without a close frame.
  expect(events).toEqual(['connected', 'disconnected', 'closed 1006']);
});

test('a reply goes to its request, and a late reply is ignored', async () => {
  const { connector } = createConnector();
  await connector.connect();
  let answerFirst = () => {};
  // Each request to this path replaces answerFirst, so the function answers the latest one by its
  // own id.
  machine.answers['/first'] = ({ reqId }) => {
    answerFirst = () => machine.tell({ transactionId: reqId, code: 0, data: 'first' });
    return null;
  };
  machine.answers['/second'] = () => ({ code: 0, data: 'second' });
  const isSecondAnswered = () => expect(connector.request({ url: '/second' })).resolves.toBe('second');
  const first = connector.request({ url: '/first' });
  await isSecondAnswered();
  answerFirst();
  await expect(first).resolves.toBe('first');
  // The request is given up after 10 ms, but its id stays in answerFirst for the late reply.
  await expect(connector.request({ url: '/first', timeout: 10 })).rejects.toMatchObject({ code: 'timeout' });
  await isSecondAnswered();
  answerFirst();
  // Replies on one socket arrive in order. When this one is here, the late reply has been handled
  // and has done no harm.
  await isSecondAnswered();
});

test('a refused session token ends the connection; the caller still gets the refusal', async () => {
  const { connector, events } = createConnector();
  await connector.connect();
  // The refusal carries back the token that came with the request. That it is 'session-1' shows
  // that the login has stored its token for later requests.
  machine.answers['/job'] = ({ sessionToken }) => ({ code: 403, message: String(sessionToken) });
  await expect(connector.request({ url: '/job' })).rejects.toMatchObject({ code: 403, message: 'session-1' });
  expect(events.at(-1)).toBe(`closed ${DROP_CLOSE_CODE}`);
});

test('a refusal that a developer tries out comes once, and can be chosen again', async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    removeItem: (key: string) => stored.delete(key),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  // The machine itself accepts the request, so a 403 can come only from the stored scenario.
  machine.answers['/job'] = () => ({ code: 0, data: 'done' });
  const ask = async () => {
    const { connector } = createConnector();
    await connector.connect();
    return connector.request({ url: '/job' });
  };
  for (const _ of ['first', 'again']) {
    stored.set(MOCK_TOKEN_AUTH_SCENARIO_STORAGE_KEY, 'session-403');
    await expect(ask()).rejects.toMatchObject({ code: 403 });
    // The scenario is removed when it is used, so the following attempt succeeds. The second round
    // shows that it can then be stored again.
    expect(stored.size).toBe(0);
    await expect(ask()).resolves.toBe('done');
  }
});

describe('reports', () => {
  // The same report may pass for one model and not for another. In these rows LR330 needs a level,
  // while PV220 and CM420 do without, and CM420 also passes on NOTIFY-RECORD.
  test.each([
    ['LR330', 'REPORT', { level: 1 }, true],
    ['LR330', 'NOTIFY', { level: 1 }, true],
    ['LR330', 'REPORT', { temperature: 1 }, false],
    ['LR330', 'NOTIFY-RECORD', { level: 1 }, false],
    ['LR330', 'PUT', { level: 1 }, false],
    ['PV220', 'REPORT', { temperature: 1 }, true],
    ['PV220', 'REPORT', undefined, false],
    ['CM420', 'REPORT', { temperature: 1 }, true],
    ['CM420', 'NOTIFY-RECORD', { temperature: 1 }, true],
  ])('%s: %s with %o is passed on: %s', async (deviceCode, method, data, isPassed) => {
    machine.answers['/device/machineInfo'] = () => ({ code: 0, data: { deviceCode } });
    const { connector } = createConnector();
    await connector.connect();
    const handler = vi.fn();
    connector.messageHandler = handler;
    machine.tell({ type: 'request', method, data });
    // The reply comes after the report on the same socket. Without this wait, a report that is
    // still on its way would look like one that was held back.
    await connector.request({ url: '/after' });
    expect(handler).toHaveBeenCalledTimes(isPassed ? 1 : 0);
  });
});

test('a damaged report does not lose the others that arrive with it', async () => {
  const { connector } = createConnector();
  await connector.connect();
  // Only the first call throws, so the second shows whether the remaining report still gets
  // through.
  const handler = vi.fn().mockImplementationOnce(() => {
    throw new Error('a report without its fields');
  });
  connector.messageHandler = handler;
  const report = JSON.stringify({ type: 'request', method: 'REPORT', data: { level: 'notice' } });
  const frame = [...buildFrame(new TextEncoder().encode(report))];
  // Both frames go out in one piece, so the error comes while the second frame still waits to be
  // read.
  machine.sendStream(Uint8Array.from([...frame, ...frame]), 'instruction');
  await vi.waitFor(() => expect(handler).toHaveBeenCalledTimes(2));
});

test('three unanswered pings in a row end the connection, an answer in between starts anew', async () => {
  // Just the intervals are faked, so that the test decides when a ping is due. Timeouts stay real,
  // as the waiting below and the sockets need them.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  try {
    const { connector, events } = createConnector();
    await connector.connect();
    const ping = async (code: number) => {
      machine.answers['/user/ping'] = () => ({ code });
      const before = machine.requests.length;
      // A ping is due every 3000 ms, so each step brings exactly one.
      vi.advanceTimersByTime(3000);
      await vi.waitFor(() => expect(machine.requests.length).toBe(before + 1));
      // When this is answered, the answer to the ping has arrived, or the connection has ended.
      await connector.request({ url: '/after' }).catch(() => {});
    };
    // Two failures, a success that sets the count back to zero, and two more failures leave the
    // connection open. The next ping is the third failure in a row.
    for (const code of [1, 1, 0, 1, 1]) await ping(code);
    expect(connector.isConnected).toBe(true);
    await ping(1);
    await vi.waitFor(() => expect(events.at(-1)).toBe(`closed ${DROP_CLOSE_CODE}`));
  } finally {
    vi.useRealTimers();
  }
});

// Without any info the new protocol is assumed, but a known model without a version counts as old.
// The last extId is also the name of a property that object literals inherit, so a lookup by model
// must not mistake it for an entry.
test.each([
  [undefined, true],
  [{ extId: 'LR330', version: '40.53.008.00.ht0' }, true],
  [{ extId: 'PV210', version: '40.60.023.00' }, false],
  [{ extId: 'PV220', version: '40.60.099.00' }, false],
  [{ extId: 'CM420', version: '40.60' }, false],
  [{ extId: 'CM420' }, false],
  [{ extId: 'CM420', version: '1.0.0' }, true],
  [{ extId: 'constructor', version: '1.0.9' }, false],
])('new protocol for %o: %s', (info, expected) => {
  expect(usesNewProtocol(info)).toBe(expected);
});

test('the three sockets of a connector share one id', () => {
  const urls: string[] = [];
  const createSocket = (url: string) => {
    urls.push(url);
    // Only the URL matters here. The socket is pointed elsewhere so that it does not try to reach
    // the made-up address.
    return openNodeSocket('ws://127.0.0.1:1');
  };
  const environment = { http: { send: vi.fn() }, auth, createSocket };
  const connector = createLanConnector('10.0.0.9', { useNewProtocol: true }, environment);
  connector.connect().catch(() => {});
  // The connector creates its first socket before connect returns, so the URL is there without
  // waiting.
  const id = new URL(urls[0]!).searchParams.get('id');
  expect(urls[0]).toBe(`wss://10.0.0.9:28900/websocket?id=${id}&function=instruction`);
  expect(connector.getFileStreamUrl()).toBe(`wss://10.0.0.9:28900/websocket?id=${id}&function=file_stream`);
  expect(connector.getMediaStreamUrl()).toBe(`wss://10.0.0.9:28900/websocket?id=${id}&function=media_stream`);
});

/** The timers that are started from now on, except for those of the test runner and of other tests. */
function followTimers(): ReadonlySet<unknown> {
  const armed = new Set<unknown>();
  // The real functions are taken before the stubs replace them, otherwise the stubs would call
  // themselves.
  const { setTimeout, setInterval, clearTimeout, clearInterval } = globalThis;
  const disarm = (clear: typeof clearTimeout) => (timer?: NodeJS.Timeout) => {
    armed.delete(timer);
    clear(timer);
  };
  vi.stubGlobal('setTimeout', (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) => {
    const fire = () => {
      // A timeout that has fired is no longer pending. An interval stays in the set until it is
      // cleared, because it would go on.
      armed.delete(timer);
      run(...args);
    };
    const timer = setTimeout(fire, ms);
    armed.add(timer);
    return timer;
  });
  vi.stubGlobal('setInterval', (run: () => void, ms?: number) => {
    const timer = setInterval(run, ms);
    armed.add(timer);
    return timer;
  });
  vi.stubGlobal('clearTimeout', disarm(clearTimeout));
  vi.stubGlobal('clearInterval', disarm(clearInterval));
  onTestFinished(() => void vi.unstubAllGlobals());
  return armed;
}

test('many connections leave no timer and no socket behind', async () => {
  // Sockets of the test before may still be closing and would be counted here.
  await vi.waitFor(() => expect(machine.openSockets).toBe(0));
  // This has to come before the first connector, since timers started earlier are not followed.
  const timers = followTimers();
  for (let cycle = 0; cycle < 20; cycle++) {
    const { connector } = createConnector();
    await connector.connect();
    await connector.openMediaStream();
    await connector.request({ upload: true }, { data: new Uint8Array(100_000) });
    // This upload is meant to be still under way when the connection ends, so its failure is
    // expected and ignored.
    connector.request({ upload: true }, { data: new Uint8Array(10_000_000) }).catch(() => {});
    // The pause grows from 0 to 19 ms, so the cycles cut the upload at different points.
    await sleep(cycle);
    // The connection ends in turn from the machine's side and from the app's.
    if (cycle % 2) machine.dropAll();
    else connector.disconnect(DisconnectReason.HeartbeatTimeout);
  }
  // After a lost connection a live picture may go on, so these connectors are ended once more for
  // a reason that does not allow it.
  for (const connector of opened) connector.disconnect(DisconnectReason.Unbind);
  await vi.waitFor(() => expect([timers.size, machine.openSockets]).toEqual([0, 0]));
});

test.each([
  [DisconnectReason.HeartbeatTimeout, true],
  [DisconnectReason.RemoteClose, true],
  [DisconnectReason.UserInitiated, false],
])('after an end by "%s" a live picture goes on: %s', async (reason, goesOn) => {
  const [old, next] = [createConnector().connector, createConnector().connector];
  await old.connect();
  await old.openMediaStream('near');
  if (reason === DisconnectReason.RemoteClose) machine.dropAll();
  else old.disconnect(reason);
  await vi.waitFor(() => expect(machine.openSockets).toBe(0));
  await next.connect();
  // The old connector hands over its picture only if the end was not wanted. After an end by the
  // user there is nothing to adopt.
  const stream = old.releaseMediaStream();
  expect(stream !== undefined).toBe(goesOn);
  next.adoptMediaStream(stream);
  // One socket is the new connection's own. The second appears when the adopted picture has opened
  // its stream again.
  await vi.waitFor(() => expect(machine.openSockets).toBe(goesOn ? 2 : 1));
});

test.each([
  ['same', HOST, true],
  ['new', 'localhost', false],
])('a live picture outlives its connection at the %s address: %s', async (_, address, isKept) => {
  const [old, next] = [createConnector().connector, createConnector(address).connector];
  await old.connect();
  await old.openMediaStream('near');
  // The picture is taken out while the old connection is still open, so it must not depend on that
  // connection any longer.
  const stream = old.releaseMediaStream()!;
  await next.connect();
  next.adoptMediaStream(stream);
  expect(stream.isConnected).toBe(isKept);
  old.disconnect(DisconnectReason.TransportError);
  // With the old connection gone, the two are the new connection and the picture. In the second
  // row the picture's socket was closed at first and has been opened anew.
  await vi.waitFor(() => expect(machine.openSockets).toBe(2));
});

test('a live picture whose socket ends alone comes back, until its page is left', async () => {
  const { connector } = createConnector();
  await connector.connect();
  await connector.openMediaStream('near');
  machine.drop('media_stream');
  // The count has to fall first. Otherwise the wait for 2 could be met by the socket that is about
  // to go.
  await vi.waitFor(() => expect(machine.openSockets).toBe(1));
  await vi.waitFor(() => expect(machine.openSockets).toBe(2));
  machine.drop('media_stream');
  await vi.waitFor(() => expect(machine.openSockets).toBe(1));
  connector.closeMediaStream();
  // Above, the picture came back within the second for which waitFor waits by default. After a
  // longer pause, a retry that was still planned would have shown itself.
  await sleep(1200);
  expect(machine.openSockets).toBe(1);
});

test('pipelines that share a socket never take the reply of one another', async () => {
  const requester = new SocketRequester();
  const sent: number[] = [];
  const context = { isOpen: true, sendFrame: ({ reqId }: { reqId: number }) => sent.push(reqId) } as never;
  const stop = requester.sendRequest(context, {} as never, { url: '/stop', reqId: 1 });
  // Both callers use the id 1, as two counters that know nothing of each other would. The
  // requester has to send ids of its own to tell the replies apart.
  const ping = requester.sendRequest(context, {} as never, { url: '/ping', reqId: 1 });
  // The replies come in reverse order, so matching them by their order would swap them.
  requester.handleResponse({ transactionId: sent[1], data: 'pong' } as never);
  requester.handleResponse({ transactionId: sent[0], data: 'stopped' } as never);
  expect([await stop, await ping]).toMatchObject([{ data: 'stopped' }, { data: 'pong' }]);
});

/** Holds back the machine's answer to the next ping until the returned function is called. */
function holdPing() {
  let answer = () => {};
  machine.answers['/user/ping'] = ({ reqId }) => {
    answer = () => machine.tell({ transactionId: reqId, code: 0 });
    return null;
  };
  // The variable is read at the time of the call. Returning answer itself would hand out the empty
  // function from before the ping.
  return () => answer();
}

describe('in a gap of the network', () => {
  const lost = 'COMMON_DISCONNECTED';
  const order = (connector: ProtocolConnector, url = '/start') => connector.request({ url, does: 'make' });

  async function fallSilent() {
    // Only the date is faked. The clock can jump while timers and sockets run on as usual.
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    const { connector } = createConnector();
    await connector.connect();
    // This order goes out while the link is fresh. It is the '/start' that the tests find among
    // the requests later.
    await order(connector);
    // After 5 s without a message the link is in doubt, so the next order has to wait for the
    // answer to a ping.
    vi.setSystemTime(Date.now() + 5000);
    return connector;
  }

  // Three things can make a waiting order obsolete: the connection ends, too much time passes
  // before the answer, or a stop is given. The first two are told as a lost connection, the third
  // as a failed operation.
  test.each([
    [
      'after it',
      lost,
      (connector: ProtocolConnector) => connector.disconnect(DisconnectReason.HeartbeatTimeout),
    ],
    ['when the phone wakes', lost, () => vi.setSystemTime(Date.now() + 20_000)],
    ['after its stop', 'COMMON_OPERATION_FAIL', () => {}],
  ])(
    'an order that was given during the gap never begins %s, but a stop is sent all the same',
    async (_, code, pass) => {
      const connector = await fallSilent();
      const answerPing = holdPing();
      const late = order(connector).catch((error) => error.code);
      // The ping is still unanswered here, so this would hang if a stop had to wait for it as
      // orders do.
      await connector.request({ url: '/stop', method: 'post' });
      pass(connector);
      answerPing();
      expect(await late).toBe(code);
      // When this is answered, everything that was sent before has arrived.
      await connector.request({ url: '/after' }).catch(() => {});
      const arrived = sentUrls().filter((url) => url !== '/after');
      // The '/start' is the order from before the gap. A late order that was sent after all would
      // stand behind the stop.
      expect(arrived.slice(-3)).toEqual(['/start', '/user/ping', '/stop']);
    },
  );

  test.each([
    ['has arrived', () => machine.tell({ transactionId: machine.requests.at(-1)!.reqId, code: 0 })],
    ['is lost with its socket', () => machine.dropAll()],
  ])('a stop of a lost connection counts as under way until it %s', async (_, pass) => {
    const { connector, events } = createConnector();
    await connector.connect();
    // Neither the stop nor a ping is answered, so the machine gives no sign that the stop has
    // arrived.
    machine.answers['/stop'] = machine.answers['/user/ping'] = () => null;
    const stop = connector.request({ url: '/stop', method: 'post' }).catch(({ code }) => code);
    connector.disconnect(DisconnectReason.HeartbeatTimeout);
    // The caller learns of the end at once, and the connector counts as disconnected. The stop may
    // still reach the machine, so it remains due.
    expect([await stop, connector.isConnected, isStopDue(HOST)]).toEqual(['disconnected', false, true]);
    // A ping follows the stop over the same socket, so its answer proves that the stop has arrived
    // before it. The first row answers this ping, as it is the last request.
    await vi.waitFor(() => expect(sentUrls().at(-1)).toBe('/user/ping'));
    pass();
    await vi.waitFor(() => expect([isStopDue(HOST), machine.openSockets]).toEqual([false, 0]));
    // The socket outlives the connection for a while, but this brings no further events.
    expect(events).toEqual(['connected', 'disconnected', `closed ${DROP_CLOSE_CODE}`]);
  });

  test('a file waits for orders that a lost connection may still bring, but ends with its own connection', async () => {
    // This requester plays a lost connection. Its frames go nowhere, so the change it has sent
    // stays without an answer and still counts as possibly on its way after close.
    const last = new SocketRequester();
    const context = { ip: HOST, isOpen: true, sendFrame() {} } as never;
    last.sendRequest(context, {}, { url: '/v1/filetransfer/upload', method: 'PUT' }).catch(() => {});
    void last.deliverChanges(context);
    last.close();
    const send = async () => {
      const { connector } = createConnector();
      await connector.connect();
      const sent = connector.request({ upload: true }, { data: new Uint8Array(9) });
      await sleep(200);
      // After 200 ms the last requests are still those of connecting, so the file has not been
      // begun.
      expect(sentUrls().slice(-2)).toEqual(['/user/parity', '/device/machineInfo']);
      return { connector, sent };
    };
    const { connector, sent: unsent } = await send();
    // The changes of the other connection are still open at this point. The file's wait has to end
    // because its own connection does.
    connector.disconnect(DisconnectReason.HeartbeatTimeout);
    await expect(unsent).rejects.toMatchObject({ code: 'COMMON_DISCONNECTED' });
    await vi.waitFor(() => expect(machine.openSockets).toBe(0));
    const { sent } = await send();
    // Once the old changes are forgotten, nothing holds the file back any longer, and its nine
    // bytes arrive.
    last.forgetChanges();
    await sent;
    expect(machine.uploaded).toHaveLength(9);
  });

  test('orders are sent in their order once the machine has answered, and before their stops', async () => {
    const connector = await fallSilent();
    const answerPing = holdPing();
    const first = order(connector, '/first');
    // A question shows that the machine is alive, but is not one of the orders.
    await connector.request({ url: '/question' });
    const second = order(connector, '/second');
    answerPing();
    await Promise.all([first, second]);
    // Both are given at the same moment. The order must not fall behind its stop, or the machine
    // would begin after it was stopped.
    await Promise.all([order(connector), connector.request({ url: '/stop', method: 'post' })]);
    // One ping serves both orders that wait. The question overtakes them, since only orders are
    // held back.
    const expected = ['/user/ping', '/question', '/first', '/second', '/start', '/stop'];
    expect(sentUrls().slice(-6)).toEqual(expected);
  });
});
