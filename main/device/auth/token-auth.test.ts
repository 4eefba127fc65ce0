/*
 * Runs TokenAuth against a scripted machine, token store, cloud and address check, and compares
 * how the connection attempt ends. The authenticate helper builds a new TokenAuth for every call,
 * lets the fake request answer the parity and button steps, and returns a failure as a value
 * beside the saved tokens, the session token and the mocks. The states announced meanwhile are
 * collected by a listener that is renewed around each test. The time of the last cloud recheck is
 * kept per device outside the instances, so it carries over from one call to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ConnectorContext } from '../wire/connector-context';
import { type AuthStateEvent, isAuthBlockedError, onAuthStateChange } from './auth-state';
import { TokenAuth } from './token-auth';

/**
 * The presence of `code` makes the fake request throw the reply instead of returning it. The text
 * 'timeout' stands for a wait that ended without an answer from the machine.
 */
const refusal = (code: number | string, data?: object) => ({ code, data });

let states: string[];
let stopListening: () => void;
beforeEach(() => {
  states = [];
  stopListening = onAuthStateChange(({ state }: AuthStateEvent) => states.push(state));
});
afterEach(() => stopListening());

interface Setup {
  parity: object;
  button?: object;
  /**
   * False stands for a background connection, which emits no states and never gets as far as the
   * button.
   */
  interactive?: boolean;
  /** The tokens that the store returns, one after another. */
  local?: (string | null)[];
  cloud?: string;
  deviceId?: string;
  /** The id of the expected machine in the account. */
  meant?: string;
  /** The user who is signed in when the machine has answered. */
  userAfter?: string;
  /** Whether the account service tells whose login it is. */
  isUserTold?: boolean;
  /** What the cloud reports about the machine's address. */
  address?: 'same' | 'other' | 'unknown';
  /** The serial number of the machine that answers at the address. */
  found?: string;
  /** The serial numbers that are heard in the network, one after another. */
  heard?: string[];
}

/**
 * Gives every call without a `deviceId` an id of its own. With a shared id, a recheck less than 60
 * seconds earlier would keep TokenAuth from asking the cloud again.
 */
let count = 0;

async function authenticate({
  parity,
  button,
  interactive = true,
  local = [null],
  cloud,
  deviceId,
  meant,
  userAfter = 'user',
  isUserTold = true,
  address = 'same',
  found,
  heard,
}: Setup) {
  let user = 'user';
  const upload = vi.fn(async () => true);
  const save = vi.fn(async () => {});
  const query = vi.fn(async () => cloud);
  const setSessionToken = vi.fn();
  const auth = new TokenAuth({
    getUserId: async () => (isUserTold ? user : undefined),
    getLastUserId: () => 'user',
    // The request accepts only 'key', so a run without a confirmed login gets through only with
    // the kept key.
    signIn: async () => (isUserTold ? 'key' : 'key of another'),
    findKeptKey: async () => 'key',
    tokenStore: { getLocal: async () => (local.length > 1 ? local.shift()! : local[0]!), save },
    cloudTokenApi: { query, upload },
    // Undefined leaves the decision to `interactiveAuth`: a waiting user goes on to the button,
    // while a background attempt treats the refusal as possibly another machine's.
    isStillAt: async () => (address === 'unknown' ? undefined : address === 'same'),
    // With nothing heard there is no serial number to compare, and the machine does not count as a
    // stranger.
    readSerialNumber: async () => (heard?.length ? heard.shift() : undefined),
    resolveDeviceIdentity: () => ({ deviceId: deviceId ?? `device-${++count}` }),
  });
  const request = async ({ url, data }: { url?: string; data?: unknown }) => {
    const reply = (url === '/user/parity' ? parity : button)!;
    if (url === '/user/parity') expect(data).toMatchObject({ userID: 'user', userKey: 'key' });
    // Takes effect after the sign-in but before the upload, where TokenAuth asks for the user id a
    // second time.
    user = userAfter;
    if ('code' in reply) throw reply;
    return reply;
  };
  // `context.device` takes precedence over the resolver. Without `meant` the identity has no
  // serial number, so the comparisons of serial numbers find no stranger.
  const device = meant && { deviceId: meant, sn: `SN of ${meant}` };
  const getInfo = async () => ({ snCode: found });
  const context = { ip: '10.0.0.1', device, interactiveAuth: interactive, request, getInfo, setSessionToken };
  const failure = await auth.authenticate(context as unknown as ConnectorContext).then(
    () => undefined,
    (error) => error,
  );
  // The third argument of `save` is the token. After an admission at parity the save is not
  // awaited, but it follows a single await of `getInfo` and is therefore recorded by now.
  const saved = save.mock.calls.map((call: unknown[]) => call[2]);
  return { auth, failure, saved, session: setSessionToken.mock.lastCall?.[0], query, upload };
}

const admitted = { sessionToken: 'session', token: 'new' };

test.each([
  { userAfter: 'user', uploads: 1 },
  { userAfter: 'another', uploads: 0 },
  { isUserTold: false, cloud: 'of another', uploads: 0 },
])("a key goes into its own user's account only: %o", async ({ uploads, ...login }) => {
  // The button path awaits the saving, so whether to upload is settled when this returns. In the
  // last row a cloud query would show up as a saved 'of another'.
  const { saved, upload } = await authenticate({ parity: refusal(406), button: admitted, ...login });
  expect([saved, upload.mock.calls.length]).toEqual([['new'], uploads]);
});

// A row lists only what differs from a failure without state, code, saved token or session;
// `blocked` also sets the expected code. For example, a 503 for 'old' with 'newer' in the cloud
// saves 'newer' and fails with the stale token error, which has no code, so no 'busy' is
// announced.
test.each<
  [string, Setup, { state?: string; blocked?: number; code?: number; saved?: string[]; session?: string }]
