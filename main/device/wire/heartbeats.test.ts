/*
 * Runs both heartbeats against hand-made contexts on fake timers and judges them by whether they
 * call `disconnect`. Each test starts a heartbeat, moves the clock and then stops it. For the
 * background, `setInterval` is replaced by one that ticks once a minute, so only the heartbeat's
 * other timers can act in time.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep, TimeoutError, withTimeout } from '@/common/timing';
import type { ConnectorContext } from './connector-context';
import { RequestHeartbeat, SilenceHeartbeat } from './heartbeats';

beforeEach(() => {
  vi.useFakeTimers();
  return () => {
    // The stubs wrap the fake `setInterval`. If the real timers came back first, this would put
    // the fake one in place again.
    vi.unstubAllGlobals();
    vi.useRealTimers();
  };
});

test.each<[string, { isDead?: boolean; lastWord?: number; sleep?: number }, boolean]>([
  ['that is dead is given up within seconds', { isDead: true }, true],
  ['that dies right after a last message is given up, too', { isDead: true, lastWord: 4000 }, true],
  ['that answers stays', {}, false],
  ['that a waking phone does not reach yet stays', { isDead: true, sleep: 40 }, false],
])(
  'in the background, where the heart beats once a minute, a doubted channel %s',
  async (_, how, isGivenUp) => {
    // Kept in a local, because the stub would otherwise call itself.
    const { setInterval } = globalThis;
    vi.stubGlobal('setInterval', (run: () => void) => setInterval(run, 60_000));
    const answer = () => (how.isDead ? Promise.reject(new TimeoutError()) : Promise.resolve());
    const disconnect = vi.fn();
    // `doubt()` compares this only with its own earlier value, not with the clock, so 0 will do.
    const context = {
      heardAt: 0,
      logger: { log() {}, error() {} },
      request: () => withTimeout(new Promise((resolve) => setTimeout(resolve, 4000)).then(answer)),
      disconnect,
    };
    const heartbeat = new RequestHeartbeat();
    heartbeat.start(context as unknown as ConnectorContext);
    heartbeat.doubt();
    if (how.lastWord) {
      await vi.advanceTimersByTimeAsync(how.lastWord);
      context.heardAt = how.lastWord;
      // `heardAt` has changed, so this call is not ignored but restarts the wait: the ping goes
      // out at 9 s and fails at 13 s. Without a last word it is 5 s and 9 s.
      heartbeat.doubt();
    }
    // The sleep outlasts `SLEPT_MS`, counted from the doubt, so the silence no longer proves
    // anything.
    if (how.sleep) sleepPhone(how.sleep);
    await vi.advanceTimersByTimeAsync(16_000);
    expect(disconnect).toHaveBeenCalledTimes(isGivenUp ? 1 : 0);
    heartbeat.stop();
  },
);

test.each([
  ['late because of a file stays connected', true, 10_000, false],
  ['late without a file is given up', false, 10_000, true],
  ['far too late is given up, too', true, 20_000, true],
])('a machine whose answers come %s', async (_, isLinkBusy, delay, isGivenUp) => {
  const disconnect = vi.fn();
  const context = {
    isLinkBusy,
    logger: { log() {}, error() {} },
    request: ({ timeout }: { timeout: number }) => withTimeout(sleep(delay), timeout),
    disconnect,
  };
  const heartbeat = new RequestHeartbeat();
  heartbeat.start(context as unknown as ConnectorContext);
  // Each ping counts as missed after 5 s, and pings start 3 s apart: misses come 5, 8 and 11 s
  // after the first ping. On a busy link its answer still counts at 10 s and resets the count
  // before the third miss. The wait ends before a fourth miss, which would call `disconnect`
  // again.
  await vi.advanceTimersByTimeAsync(isGivenUp ? 15_000 : 120_000);
  expect(disconnect).toHaveBeenCalledTimes(isGivenUp ? 1 : 0);
  heartbeat.stop();
});

test.each([
  ['new', () => new RequestHeartbeat()],
  ['old', () => new SilenceHeartbeat()],
])('in the background a machine with %s firmware that answers stays connected', async (_, create) => {
  const { setInterval } = globalThis;
  vi.stubGlobal('setInterval', (run: () => void) => setInterval(run, 60_000));
  const heartbeat = create();
  const disconnect = vi.fn();
  const answer = vi.fn(async () => heartbeat.notifyMessage());
  // One mock serves both protocols: the new one calls `request`, the old one `rawSend`.
  const context = { isConnected: true, logger: { log() {} }, request: answer, rawSend: answer, disconnect };
  heartbeat.start(context as unknown as ConnectorContext);
  // The new heartbeat pings 30 s after each answer, which makes about 20 pings here.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(disconnect).not.toHaveBeenCalled();
  // A machine closes the connection after a minute without a message.
  expect(answer.mock.calls.length).toBeGreaterThanOrEqual(19);
  heartbeat.stop();
});

test('an old machine that was lost while the phone slept is given up as it wakes', async () => {
  const heartbeat = new SilenceHeartbeat();
  const disconnect = vi.fn();
  const context = { isConnected: true, logger: { log() {} }, rawSend() {}, disconnect };
  heartbeat.start(context as unknown as ConnectorContext);
  heartbeat.notifyMessage();
  sleepPhone(60);
  // Shorter than `MAX_SILENCE`, so the time asleep has to count as silence.
  await vi.advanceTimersByTimeAsync(2000);
  expect(disconnect).toHaveBeenCalledOnce();
  heartbeat.stop();
});
