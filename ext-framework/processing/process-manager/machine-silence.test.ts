/*
 * Drives `MachineSilence` through its own class and through `BaseProcessManager`, with answers
 * that hang, get lost, are refused or succeed. The fake clock brings the watch for an answer and
 * the pauses between questions to their end without waiting. A command sets `isSilent`, and only a
 * reported state, a refusal or a success may clear it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EventEmitter } from '@/common/events';
import { UnansweredError } from '../../core/errors/order-failures';
import { createFakeExt } from '../../core/fake-ext';
import { MachineSilence } from './machine-silence';
import { BaseProcessManager } from './process-manager';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Answer = () => Promise<unknown>;
/**
 * Never settles, so no error can mark the machine as silent. Only the time limit of the watch can.
 */
const none: Answer = () => new Promise(() => {});
const lost: Answer = () => Promise.reject(new UnansweredError('lost'));
const refusal: Answer = () => Promise.reject({ code: 1 });
const done: Answer = async () => undefined;

/** The command may come from a page or from a native screen. */
test.each<['cancel' | 'cancelUpload' | 'pause', Answer, boolean]>([
  ['cancel', none, true],
  ['cancel', lost, true],
  ['cancelUpload', lost, true],
  ['pause', lost, true],
  ['cancel', refusal, false],
  ['cancel', done, false],
])(
  'a machine counts as silent after a lost or late answer, until it reports its state: %s with the answer %o',
  async (command, answer, isSilent) => {
    const ext = createFakeExt();
    const job = new BaseProcessManager(ext);
    job.doCancelProcess = job.doCancelUpload = job.doPauseProcess = answer;
    ext.deviceInfo = { currentStatus: 'START_PROCESS' };
    // Not awaited, as `none` would hang here. The catch keeps `lost` and `refusal` from ending as
    // unhandled rejections.
    job[command]().catch(() => undefined);
    await vi.advanceTimersByTimeAsync(3000);
    expect(job.isMachineSilent.value).toBe(isSilent);
    // News without `currentStatus` says nothing about the job, so it must not end the silence.
    ext.deviceInfo = { power: 10 };
    expect(job.isMachineSilent.value).toBe(isSilent);
    ext.deviceInfo = { currentStatus: 'START_PROCESS' };
    expect(job.isMachineSilent.value).toBe(false);
  },
);

test.each(['cancel', 'pause'] as const)(
  'a machine that does not answer a %s is asked until it reports its state',
  async (command) => {
    const ext = createFakeExt();
    const job = new BaseProcessManager(ext);
    job.doCancelProcess = job.doPauseProcess = none;
    ext.connected = true;
    let questions = 0;
    ext.initDeviceInfo = async () => {
      // Questions one and two fail and the third is answered. With 3000 ms between them, 20
      // seconds are enough, and the count of 3 also proves that the asking stops.
      if (++questions < 3) throw new Error('no answer');
      ext.deviceInfo = { currentStatus: 'PAUSE_PROCESS' };
      return ext.deviceInfo;
    };
    void job[command]();
    await vi.advanceTimersByTimeAsync(3000);
    expect(job.isMachineSilent.value).toBe(true);
    await vi.advanceTimersByTimeAsync(20_000);
    expect([questions, job.isMachineSilent.value, job.state.stage]).toEqual([3, false, 'PAUSE_PROCESS']);
  },
);

test('a machine that has fallen silent without a link is asked as soon as there is one', async () => {
  const ext = Object.assign(new EventEmitter(), { connected: false, deviceInfo: {}, logError() {} });
  const ask = vi.fn(async () => undefined);
  const silence = new MachineSilence(ext as never, ask);
  const order = () => Promise.reject(new UnansweredError('lost'));
  await expect(silence.listen(order)).rejects.toThrow();
  expect([silence.isSilent.value, ask.mock.calls.length]).toEqual([true, 0]);
  // The loop that began with the lost answer ended at once for want of a link, so the event has to
  // start it anew.
  ext.connected = true;
  ext.emit('connected');
  await vi.waitFor(() => expect(silence.isSilent.value).toBe(false));
});
