/*
 * Drives OldRequester with a fake network and a fake clock to see what becomes of orders and stops
 * while a machine is silent. A test gives requests, switches the network on and moves the clock.
 * It then reads the outcome as 'done', an error code or a message, and asks isStopDue whether a
 * stop still counts as under way.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { ConnectorContext } from '../wire/connector-context';
import { isStopDue } from '../wire/late-stops';
import { OldRequester } from './old-requester';

const IP = '10.0.0.2';
const STOP = { isUrgent: true };
/** A request that, with another action, also begins a move. */
const RELEASE = { does: () => undefined };
const START = { does: 'make' } as const;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A machine that has not answered for a while because of a network gap. */
function createLostMachine() {
  const network = { isThere: false, snCode: 'SN1' };
  const sent: string[] = [];
  // Looks once a second and gives up after ten tries, so a request fails after 10 s, and one sent
  // in the gap is answered once the network is back.
  const answer = async () => {
    for (let tries = 10; tries > 0; tries--) {
      if (network.isThere) return {};
      await sleep(1000);
    }
    throw Object.assign(new Error('timeout'), { code: 'ECONNABORTED' });
  };
  const requester = new OldRequester({
    sendRequest: (_, __, { url = '' }) => {
      sent.push(url);
      return answer();
    },
  });
  // The network is looked at again after the 3 s, so a question asked in the gap succeeds if the
  // gap ends meanwhile. An empty snCode plays a network without a machine.
  const getInfo = async () => {
    if (!network.isThere) await sleep(3000);
    return network.isThere && network.snCode ? { snCode: network.snCode } : undefined;
  };
  // A silence of 3000 ms is above the limit of 2500 ms, so the link is in doubt from the start.
  const lost = { ip: IP, heardAt: Date.now() - 3000, deviceInfo: { snCode: 'SN1' }, disconnect() {} };
  const context = { ...lost, getInfo } as unknown as ConnectorContext;
  const give = (entry: object, url: string) =>
    requester.sendRequest(context, entry, { url }).then(
      () => 'done',
      ({ code, message }) => code ?? message,
    );
  return { network, sent, give, context };
}

test('a stop without an answer may still arrive after a gap for as long as the gap has lasted', async () => {
  const { network, give } = createLostMachine();
  const stopped = give(STOP, '/stop');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await stopped).toBe('ECONNABORTED');
  // The question under way is answered at 17 s, which is taken as the length of the gap. Twice
  // that plus the pause of 0.5 s gives 34.5 s, so the stop counts at 29 s and no longer at 35 s.
  network.isThere = true;
  await vi.advanceTimersByTimeAsync(14_000);
  expect(isStopDue(IP)).toBe(true);
  await vi.advanceTimersByTimeAsync(6000);
  expect(isStopDue(IP)).toBe(false);
  // An answered stop no longer counts, without any further wait.
  await give(STOP, '/stop');
  await vi.advanceTimersByTimeAsync(0);
  expect(isStopDue(IP)).toBe(false);
});

test('a stop that a busy machine has not answered counts as under way only as long as its caller waits', async () => {
  const { give, context } = createLostMachine();
  // The machine seems heard at every moment, as if it kept sending reports.
  Object.defineProperty(context, 'heardAt', { get: Date.now });
  void give(RELEASE, '/stop');
  await vi.advanceTimersByTimeAsync(9000);
  expect(isStopDue(IP)).toBe(true);
  // The silence is measured as 4 s: a pause of 0.5 s, a question of 3 s and another pause. That
  // allows 8.5 s, so the count ends with the request itself at 10 s.
  await vi.advanceTimersByTimeAsync(1500);
  expect(isStopDue(IP)).toBe(false);
});

test.each([
  ['within the gap', 5000],
  ['shortly before the stop', 0],
])(
  'a clock that is set back %s does not shorten the time in which a stop may still arrive',
  async (_, ms) => {
    const { network, give } = createLostMachine();
    const setBack = () => vi.setSystemTime(Date.now() - 3_600_000);
    // heardAt now lies almost an hour ahead of the clock.
    if (ms === 0) setBack();
    void give(STOP, '/stop');
    await vi.advanceTimersByTimeAsync(ms);
    if (ms > 0) setBack();
    // The network comes back 15 s after the stop in both rows, so the same limits apply as without
    // a change of the clock.
    await vi.advanceTimersByTimeAsync(15_000 - ms);
    network.isThere = true;
    await vi.advanceTimersByTimeAsync(14_000);
    expect(isStopDue(IP)).toBe(true);
    await vi.advanceTimersByTimeAsync(6000);
    expect(isStopDue(IP)).toBe(false);
  },
);

test('a clock that is set back does not make a stop count as under way for hours', async () => {
  const { give, context } = createLostMachine();
  Object.defineProperty(context, 'heardAt', { get: Date.now });
  void give(STOP, '/stop');
  await vi.advanceTimersByTimeAsync(5000);
  // An end reckoned by this clock would now be an hour further away.
  vi.setSystemTime(Date.now() - 3_600_000);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(isStopDue(IP)).toBe(false);
});

test.each([
  ['stopped', STOP],
  ['let go', RELEASE],
])('a silent machine gets no order to begin something, nor one that was %s meanwhile', async (_, stop) => {
  const { network, sent, give } = createLostMachine();
  const lost = give(START, '/start');
  await vi.advanceTimersByTimeAsync(3000);
  expect(await lost).toBe('COMMON_DISCONNECTED');
  // The question for this order takes 3 s. The stop is given meanwhile and raises the requester's
  // count, so the order fails although the machine has answered in time.
  const stopped = give(START, '/start');
  void give(stop, '/stop');
  network.isThere = true;
  await vi.advanceTimersByTimeAsync(3000);
  expect(await stopped).toBe('COMMON_OPERATION_FAIL');
  // Neither of the two orders has reached the network.
  expect(sent).toEqual(['/stop']);
  expect(await give(START, '/start')).toBe('done');
});

test.each([
  ['the machine itself', 'SN1', false, 'done'],
  ['another machine that has got its address', 'SN2', false, `another machine answers at ${IP}`],
  ['a network that answers every request', '', false, `what answers at ${IP} is no machine`],
  ['another machine, after the end of the link', 'SN2', true, `another machine answers at ${IP}`],
])('a stop that was held back by a gap is answered by %s', async (_, snCode, hasEnded, told) => {
  const { network, give, context } = createLostMachine();
  // The machine was heard just before.
  Object.assign(context, { heardAt: Date.now() });
  // The link does not seem silent yet, so no question goes along with the stop. The identity is
  // checked after the reply, when the silence has passed 2500 ms.
  const stopped = give(STOP, '/stop');
  await vi.advanceTimersByTimeAsync(6000);
  // The requester has read the identity before sending, so it can still compare when the context
  // has forgotten it.
  if (hasEnded) Object.assign(context, { deviceInfo: undefined });
  Object.assign(network, { isThere: true, snCode });
  await vi.advanceTimersByTimeAsync(6000);
  expect(await stopped).toBe(told);
});