>([
  ['admitted at once', { parity: admitted }, { saved: ['new'], session: 'session' }],
  [
    'the button is pressed',
    { parity: refusal(406), button: admitted },
    { state: 'waiting,success', saved: ['new'], session: 'session' },
  ],
  [
    'the button is not pressed',
    { parity: refusal(406), button: refusal(410) },
    { state: 'waiting,timeout', blocked: 410 },
  ],
  [
    'no word from the machine',
    { parity: refusal(406), button: refusal('timeout') },
    { state: 'waiting,timeout', blocked: 410 },
  ],
  [
    'busy during the button',
    { parity: refusal(406), button: refusal(503) },
    { state: 'waiting,busy', blocked: 503 },
  ],
  [
    'no session after the button',
    { parity: refusal(406), button: refusal(511, { token: 'new' }) },
    { state: 'waiting,failed', code: 511, saved: ['new'] },
  ],
  [
    'another failure of the button',
    { parity: refusal(406), button: refusal(7) },
    { state: 'waiting,failed', code: 7 },
  ],
  ['occupied', { parity: refusal(409) }, { state: 'occupied', blocked: 409 }],
  ['busy', { parity: refusal(503) }, { state: 'busy', blocked: 503 }],
  [
    'busy, for an old key: another phone has got a new one',
    { parity: refusal(503), local: ['old'], cloud: 'newer' },
    { saved: ['newer'] },
  ],
  ['no session', { parity: refusal(511) }, { state: 'failed', code: 511 }],
  ['another failure', { parity: refusal(7) }, { code: 7 }],
  [
    'in the background: needs the button',
    { parity: refusal(406), interactive: false, local: ['old'], cloud: 'newer' },
    { blocked: 406 },
  ],
  ['in the background: occupied', { parity: refusal(409), interactive: false }, { blocked: 409 }],
  ['another machine has got its address', { parity: refusal(406), address: 'other' }, {}],
  ['so may one that is busy', { parity: refusal(503), interactive: false, address: 'unknown' }, {}],
  [
    'at its address in another network there is another machine',
    { parity: refusal(406), interactive: false, meant: 'at home', heard: ['SN of another'] },
    {},
  ],
  [
    'whose button nobody is asked to press',
    { parity: refusal(406), button: admitted, meant: 'at home', heard: ['SN of another'] },
    {},
  ],
  [
    'it is heard at its address',
    { parity: refusal(406), interactive: false, meant: 'at home', heard: ['SN of at home'] },
    { blocked: 406 },
  ],
  [
    'without the cloud the button is asked for all the same',
    { parity: refusal(406), button: admitted, address: 'unknown' },
    { state: 'waiting,success', saved: ['new'], session: 'session' },
  ],
  ['in the background: no session', { parity: refusal(511), interactive: false }, { code: 511 }],
])('%s', async (_, setup, { state = '', blocked, code = blocked, saved = [], session }) => {
  const result = await authenticate(setup);
  expect(states.join()).toBe(state);
  expect(result.failure?.code).toBe(code);
  expect(result.failure === undefined).toBe(session !== undefined);
  // Tells a blocking refusal from other errors that carry a code too, such as 511 or 7.
  expect(isAuthBlockedError(result.failure)).toBe(blocked !== undefined);
  expect(result).toMatchObject({ saved });
  expect(result.session).toBe(session);
});

// The resolver would answer 'switched off', while the context names 'burning'.
test('the token is asked for the machine that is meant, not for one that had its address before', async () => {
  const { query } = await authenticate({ parity: admitted, deviceId: 'switched off', meant: 'burning' });
  expect(query).toHaveBeenCalledWith({ deviceId: 'burning', sn: 'SN of burning' });
});

test('a key that another machine at the address has given is not saved for the machine that is meant', async () => {
  const setup = { parity: refusal(406), button: admitted, meant: 'switched off' };
  expect((await authenticate({ ...setup, found: 'SN of burning' })).saved).toEqual([]);
  // The serial number differs only in case, which still counts as the same machine.
  expect((await authenticate({ ...setup, found: 'sn of switched off' })).saved).toEqual(['new']);
});

test('another machine at an address is known as a stranger only as long as it answers there', async () => {
  // The attempt itself uses up the first entry and marks the address; each look then reads one
  // more. The third entry matches, which clears the mark.
  const heard = ['SN of another', 'SN of another', 'SN of at home'];
  const { auth } = await authenticate({ parity: refusal(406), meant: 'at home', heard });
  const look = () => auth.isKnownStranger('10.0.0.1', 'SN of at home');
  expect([await look(), await look()]).toEqual([true, false]);
});

test('a refused token is replaced without a prompt if there is a newer one', async () => {
  const parity = refusal(406);
  const button = admitted;
  const stale = /本地永久 Token 已失效/;

  // The first read supplies the token that is sent, the second finds 'newer' after the refusal, so
  // the cloud is not needed.
  const local = await authenticate({ parity, button, local: ['old', 'newer'] });
  expect(local.failure.message).toMatch(stale);

  const cloud = await authenticate({ parity, button, local: ['old'], cloud: 'newer', deviceId: 'same' });
  expect(cloud.failure.message).toMatch(stale);
  expect(cloud.saved).toEqual(['newer']);
  expect(states).toEqual([]);

  // The same device was rechecked just before, so 'newest' goes unnoticed and the button decides.
  const soonAgain = await authenticate({ parity, button, local: ['old'], cloud: 'newest', deviceId: 'same' });
  expect(soonAgain.query).not.toHaveBeenCalled();
  expect(soonAgain.failure).toBeUndefined();
  // These two states come from the last attempt alone, as the first two ended without a prompt.
  expect(states).toEqual(['waiting', 'success']);
});
