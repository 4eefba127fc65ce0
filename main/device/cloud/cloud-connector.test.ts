/*
 * Checks how a request to a machine is wrapped for the cloud and which answer settles it. Answers
 * come by two ways: as the result of the HTTP call, set on `cloud.requestDevice`, or as the
 * machine's own message, fed in with `say`. Requests with `mqtt: true` wait for the message, the
 * others take the HTTP result. Time is faked, so timeouts pass only when a test advances the
 * clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import type { DeviceItem } from '../list/device-item';
import { createCloudConnector } from './cloud-connector';
import { buildDeviceRequest } from './device-request-envelope';
import { createFakeAccount } from './fake-broker';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// The cases cover a path that gets the prefix, one that has it already, and an empty request,
// which falls back to GET and id 1.
test.each([
  [{ reqId: 5, url: '/device/info', method: 'get', params: { a: 1 } }, '/v1/device/info', 'GET', 5],
  [{ url: '/v1/x', method: 'Put' }, '/v1/x', 'PUT', 1],
  [{}, '/v1', 'GET', 1],
])('%o goes to %s', (request, path, method, transactionId) => {
  const params = (request as { params?: object }).params ?? {};
  expect(buildDeviceRequest('7', request)).toEqual({
    transactionId,
    method,
    deviceID: '7',
    path,
    params,
    data: {},
  });
});

async function createConnector() {
  const { account, cloud } = createFakeAccount();
  const connector = createCloudConnector({ id: '7' } as DeviceItem, account, { send: vi.fn() });
  // Reads the envelope of a sent request, by default the latest, because a reply must repeat its
  // transaction id.
  const sentId = (call = -1) =>
    (cloud.requestDevice.mock.calls as unknown[][]).at(call)![0] as { transactionId: number };
  const say = (message: object) => connector.handleMessage({ type: 'response', ...message });
  return { connector, cloud, sentId, say };
}

test('a request that asks for the machine’s own message takes only the one with its id', async () => {
  const { connector, sentId, say } = await createConnector();
  const first = connector.request({ url: '/first', mqtt: true });
  const second = connector.request({ url: '/second', mqtt: true });
  // Lets the pending promise steps run, so that both requests have reached the cloud before their
  // ids are read.
  await vi.advanceTimersByTimeAsync(0);
  const [a, b] = [sentId(0), sentId(1)];
  // The replies come in reverse order with a foreign id between them, so matching by order of
  // arrival would fail.
  say({ transactionId: b.transactionId, code: 0, data: 'second' });
  say({ transactionId: 99_999, code: 0, data: 'somebody else’s' });
  say({ transactionId: a.transactionId, code: 5, message: 'busy' });
  await expect(second).resolves.toBe('second');
  await expect(first).rejects.toMatchObject({ code: 5 });
});

test('the machine tells its address though the cloud only confirms the delivery of the question', async () => {
  const { connector, cloud, sentId, say } = await createConnector();
  // This result has no data, so the address can come only from the message below.
  cloud.requestDevice.mockResolvedValue({ code: 0, data: null });
  const info = connector.getInfo();
  await vi.advanceTimersByTimeAsync(0);
  const { transactionId } = sentId();
  say({ transactionId, code: 0, data: { ip: { 'wlan0-ip': '10.0.0.9' } } });
  await expect(info).resolves.toMatchObject({ ip: '10.0.0.9' });
});

test('an acknowledgement counts as the reply only when no other reply follows', async () => {
  const { connector, sentId, say } = await createConnector();
  const replies: unknown[] = [];
  const send = async (reply?: object, sleepSeconds = 0) => {
    void connector.request({ url: '/x', mqtt: true }).then((data) => replies.push(data));
    await vi.advanceTimersByTimeAsync(0);
    const { transactionId } = sentId();
    // Code 0 without data is the mere acknowledgement; the request must stay open for a fuller
    // reply.
    say({ transactionId, code: 0 });
    // The phone sleeps between the two messages. The late reply must still win over the
    // acknowledgement, although more time has gone by than the wait allows.
    if (sleepSeconds) sleepPhone(sleepSeconds);
    if (reply) say({ transactionId, ...reply });
    await vi.advanceTimersByTimeAsync(1000);
  };
  await send({ code: 0, data: 'done' });
  await send({ code: 0, data: 'slept' }, 12);
  await send();
  // The third request got nothing after its acknowledgement, so it resolved with an empty object
  // within the 1000 ms.
  expect(replies).toEqual(['done', 'slept', {}]);
  expect(vi.getTimerCount()).toBe(0);
});

test('a refusal counts although it comes a moment after the acknowledgement', async () => {
  const { connector, sentId, say } = await createConnector();
  // The expectation is attached before the clock moves, as a rejection without a handler would be
  // reported as unhandled.
  const outcome = expect(connector.request({ url: '/x', mqtt: true })).rejects.toMatchObject({ code: 503 });
  await vi.advanceTimersByTimeAsync(0);
  const { transactionId } = sentId();
  say({ transactionId, code: 0 });
  // At 800 ms the wait after an acknowledgement must still be running, while the test above needs
  // it over by 1000 ms.
  await vi.advanceTimersByTimeAsync(800);
  say({ transactionId, code: 503, message: 'busy' });
  await outcome;
});

// In the first two cases nothing usable arrives and the timeout of 1000 ms ends the request. In
// the last two the cloud's code or the network error comes through instead.
test.each([
  ['the machine does not answer', { code: 0 }, { code: 'timeout' }],
  ['something else answers in the cloud’s place', { error: 'too many requests' }, { code: 'timeout' }],
  ['the cloud does not pass it on', { code: 30_001, message: 'device offline' }, { code: 30_001 }],
  ['the cloud is out of reach', new Error('no network'), { message: 'no network' }],
])('a request fails when %s', async (_, result, failure) => {
  const { connector, cloud } = await createConnector();
  cloud.requestDevice.mockImplementation(async () => {
    if (result instanceof Error) throw result;
    return result;
  });
  const outcome = expect(
    connector.request({ url: '/stop', mqtt: true, timeout: 1000 }),
  ).rejects.toMatchObject(failure);
  await vi.advanceTimersByTimeAsync(1000);
  await outcome;
  expect(vi.getTimerCount()).toBe(0);
});

// A code inside `data`, or beside a transaction id, is the machine's own refusal. A bare 504 is
// the cloud's, so it appears only as the `cause`: the order may have reached the machine.
test.each([
  ['the machine', { code: 0, data: { code: 5 } }, { code: 5 }],
  ['the machine in its own words', { code: 5, transactionId: 1 }, { code: 5 }],
  ['only the cloud, and may still be carried out', { code: 504 }, { cause: { code: 504 } }],
])('an order is refused by %s', async (_, result, failure) => {
  const { connector, cloud } = await createConnector();
  cloud.requestDevice.mockResolvedValue(result);
  await expect(connector.request({ url: '/start', does: 'make' })).rejects.toMatchObject(failure);
});

// With a code inside `data`, the inner `data` is the result; without one, `data` itself is.
test.each([
  ['the machine’s reply', { code: 0, data: { code: 0, data: { power: 5 } } }, { power: 5 }],
  ['the cloud’s own', { code: 0, data: { attribute: 1 } }, { attribute: 1 }],
])('other requests take %s from the cloud’s answer', async (_, result, data) => {
  const { connector, cloud } = await createConnector();
  cloud.requestDevice.mockResolvedValue(result);
  await expect(connector.request({ url: '/x' })).resolves.toEqual(data);
  for (const strange of ['<html>', {}]) {
    cloud.requestDevice.mockResolvedValue(strange);
    await expect(connector.request({ url: '/x' })).rejects.toThrow('no reply');
  }
});
