/*
 * Checks how device tokens and sign keys are kept in storage, fetched from the cloud and uploaded
 * to it, and how a device host becomes an IP address. The tests run the real classes against a
 * storage made of a map and a cloud whose answers each test supplies. Opening another store or
 * client over the same storage plays a restart of the app, since only the stored items carry over.
 * Where expiry, patience or retries matter, the clock is faked, so that days or minutes pass at
 * once.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { HttpRequest } from '@/common/http-client';
import { DEVICE_DOMAIN } from '@/main/settings';
import { CloudTokens } from './cloud-tokens';
import { ConnectSignClient } from './connect-sign-client';
import type { DeviceCloud } from './device-cloud';
import { domain2ip } from './device-domain';
import { DeviceTokenStore } from './device-token-store';
import { withPatience } from './secure-storage';

afterEach(() => {
  // Without this, the faked clock of one test would stay in force for the next one.
  vi.useRealTimers();
});

/**
 * The map is exposed as `items`, so a test can plant or inspect entries behind the store's back.
 * `getItem` is a mock, which lets a test make a single read fail and leave the later ones intact.
 */
function createStorage() {
  const items = new Map<string, string>();
  return {
    items,
    getItem: vi.fn(async (key: string) => items.get(key) ?? null),
    setItem: async (key: string, value: string) => items.set(key, value),
    removeItem: async (key: string) => items.delete(key),
  };
}

/**
 * Wraps each answer as the body of an HTTP response. Because `send` is async and awaits the
 * answer, a throwing `answer` becomes a rejected request and a promise that never settles becomes
 * a silent cloud.
 */
function createCloud(answer: (request: HttpRequest) => unknown): DeviceCloud {
  const send = async (request: HttpRequest) => ({ data: await answer(request) });
  return { http: { send } as unknown as DeviceCloud['http'], getToken: () => 'u', getHost: () => 'http://c' };
}

test('tokens outlive the app, belong to one user, and go after 180 days without use', async () => {
  // Only the date is faked. Real timers keep running, and `vi.waitFor` below needs them.
  vi.useFakeTimers({ toFake: ['Date'] });
  const storage = createStorage();
  const openStore = () => new DeviceTokenStore(() => storage);
  const first = openStore();
  await first.save('ann', '1', 'token-1');
  await first.save('ann', '2', 'token-2');
  // An empty token must leave nothing behind: the last check of this test finds no entry for
  // machine 3.
  await first.save('ann', '3', '');
  expect(await openStore().getLocal('ann', '1')).toBe('token-1');
  expect(await openStore().getLocal('bob', '1')).toBeNull();

  const days = (count: number) => vi.setSystemTime(Date.now() + count * 24 * 3600 * 1000);
  days(100);
  const usedAt = Date.now();
  expect(await openStore().getLocal('ann', '1')).toBe('token-1');
  // The time of use may be written after the token has been handed out, so the test waits for it
  // before it moves the clock.
  await vi.waitFor(() => expect(storage.items.get('deviceTokenIndex:ann')).toContain(String(usedAt)));
  // Now 181 days have passed since both tokens were saved. Token 2 was never read and is over the
  // limit of 180, while token 1 was read on day 100 and so has been idle for 81 days only.
  days(81);
  const later = openStore();
  expect(await later.getLocal('ann', '2')).toBeNull();
  expect(await later.getLocal('ann', '1')).toBe('token-1');
  await later.remove('ann', '1');
  // One value is left, the emptied index. So the expired token 2 is gone from the storage as well,
  // not just hidden from the caller.
  expect([...storage.items.values()]).toEqual(['{}']);
});

test('a failing storage gives no token now, but again later', async () => {
  const storage = createStorage();
  const store = new DeviceTokenStore(() => storage);
  storage.items.set('deviceToken:ann:1', '{"t":"token-1"}');
  // Both failures are used up by the first lookup, so the second one reads the map again. A store
  // that remembered the failed lookup as "no token" would fail here.
  storage.getItem.mockRejectedValueOnce(new Error('index')).mockRejectedValueOnce(new Error('locked'));
  expect(await store.getLocal('ann', '1')).toBeNull();
  expect(await store.getLocal('ann', '1')).toBe('token-1');

  // A locked phone may answer that there is no token although there is one.
  storage.items.set('deviceToken:ann:2', '{"t":"token-2"}');
  storage.getItem.mockResolvedValueOnce(null);
  expect(await store.getLocal('ann', '2')).toBeNull();
  expect(await store.getLocal('ann', '2')).toBe('token-2');

  // Without any storage, the store still has to serve what was saved during its own lifetime.
  const inMemory = new DeviceTokenStore(() => undefined);
  await inMemory.save('ann', '1', 'token-2');
  expect(await inMemory.getLocal('ann', '1')).toBe('token-2');
});

test('a silent storage does not delay the connection for long', async () => {
  vi.useFakeTimers();
  const silent = () => new Promise<never>(() => {});
  const storage = withPatience({ getItem: silent, setItem: silent, removeItem: silent });
  const store = new DeviceTokenStore(() => storage);
  const answers: unknown[] = [];
  // The answers are collected instead of awaited, as awaiting a lookup that never ends would hang
  // the test.
  const ask = () => void store.getLocal('ann', '1').then((token) => answers.push(token));
  ask();
  await vi.advanceTimersByTimeAsync(4000);
  // The second lookup gets only 100 ms, against 4000 ms for the first. It passes only if the
  // patience is not spent anew on every lookup.
  ask();
  await vi.advanceTimersByTimeAsync(100);
  expect(answers).toEqual([null, null]);
});

