/*
 * Checks how notices travel to the native side and when a need to home is worth one. `client`
 * collects what arrives directly and `relay` what goes through the hub, so a test can tell which
 * way was taken. The routes and the registries are state of the module, so each test works with
 * its own freshly loaded copy.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import * as z from 'zod';
import type { BridgeNotification } from './notifications';

type Core = typeof import('./notifications');

let core: Core;
let client: BridgeNotification[];
let relay: unknown[];

beforeEach(async () => {
  // Without this, routes set by one test would still be there in the next, and the test of the
  // early notice needs a module without any.
  vi.resetModules();
  core = await import('./notifications');
  client = [];
  relay = [];
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  return () => vi.restoreAllMocks();
});

const request = async (sent: unknown) => {
  relay.push(sent);
};

test('every push arrives once and in order, states and events alike', () => {
  core.setNotificationRoutes({
    // `push` returns a number and not a promise, so there is nothing to wait for and the
    // publishers return undefined.
    client: () => ({ [core.BRIDGE_NOTIFY_METHOD]: (notice) => client.push(notice) }),
    request,
  });
  const declare = { domain: 'gv', description: '' };
  const status = core.defineState({ ...declare, name: 'status', payload: z.string() });
  const lidClosed = core.defineEvent({
    ...declare,
    name: 'lidClosed',
    payload: z.object({ id: z.string() }),
  });
  status('IDLE');
  lidClosed({ id: 'a' });
  // An unchanged state is sent again; nothing filters repeated values.
  status('IDLE');
  // A payload that does not fit is worth a warning, but the native side must not miss it.
  status(7 as never);

  expect(client).toEqual([
    { kind: 'state', name: 'status', payload: 'IDLE' },
    { kind: 'event', name: 'lidClosed', payload: { id: 'a' } },
    { kind: 'state', name: 'status', payload: 'IDLE' },
    { kind: 'state', name: 'status', payload: 7 },
  ]);
  expect(relay).toEqual([]);
  // Only the payload 7 fails its schema, so there is one warning for four notices.
  expect(console.warn).toHaveBeenCalledOnce();
  // Events and states share one set of names, so an event can't take the name of a state.
  expect(() => core.defineEvent({ ...declare, name: 'status', payload: z.any() })).toThrow('duplicate');
});

test.each<[string, () => unknown]>([
  ['there is no client', () => undefined],
  ['the client lacks the method', () => ({})],
  [
    'the client throws',
    () => ({
      [core.BRIDGE_NOTIFY_METHOD]() {
        throw new Error('gone');
      },
    }),
  ],
])('the hub takes the notice when %s', async (_, getClient) => {
  // When the client throws, the error is logged and the same notice goes on to the hub. In the
  // other two cases the client is passed over without an error.
  core.setNotificationRoutes({ client: getClient as never, request });
  await core.pushBridgeNotification('event', 'x', 1);
  expect(relay).toEqual([
    {
      service: 'kwsExtService',
      method: core.BRIDGE_NOTIFY_METHOD,
      params: [{ kind: 'event', name: 'x', payload: 1 }],
    },
  ]);
});

test('a notice that no client accepts does not fail', async () => {
  // Without a route the notice is dropped with a warning, and there is no promise to wait for.
  expect(core.pushBridgeNotification('event', 'early', 1)).toBeUndefined();
  core.setNotificationRoutes({ request: () => Promise.reject(new Error('closed')) });
  // The rejection is logged and turned into a normal end, so callers need not catch it.
  await expect(core.pushBridgeNotification('event', 'late', 1)).resolves.toBeUndefined();
});

test('the need to home is reported when it arises and when its reason becomes known', async () => {
  // Loaded here and not at the top, so that it declares its event in this test's copy of the
  // notifications module.
  const { needResetNotice, toNeedResetReason } = await import('./need-reset');
  const lid = toNeedResetReason('device.fennowmini.close_gap');
  const fine = { resetInterrupt: false };
  const unexplained = { resetInterrupt: true };
  const explained = { resetInterrupt: true, reason: lid };

  expect(toNeedResetReason('something else')).toBeUndefined();
  expect(needResetNotice(undefined, fine)).toBeUndefined();
  expect(needResetNotice(undefined, unexplained)).toEqual({ resetInterrupt: true });
  expect(needResetNotice(unexplained, explained)).toEqual(explained);
  // A reason that is no longer given is not news, as the interruption itself is already known.
  expect(needResetNotice(explained, unexplained)).toBeUndefined();
  expect(needResetNotice(explained, explained)).toBeUndefined();
  expect(needResetNotice(explained, fine)).toBeUndefined();
});
