/*
 * Runs the real user manager and module bridge against a fake cloud and a fake phone. The spies
 * answer from shared variables that a test may change: the cloud's answer is looked up by the
 * token in the request header, and the phone hands out a token and counts reports of expiry.
 * Direct writes to localStorage play another web view or an earlier start of the app. The exported
 * userManager is shared by the tests, so it is signed out after each one, while a new UserManager
 * plays an app that starts again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { HttpClient } from '@/common/http-client';
import { QoApi } from '@/main/services/facade';
import { getRequest } from '../http/service-clients';
import { ModuleBridge } from './module-bridge';
import './publish';
import { UserManager, userManager } from './user-manager';

const anna = { uuid: 'anna', email: 'anna@orvel.test' };
const ben = { uuid: 'ben', email: 'ben@orvel.test' };
const EXPIRED = { code: 20101 };

const phone = { token: '', reports: 0 };
/** What the cloud answers for each token. A test may hold back an answer. */
let answers: Record<string, unknown>;
const sent: unknown[] = [];

beforeEach(() => {
  localStorage.clear();
  Object.assign(phone, { token: '', reports: 0 });
  sent.length = 0;
  answers = { A: { code: 0, data: anna }, A2: { code: 0, data: anna }, B: { code: 0, data: ben } };
  vi.spyOn(HttpClient.prototype, 'send').mockImplementation(async ({ headers }) => {
    const token = String(headers?.utoken);
    sent.push(token);
    // Awaiting the entry lets a test put a promise there, which keeps the request open until it
    // settles.
    return { data: await answers[token] } as never;
  });
  vi.spyOn(QoApi.kwsAppConfigService, 'getUToken').mockImplementation(async () => phone.token);
  vi.spyOn(QoApi.kwsAppConfigService, 'notifyUTokenExpired').mockImplementation(async () => phone.reports++);
});

// The manager's memory of the login last left survives this, as it isn't kept in localStorage. A
// test in which a token of the phone is to be adopted therefore needs another one than the test
// before ended with.
afterEach(() => {
  userManager.logout();
  vi.restoreAllMocks();
});

function holdBack(token: string) {
  // A promise's executor runs at once, so resolve is set before it is returned.
  let resolve!: (answer: unknown) => void;
  answers[token] = new Promise((settle) => {
    resolve = settle;
  });
  return { resolve };
}
const callCloud = () => getRequest('device')({ url: '/any' });

test('a new token brings its own user, who is another one or the same', async () => {
  userManager.updateUToken('A');
  await vi.waitFor(() => expect(userManager.userId.value).toBe('anna'));
  for (const [token, user] of Object.entries({ A2: anna, B: ben })) {
    const answer = holdBack(token);
    userManager.updateUToken(token);
    // Until the record arrives the user is unknown, but the user id stays that of the last user.
    // This holds for A2, which is anna's again, and for B, which turns out to be ben's.
    expect([userManager.getUserInfo(), userManager.userId.value]).toEqual([undefined, 'anna']);
    answer.resolve({ code: 0, data: user });
    await vi.waitFor(() => expect(userManager.getUserInfo()).toEqual(user));
  }
  // The second manager has no state of its own yet, so it can know ben only from localStorage.
  expect([userManager.userId.value, new UserManager().getUserInfo()]).toEqual(['ben', ben]);
});

test.each([{ code: 0, data: anna }, EXPIRED])(
  'a late answer of %o for the last user is not used for the next one',
  async (late) => {
    const answer = holdBack('A');
    userManager.updateUToken('A');
    const asked = userManager.requestUserInfo();
    const called = callCloud();
    userManager.updateUToken('B');
    await vi.waitFor(() => expect(userManager.userId.value).toBe('ben'));
    answer.resolve(late);
    await expect(called).rejects.toThrow();
    // askForUser drops an answer whose token is no longer the current one. Otherwise EXPIRED would
    // make requestUserInfo sign ben out.
    expect(await asked).toBeUndefined();
    expect([userManager.token, userManager.getUserInfo(), phone.reports]).toEqual(['B', ben, 0]);
  },
);

test('without a login the phone is asked, never the cloud', async () => {
  await expect(callCloud()).rejects.toThrow('nobody is signed in');
  expect(sent).toEqual([]);
  phone.token = 'A';
  await callCloud();
  expect(userManager.token).toBe('A');
});

test.each([
  ['here', 'A', () => userManager.logout()],
  ['in another web view', 'B', () => localStorage.removeItem('uToken')],
])('who signs out %s is not signed in again by the phone’s old login', async (_, token, signOut) => {
  phone.token = token;
  userManager.updateUToken(token);
  signOut();
  // Either way the manager remembers the old token as left, in the second case only once the next
  // read finds the storage empty. So hasLeft turns down the same token from the phone.
  await expect(callCloud()).rejects.toThrow('nobody is signed in');
});

test('only a record that names the user is taken for one', async () => {
  vi.useFakeTimers();
  localStorage.setItem('userInfo', '{"email":"anna@orvel.test"}');
  localStorage.setItem('uToken', 'A');
  answers.A = { code: 0, data: { uuid: null } };
  // This read finds the token and thereby starts the search for its user, as setItem raises no
  // storage event in its own window.
  expect(userManager.getUserInfo()).toBeUndefined();
  await vi.advanceTimersByTimeAsync(100);
  answers.A = { code: 0, data: anna };
  // A null uuid makes no record, so identify asks again after a wait based on 2000 ms, which this
  // step has to cover.
  await vi.advanceTimersByTimeAsync(3000);
  vi.useRealTimers();
  expect(userManager.userId.value).toBe('anna');
});

