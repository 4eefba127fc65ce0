/*
 * Checks which requests are given up when a stop needs a connection or when the link ends. The
 * machine never answers, so each request stays open until its signal is aborted, and the set of
 * open addresses shows what was chosen. Requests are handed to the client synchronously, so most
 * tests can look at that set right after asking.
 */
import { expect, test, vi } from 'vitest';
import { createAbortHandle } from '@/common/abort-handle';
import type { HttpClient, HttpRequest } from '@/common/http-client';
import type { ConnectorContext } from '../wire/connector-context';
import { HttpRequester } from './http-requester';

/** A machine that accepts every request but never answers. */
function createSilentMachine() {
  const sent: HttpRequest[] = [];
  const send = (request: HttpRequest) =>
    new Promise((_, reject) => {
      sent.push(request);
      request.signal!.addEventListener('abort', () => reject(new Error('canceled')));
    });
  const requester = new HttpRequester({ send } as unknown as HttpClient);
  const ask = (url: string, fields: object = {}) => {
    const record = { baseURL: 'http://10.0.0.2:8080', url, ...fields };
    // Cancelled requests reject by design, and without this catch they would count as unhandled
    // errors.
    requester.sendRequest({} as ConnectorContext, fields, record).catch(() => undefined);
  };
  // Sorted by time of sending. A request that is asked again appears as a new entry at the end.
  const open = () => sent.filter(({ signal }) => !signal!.aborted).map(({ url }) => url);
  return { ask, open, requester, sent };
}

const kinds = {
  question: {},
  command: { method: 'post' },
  update: { does: 'update' },
  stop: { isUrgent: true },
};

// Six requests fill the connections, and `ended` is the position of the one that has to go. In the
// first row that is 2, the oldest question, although a stop and a command are older. In the
// second, the GET at 0 is an update and therefore no question, so 1 goes.
test.each<[string, (keyof typeof kinds)[], ended: number]>([
  ['a question first', ['stop', 'command', 'question', 'command', 'question', 'stop'], 2],
  ['no update for a question', ['update', 'question', 'command', 'command', 'command', 'stop'], 1],
  ['then what has waited longest', ['stop', 'command', 'command', 'command', 'command', 'stop'], 1],
  ['an older stop last', ['stop', 'stop', 'stop', 'stop', 'stop', 'stop'], 0],
])('a stop that finds no free connection cancels another request: %s', (_, taken, ended) => {
  const { ask, open } = createSilentMachine();
  for (const [at, kind] of taken.entries()) ask(`/${at}`, kinds[kind]);
  ask('/last', kinds.stop);
  const left = taken.map((_, at) => `/${at}`).filter((url) => url !== `/${ended}`);
  expect(open()).toEqual([...left, '/last']);
});

test('a stop also cancels the requests that wait for a connection before it', () => {
  const { ask, open } = createSilentMachine();
  for (let at = 0; at < 9; at++) ask(`/${at}`);
  ask('/stop', kinds.stop);
  // Nine requests are open, and at most five may remain beside the stop, so the four oldest are
  // aborted.
  expect(open()).toEqual(['/4', '/5', '/6', '/7', '/8', '/stop']);
});

test('a question that was cancelled for a stop is asked again, unless its caller has given up', async () => {
  const { ask, open, requester } = createSilentMachine();
  const { signal, cancel } = createAbortHandle();
  ask('/state');
  ask('/left', { signal });
  for (let at = 0; at < 4; at++) ask(`/${at}`, kinds.stop);
  ask('/stop', kinds.stop);
  // '/stop' has displaced '/state', and this one displaces '/left', the only question still open.
  // Both happen before any repeat can start, as repeats run asynchronously.
  ask('/stop/again', kinds.stop);
  // The caller gives up after its question was displaced but before the repeat, so only '/state'
  // comes back.
  cancel();
  await vi.waitFor(() => expect(open()).toEqual(['/0', '/1', '/2', '/3', '/stop', '/stop/again', '/state']));
  requester.close();
  expect(open()).not.toContain('/state');
});

test('when a connection ends, its open questions and moves are cancelled, but no stop and no update', () => {
  const { ask, open, requester } = createSilentMachine();
  ask('/state');
  ask('/log', { timeout: 0 });
  ask('/photo', { timeout: 60_000 });
  ask('/accessory', { does: 'update' });
  ask('/head', { method: 'post', does: 'move' });
  // Here `does` finds no activity, and a POST is no question either, so the request survives the
  // close.
  ask('/head/stop', { method: 'post', does: () => undefined });
  ask('/stop', { isUrgent: true });
  ask('/firmware', { method: 'post', does: 'update' });
  requester.close();
  // Work that is asked for after the close is cancelled at once, so it is missing below.
  ask('/late', { method: 'post', does: 'make' });
  expect(open()).toEqual(['/log', '/photo', '/accessory', '/head/stop', '/stop', '/firmware']);
});

test('a request waits forever only if its timeout is 0', () => {
  const { ask, sent } = createSilentMachine();
  ask('/state');
  ask('/upload', { timeout: 0 });
  expect(sent.map(({ timeout }) => timeout)).toEqual([10_000, 0]);
});

test('a phone whose browser lacks URL.canParse reaches the machine, too', () => {
  vi.stubGlobal('URL', class extends URL {});
  // The subclass inherits `canParse` from the real `URL`, so it has to be hidden by a property of
  // its own.
  Object.assign(URL, { canParse: undefined });
  const { ask, open } = createSilentMachine();
  ask('/state');
  vi.unstubAllGlobals();
  expect(open()).toEqual(['/state']);
});
