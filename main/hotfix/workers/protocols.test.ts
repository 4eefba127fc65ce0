/*
 * Checks both message protocols from client to worker and back on one thread: `workerHere` gives
 * the worker code one end of a message channel and the client the other. Each test makes its own
 * client, whose factory starts a worker when a call needs one, and stops it at the end. Counters
 * in two of the factories show how often workers are started or ended.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { PortReplyWorkerRpc } from './port-reply-rpc';
import { ReqIdWorkerRpc, replyingWith } from './req-id-rpc';
import { workerHere } from './testing';
import { PortReplyClient, ReqIdClient } from './worker-client';
import { handingOver } from './worker-scope';

const operations = {
  add: async (a: number, b: number) => a + b,
  fill(length: number) {
    const bytes = new Uint8Array(length).fill(7);
    // Views the same memory as the result, so once the buffer is moved, the length seen here drops
    // from 3 to 0.
    kept = bytes;
    return handingOver({ bytes }, [bytes.buffer]);
  },
  fail() {
    throw new Error('no such picture');
  },
  hang: () => new Promise<void>(() => {}),
};
let kept: Uint8Array;

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a port-reply worker answers on the request’s port, and failures with silence', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  let started = 0;
  const client = new PortReplyClient<typeof operations>(() => {
    started++;
    return workerHere((scope) => new PortReplyWorkerRpc(operations, scope));
  });
  expect(await Promise.all([client.call('add', [1, 2]), client.call('add', [3, 4])])).toEqual([3, 7]);
  expect((await client.call('fill', [3])).bytes).toEqual(new Uint8Array([7, 7, 7]));
  expect(kept.length, 'the buffer was handed over').toBe(0);
  expect(started).toBe(1);
  // None of these gets an answer, so each costs a worker: `fail` throws, `hang` never settles, and
  // `constructor` is inherited, not the table's own. With the first worker that makes 1 + 3 = 4
  // starts.
  for (const type of ['fail', 'hang', 'constructor'] as const) {
    const call = client.call(type as 'hang', [], { timeoutMs: 20 });
    // Queued before the first call has failed, to show that a timeout doesn't block the calls
    // behind it.
    const next = client.call('add', [1, 1]);
    await expect(call).rejects.toMatchObject({ isTimeout: true });
    expect(await next, 'a new worker goes on').toBe(2);
  }
  expect(started).toBe(4);
  client.stop();
});

test('a request-id worker answers by id, and failures with a notice', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const table = {
    double: async (value: number) => 2 * value,
    fail: (text: string) => {
      throw new Error(text);
    },
    odd: () => {
      // A function can't be cloned into a message, so the notice falls back to `String(error)`,
      // which gives "[object Object]".
      throw { callback: () => {} };
    },
  };
  const client = new ReqIdClient<typeof table>(() =>
    workerHere((scope) => {
      const rpc = new ReqIdWorkerRpc(scope);
      rpc.setup(replyingWith(rpc, table));
    }),
  );
  const [first, failed, odd, last] = await Promise.allSettled([
    client.call('double', 2),
    client.call('fail', 'no such drawing'),
    client.call('odd', undefined as never),
    client.call('double', 4),
  ]);
  expect([first, last]).toMatchObject([{ value: 4 }, { value: 8 }]);
  expect(failed).toMatchObject({ reason: { message: 'no such drawing' } });
  expect(odd).toMatchObject({ reason: { message: '[object Object]' } });
  expect(logged).toHaveBeenCalledWith('=> worker process error', expect.any(Error));
  client.stop();
});

test('stopping fails what is under way and what waits, and the next call works', async () => {
  const client = new PortReplyClient<typeof operations>(() =>
    workerHere((scope) => new PortReplyWorkerRpc(operations, scope)),
  );
  const calls = [client.call('hang', []), client.call('add', [1, 1])];
  await Promise.resolve();
  // A call under way is rejected through `fail`; one that still waits finds the `stops` count
  // changed when its turn comes.
  client.stop();
  for (const call of calls) await expect(call).rejects.toThrow('stopped');
  expect(await client.call('add', [2, 2])).toBe(4);
  client.stop();
});

test('a worker that has nothing to do is ended, and started again when it is needed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let [started, ended] = [0, 0];
  const client = new PortReplyClient<typeof operations>(() => {
    started++;
    const worker = workerHere((scope) => new PortReplyWorkerRpc(operations, scope));
    // Taken out first, because `Object.assign` replaces the method on the same object and the new
    // one would otherwise call itself.
    const { terminate } = worker;
    return Object.assign(worker, {
      terminate() {
        ended++;
        terminate();
      },
    });
  });
  await client.call('add', [1, 1]);
  vi.advanceTimersByTime(29_000);
  // Restarts the idle time of 30 s, so the worker still runs 58 s after the first call. One more
  // second makes 29 + 1 = 30.
  await client.call('add', [1, 1]);
  vi.advanceTimersByTime(29_000);
  expect([started, ended]).toEqual([1, 0]);
  vi.advanceTimersByTime(1000);
  expect(ended).toBe(1);
  await client.call('add', [1, 1]);
  expect(started).toBe(2);
  client.stop();
});
