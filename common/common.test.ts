import { describe, expect, it, vi } from 'vitest';
import { crc16 } from './crc16';
import { failureText } from './failure-text';
import { HttpClient } from './http-client';
import { isSafePathPart, uuid } from './ids';
import { pageState } from './page-state';
import { AsyncQueue } from './queue';
import { backoff, createRestartableTimeout, singleFlight, sleep, withTimeout } from './timing';
import { compareVersion } from './versions';
import { hasWhole, replaceWhole } from './whole-file';

describe('compareVersion', () => {
  it.each([
    ['40.52.017.00.ht0', '40.52.018.00.ht0', -1],
    ['1.2', '1.2.0', 0],
    ['1.3.0', '1.2.10', 1],
    ['', '1.0', 0],
    ['1.x', '1.5', 0],
  ])('%s against %s is %i', (a, b, expected) => {
    expect(compareVersion(a, b)).toBe(expected);
  });
});

describe('AsyncQueue', () => {
  it('keeps to its concurrency and drains after the last task', async () => {
    const queue = new AsyncQueue(2);
    let running = 0;
    let most = 0;
    const task = async () => {
      most = Math.max(most, ++running);
      await sleep(1);
      running--;
    };
    for (let i = 0; i < 6; i++) void queue.pushAsync(task);
    await queue.drain();
    expect([most, running, queue.length]).toEqual([2, 0, 0]);
  });

  it('releases drain when killed, drops what waits and refuses more', async () => {
    const queue = new AsyncQueue(1);
    const second = vi.fn();
    void queue.pushAsync(() => sleep(5));
    void queue.pushAsync(second);
    const drained = queue.drain();
    queue.kill();
    await drained;
    await sleep(10);
    expect(second).not.toHaveBeenCalled();
    await expect(queue.pushAsync(second)).rejects.toThrow('Queue has been killed');
  });
});

describe('timing', () => {
  it('fails a late task with a marked error', async () => {
    const unanswered = new Promise(() => undefined);
    await expect(withTimeout(unanswered, 1)).rejects.toMatchObject({ isTimeout: true });
    await expect(withTimeout(unanswered, 1, '连接超时 20s')).rejects.toBe('连接超时 20s');
  });

  it.each([
    ['waits', 70_000, 500, 'answer'],
    ['waits', 500, 500, 'answer'],
    ['never comes', 70_000, 2000, 'late'],
  ])(
    'lets an answer that %s come first when a sleep ends %i ms behind the limit',
    async (_, late, delay, outcome) => {
      vi.useFakeTimers();
      const answer = sleep(10_000 + delay).then(() => 'answer');
      const ended = withTimeout(answer, 10_000, 'late').catch((error) => error);
      vi.setSystemTime(Date.now() + late);
      await vi.advanceTimersByTimeAsync(12_000);
      expect(await ended).toBe(outcome);
      vi.useRealTimers();
    },
  );

  it('fires a restarted time-out once, after the last start', () => {
    vi.useFakeTimers();
    const fired = vi.fn();
    const timeout = createRestartableTimeout(fired);
    for (let i = 0; i < 5; i++) {
      timeout.start(true);
      vi.advanceTimersByTime(1000);
    }
    expect(fired).not.toHaveBeenCalled();
    vi.advanceTimersByTime(2000);
    expect(fired).toHaveBeenCalledTimes(1);
    vi.useRealTimers();
  });

  it('shares one run among callers and starts anew afterwards', async () => {
    const run = vi.fn(() => sleep(1));
    const shared = singleFlight(run);
    await Promise.all([shared(), shared()]);
    await shared();
    expect(run).toHaveBeenCalledTimes(2);
  });

  it('backs off up to its cap', () => {
    expect([1, 2, 3, 9].map((n) => backoff(n, { base: 2000, cap: 5000 }))).toEqual([2000, 4000, 5000, 5000]);
  });
});

it('computes CRC-16/ARC', () => {
  expect(crc16(new TextEncoder().encode('123456789'))).toBe(0xbb3d);
});

it('a question that was given data gets its answer', async () => {
  const reply = await new HttpClient().send({ url: 'data:,{"code":0}', data: { id: 1 } });
  expect(reply.data).toEqual({ code: 0 });
});

it('a failed request keeps the login out of its error, which gets logged', async () => {
  const request = { url: 'no:address', headers: { utoken: 'secret' } };
  const error = await new HttpClient().send(request).catch((failure) => failure);
  expect(error).toMatchObject({ code: 'ERR_NETWORK' });
  expect(JSON.stringify(error)).not.toContain('secret');
});

it('makes ids and refuses path tricks', () => {
  expect(uuid()).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  expect(['T1-2', '', 'a.b'].every(isSafePathPart)).toBe(true);
  expect(['.', '../x', 'a/b', 'a\\b'].some(isSafePathPart)).toBe(false);
});

it.each([
  [new Error('lid is open'), 'lid is open'],
  [{ code: 7, message: 'busy' }, 'busy'],
  [{ code: 7, token: 'secret' }, '{"code":7,"token":"***"}'],
  ['busy', 'busy'],
  [undefined, 'undefined'],
])('the failure %o says %s', (failure, text) => {
  expect(failureText(failure)).toBe(text);
});

it('is one state for all copies of a module in the page', async () => {
  const copy = './page-state?copy';
  const other = await import(copy);
  const mine = pageState('test', () => ['mine']);
  expect(other.pageState('test', () => ['theirs'])).toBe(mine);
});

it.each([
  ['fails', async () => Promise.reject(new Error('no room'))],
  ['is refused', async () => false],
])('a file stays as it was when writing it anew %s', async (_, write) => {
  const removed: string[] = [];
  const files = { removeSync: async (path: string) => removed.push(path), rename: async () => true };
  await expect(replaceWhole(files, 'a.json', write)).rejects.toThrow();
  expect(removed).toEqual(['a.json.next']);
});

it('a document is found again when the app has ended while it was replaced, but half of a first one is not', async () => {
  const stored = new Map([
    ['a.json', '"old"'],
    ['half.json.next', '{"x":'],
  ]);
  let isOver = true;
  const files = {
    exists: async (path: string) => stored.has(path),
    read2JSON: async (path: string) => JSON.parse(stored.get(path)!),
    removeSync: async (path: string) => stored.delete(path),
    async rename(from: string, to: string) {
      if (isOver) throw new Error('the app has ended');
      stored.set(to, stored.get(from)!);
      stored.delete(from);
    },
  };
  await expect(replaceWhole(files, 'a.json', async (path) => stored.set(path, '"new"'))).rejects.toThrow();
  isOver = false;
  const found = ['a.json', 'b.json', 'half.json'].map((path) => hasWhole(files, path));
  expect(await Promise.all(found)).toEqual([true, false, false]);
  expect(Object.fromEntries(stored)).toEqual({ 'a.json': '"new"', 'half.json.next': '{"x":' });
});