test('the kept sign key serves only its owner', async () => {
  const storage = createStorage();
  let isOnline = true;
  const cloud = createCloud(() => {
    if (!isOnline) throw new Error('offline');
    return { code: 0, data: 'key-of-ann' };
  });
  const openClient = () => new ConnectSignClient(cloud, () => storage);
  expect(await openClient().wsSignIn('ann')).toBe('key-of-ann');
  isOnline = false;
  expect(await openClient().wsSignIn('ann')).toBe('key-of-ann');
  // The storage holds Ann's key at this point, but offline Bob must get nothing rather than her
  // key.
  expect(await openClient().wsSignIn('bob')).toBeUndefined();
});

test('a silent cloud holds up a user with a stored sign key for a second only', async () => {
  vi.useFakeTimers();
  let answer: () => unknown = () => ({ code: 0, data: 'key-of-ann' });
  const client = new ConnectSignClient(
    createCloud(() => answer()),
    () => createStorage(),
  );
  await client.wsSignIn('ann');
  // The cloud calls `answer` through an arrow function for each request, so this assignment also
  // changes the client that exists already.
  answer = () => new Promise(() => {});
  const key = client.wsSignIn('ann');
  await vi.advanceTimersByTimeAsync(1000);
  // `Promise.race` prefers the first entry that is already settled, so 'late' wins if the key is
  // still pending after the second.
  expect(await Promise.race([key, 'late'])).toBe('key-of-ann');
});

test('an empty answer does not replace the stored sign key', async () => {
  const storage = createStorage();
  let data: string | null = 'key-of-ann';
  const openClient = () =>
    new ConnectSignClient(
      createCloud(() => ({ code: 0, data })),
      () => storage,
    );
  await openClient().wsSignIn('ann');
  data = null;
  expect(await openClient().wsSignIn('ann')).toBe('key-of-ann');
  // The second lookup shows that the null of the first was not written over the stored key.
  expect(await openClient().wsSignIn('ann')).toBe('key-of-ann');
});

test('the cloud is asked by id, then by serial number', async () => {
  const asked: unknown[] = [];
  const tokens = new CloudTokens(
    createCloud(({ params }) => {
      asked.push(params);
      // Asked for id 1, the cloud names machine 9, so that token is refused and the serial number
      // is tried. That answer counts although its id differs too, and ' t ' is trimmed to 't'. The
      // last query shows that the text '9' matches the number 9.
      return {
        code: 0,
        data: params?.sn ? [{ deviceId: 9, permanentToken: ' t ' }] : [{ deviceId: 9, permanentToken: 'x' }],
      };
    }),
  );
  expect(await tokens.query({ deviceId: '1', sn: 'SN' })).toBe('t');
  expect(asked).toEqual([{ deviceId: '1' }, { sn: 'SN' }]);
  expect(await tokens.query({ deviceId: '9' })).toBe('x');
});

test('a newer upload takes over from an older one that still retries', async () => {
  vi.useFakeTimers();
  const sent: unknown[] = [];
  const tokens = new CloudTokens(
    createCloud(({ data }) => {
      const { permanentToken } = data as { permanentToken: string };
      sent.push(permanentToken);
      return { code: permanentToken === 'old' ? 500 : 0 };
    }),
  );
  const old = tokens.upload({ deviceId: '1', permanentToken: 'old' });
  // This is long enough for the first attempt to be sent and refused, so the old upload is waiting
  // for its retry when the new one starts.
  await vi.advanceTimersByTimeAsync(100);
  const fresh = tokens.upload({ deviceId: '1', permanentToken: 'new' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await Promise.all([old, fresh])).toEqual([false, true]);
  expect(sent).toEqual(['old', 'new']);
});

test('an upload that still retries ends with the login of its user', async () => {
  vi.useFakeTimers();
  let uploads = 0;
  // Counts the attempt and yields 500 each time, as the incremented count is never 0.
  const cloud = createCloud(() => ({ code: ++uploads && 500 }));
  const upload = new CloudTokens(cloud).upload({ deviceId: '1', permanentToken: 'key' });
  await vi.advanceTimersByTimeAsync(100);
  // A changed user token is how the upload notices another login. It then gives up with false
  // after its single attempt.
  cloud.getToken = () => 'of the next user';
  await vi.advanceTimersByTimeAsync(60_000);
  expect([await upload, uploads]).toEqual([false, 1]);
});

// Two hex digits make one part of the address: c0 is 192, a8 is 168, 01 is 1 and 05 is 5. Seven
// digits or a 'g' give null, and a plain address passes unchanged.
test.each([
  [`c0a80105.${DEVICE_DOMAIN}`, '192.168.1.5'],
  [`c0a8015.${DEVICE_DOMAIN}`, null],
  [`c0a8010g.${DEVICE_DOMAIN}`, null],
  ['10.0.0.1', '10.0.0.1'],
])('the address of %s is %s', (host, address) => {
  expect(domain2ip(host)).toBe(address);
});
