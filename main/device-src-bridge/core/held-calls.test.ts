/*
 * Checks which calls are refused when they arrive just after the phone has slept. The handlers run
 * against a fake extension with real `Orders`, and fake timers decide how long ago the phone woke.
 * Each test starts the watch before it lets the phone sleep, because the refusal depends on the
 * wake time that the watch records.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import type { Ext } from '@/ext-framework/contract/ext';
import { Orders } from '@/ext-framework/contract/orders';
import { callEndpoint } from './call';
import { setExtGetter } from './device-access';
import { watchForHeldCalls } from './held-calls';

const start = vi.fn();
const pause = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  const orders = new Orders();
  // With this the refusal is an `OrderLapsed` error. The printer test uses `Orders` without it and
  // gets a record with a toast instead.
  orders.letLapse(() => 'the phone has slept');
  setExtGetter(() => ({ orders, start, pause }) as unknown as Ext);
  return () => setExtGetter(() => undefined);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

/**
 * Both endpoints can be shared, as the extension is looked up at each call. Only this one is
 * marked with `begins`.
 */
const starting = callEndpoint({ url: 'start', description: '', begins: true, method: 'start' });
const pausing = callEndpoint({ url: 'pause', description: '', method: 'pause' });

test('a start that was tapped before the phone slept begins nothing when it wakes', async () => {
  onTestFinished(watchForHeldCalls());
  await starting.handler(undefined);
  expect(start).toHaveBeenCalledOnce();
  sleepPhone(60);
  await expect(starting.handler(undefined)).rejects.toMatchObject({ name: 'OrderLapsed' });
  await pausing.handler(undefined);
  expect(pause).toHaveBeenCalledOnce();

  // 1000 ms is more than the 500 ms in which held calls arrive, so this counts as a new tap. The
  // total of two starts shows that the refused one began nothing.
  vi.advanceTimersByTime(1000);
  await starting.handler(undefined);
  expect(start).toHaveBeenCalledTimes(2);
});

test('a start that was tapped before the phone slept begins nothing on a printer, whose other orders stay valid', async () => {
  // The key itself serves as the message, so the expected text is part of the key.
  const appContext = { formatMsg: (key: string) => key };
  setExtGetter(() => ({ orders: new Orders(), start, appContext }) as unknown as Ext);
  onTestFinished(watchForHeldCalls());
  sleepPhone(60);
  const text = expect.stringContaining('asleep');
  await expect(starting.handler(undefined)).rejects.toMatchObject({ toast: { text } });
  expect(start).not.toHaveBeenCalled();
});

test('the first tap in a hidden page is carried out, though the timers there are late', async () => {
  onTestFinished(watchForHeldCalls());
  vi.stubGlobal('document', { hidden: true });
  sleepPhone(60);
  await starting.handler(undefined);
  expect(start).toHaveBeenCalledOnce();
});