test('an account service that keeps silent delays the start by only a few seconds', async () => {
  // The real send has to run here, since the request's own timeout is part of the test.
  vi.restoreAllMocks();
  vi.useFakeTimers();
  const silent: typeof fetch = (_, request) =>
    new Promise((_, reject) => request!.signal!.addEventListener('abort', reject));
  vi.spyOn(globalThis, 'fetch').mockImplementation(silent);
  localStorage.setItem('userInfo', JSON.stringify(anna));
  localStorage.setItem('uToken', 'A');
  const confirmed = vi.fn();
  void userManager.confirmUser().then(confirmed);
  // Just past the 3000 ms that confirmUser waits when a user id is known. It then returns the
  // stored record.
  await vi.advanceTimersByTimeAsync(3100);
  expect(confirmed).toHaveBeenCalledWith(anna);
  // The request itself must end as well, as later callers would share it.
  await vi.advanceTimersByTimeAsync(30_000);
  vi.useRealTimers();
});

test('a renewed login counts as the same user’s while the cloud does not tell whose it is', async () => {
  userManager.updateUToken('A');
  await vi.waitFor(() => expect(userManager.userId.value).toBe('anna'));
  // A string body has no code, so it neither names a user nor ends the login.
  answers.A2 = '<html>Bad gateway</html>';
  userManager.updateUToken('A2');
  expect(await userManager.confirmUserId()).toBe('anna');
  // This also holds after a new start of the app, but not after signing out.
  expect(await new UserManager().confirmUserId()).toBe('anna');
  userManager.logout();
  localStorage.setItem('uToken', 'A2');
  // Signing out has emptied the stored last user id, so the same token now leads to nobody.
  expect(await new UserManager().confirmUserId()).toBeUndefined();
});

test('a new login after one that was removed elsewhere does not count as the last user’s', async () => {
  userManager.updateUToken('A');
  await vi.waitFor(() => expect(userManager.userId.value).toBe('anna'));
  answers.A2 = answers.B = '<html>Bad gateway</html>';
  userManager.updateUToken('A2');
  localStorage.removeItem('uToken');
  // updateUToken reads the storage first and finds the token gone, which clears the user id before
  // it is noted as the last one. Otherwise B would pass for anna's.
  userManager.updateUToken('B');
  expect(await userManager.confirmUserId()).toBeUndefined();
});

test('a login that the user has left is not used again, though the web view has forgotten that', async () => {
  const restart = (token: string) => {
    localStorage.setItem('uToken', token);
    const app = new UserManager();
    app.dropLeftLogin();
    return app.token;
  };
  userManager.updateUToken('A');
  userManager.logout();
  expect(restart('A')).toBe('');
  userManager.updateUToken('B');
  expect([restart('A'), restart('B')]).toEqual(['', 'B']);
  // The user may sign in again with the same login.
  userManager.updateUToken('A');
  // Going from B to A notes B as left and strikes out A, so both results are reversed.
  expect([restart('A'), restart('B')]).toEqual(['A', '']);
  // Different logins of one user may have the same ending.
  for (const token of ['1 of anna.smith', '2 of anna.smith']) userManager.updateUToken(token);
  // Only the last 12 characters are noted, "f anna.smith" for both, so the ending of the login
  // being entered must be kept out of the notes.
  expect(restart('2 of anna.smith')).not.toBe('');
});

test('a new user whose token another web view stores beside the last user’s record does not pass for that one', async () => {
  userManager.updateUToken('A');
  await vi.waitFor(() => expect(userManager.getUserInfo()).toEqual(anna));
  localStorage.setItem('uToken', 'B');
  // The browser sends this event only to other windows, so the test raises it itself. The listener
  // comes from importing './publish'.
  dispatchEvent(new StorageEvent('storage'));
  await vi.waitFor(() => expect(userManager.userId.value).toBe('ben'));
});

test('a damaged note of earlier logins does not prevent a login', () => {
  localStorage.setItem('LEFTLOGINS', 'null');
  userManager.updateUToken('A');
  expect(userManager.token).toBe('A');
});

test.each([null, 0, {}])('%o does not count as a login of the phone', async (token) => {
  phone.token = token as never;
  expect(await ModuleBridge.requireUToken()).toBe('');
});

test('the sign-in page of a network does not count as an answer of the cloud', async () => {
  userManager.updateUToken('A');
  answers.A = '<html>Welcome to our Wi-Fi</html>';
  await expect(callCloud()).rejects.toThrow();
});

test('the end of each login is reported once', async () => {
  for (const token of ['A', 'B']) {
    userManager.updateUToken(token);
    answers[token] = EXPIRED;
    for (let refusal = 0; refusal < 3; refusal++) await ModuleBridge.handleUTokenExpired();
  }
  // The phone has no newer token, so the first refusal of each login is reported and the next two
  // are skipped: 1 + 1.
  expect(phone.reports).toBe(2);
});

test('a phone that offers an expired login again is told again that it has expired', async () => {
  phone.token = 'A';
  for (const token of ['A', 'B']) {
    userManager.updateUToken(token);
    for (let refusal = 0; refusal < 3; refusal++) await ModuleBridge.handleUTokenExpired();
  }
  // A is reported at its first refusal. At B's first refusal the phone's A is adopted and the note
  // of the last report is cleared, so the second refusal reports A again and the third is skipped.
  expect([userManager.token, phone.reports]).toEqual(['A', 2]);
});

test('the phone’s late answer about an expired login does not replace a newer one', async () => {
  userManager.updateUToken('A');
  phone.token = 'A2';
  const asked = ModuleBridge.handleUTokenExpired();
  // B arrives while the bridge still waits for the phone. It then sees that the token is no longer
  // A, and ignores A2.
  userManager.updateUToken('B');
  await asked;
  expect(userManager.token).toBe('B');
});
