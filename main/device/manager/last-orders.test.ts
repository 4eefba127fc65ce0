import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { Ext } from '@/ext-framework/contract/ext';
import { Orders } from '@/ext-framework/contract/orders';
import { LastOrders } from './last-orders';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** `rest` is how long, in ms, the cancelled job may still go on. The order to begin it may not be answered yet. */
function leaveAtRest(rest?: number, { isSending = false, asleepIn = 0 } = {}) {
  const whenRestOver = () => (rest === undefined ? undefined : sleep(rest));
  const job = { state: { stage: 'CANCEL_PROCESS' }, abandon() {}, async cancelUpload() {}, whenRestOver };
  const orders = new Orders();
  if (isSending) orders.send('job', orders.begin('job'));
  const whenParked = () => (asleepIn ? sleep(asleepIn) : undefined);
  const ext = { deviceInfo: { id: 'A' }, orders, job, whenParked } as unknown as Ext;
  const lastOrders = new LastOrders(() => false);
  const close = vi.fn();
  lastOrders.close(ext, close);
  const isClosed = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return close.mock.calls.length === 1;
  };
  return { lastOrders, isClosed };
}

test.each([
  ['nothing to end', undefined, 0, false],
  ['a cancelled job that may go on after a rest', 19_000, 19_000, false],
  ['a cancelled job whose order has got no answer yet', 19_000, 19_000, true],
  ['a job that never ends', 600_000, 25_000, false],
])(
  'after the user has left, a machine with %s stays connected until that can be ended',
  async (_, rest, ms, isSending) => {
    const { isClosed } = leaveAtRest(rest, { isSending });
    expect([ms > 0 && (await isClosed(ms - 1)), await isClosed(1)]).toEqual([false, true]);
  },
);

test('a user who comes back to a machine that rests between two steps keeps his connection', async () => {
  const { lastOrders, isClosed } = leaveAtRest(5000);
  lastOrders.comeBack({ id: 'A', sn: '' });
  expect(await isClosed(60_000)).toBe(false);
});

test('a printer stays connected until its heads are put to sleep', async () => {
  const { lastOrders, isClosed } = leaveAtRest(undefined, { asleepIn: 300_000 });
  lastOrders.leaveForGood();
  expect([await isClosed(299_999), await isClosed(1)]).toEqual([false, true]);
});
