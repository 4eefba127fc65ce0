import { beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { sleep, TimeoutError, withTimeout } from '@/common/timing';
import type { ConnectorContext } from './connector-context';
import { RequestHeartbeat } from './heartbeats';

beforeEach(() => {
  vi.useFakeTimers();
  return () => {
    vi.unstubAllGlobals();
    vi.useRealTimers();
  };
});

test.each<[string, { isDead?: boolean; lastWord?: number; sleep?: number }, boolean]>([
  ['that is dead is given up within seconds', { isDead: true }, true],
  ['that dies right behind a last word, too', { isDead: true, lastWord: 4000 }, true],
  ['that answers stays', {}, false],
  ['that a waking phone does not reach yet stays', { isDead: true, sleep: 40 }, false],
])(
  'in the background, where the heart beats once a minute, a doubted channel %s',
  async (_, how, isGivenUp) => {
    const { setInterval } = globalThis;
    vi.stubGlobal('setInterval', (run: () => void) => setInterval(run, 60_000));
    const answer = () => (how.isDead ? Promise.reject(new TimeoutError()) : Promise.resolve());
    const disconnect = vi.fn();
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
      heartbeat.doubt();
    }
    if (how.sleep) sleepPhone(how.sleep);
    await vi.advanceTimersByTimeAsync(16_000);
    expect(disconnect).toHaveBeenCalledTimes(isGivenUp ? 1 : 0);
    heartbeat.stop();
  },
);

test.each([
  ['late behind a file stays', true, 10_000, false],
  ['late without one is given up', false, 10_000, true],
  ['far too late is given up, too', true, 20_000, true],
])('a machine whose answers come %s', async (_, isTransferring, delay, isGivenUp) => {
  const disconnect = vi.fn();
  const context = {
    isTransferring,
    logger: { log() {}, error() {} },
    request: ({ timeout }: { timeout: number }) => withTimeout(sleep(delay), timeout),
    disconnect,
  };
  const heartbeat = new RequestHeartbeat();
  heartbeat.start(context as unknown as ConnectorContext);
  await vi.advanceTimersByTimeAsync(isGivenUp ? 15_000 : 120_000);
  expect(disconnect).toHaveBeenCalledTimes(isGivenUp ? 1 : 0);
  heartbeat.stop();
});
