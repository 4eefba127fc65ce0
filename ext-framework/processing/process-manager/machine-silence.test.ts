import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EventEmitter } from '@/common/events';
import type { MachineState } from '../../contract/machine-state';
import { UnansweredError } from '../../core/errors/order-failures';
import { createFakeExt } from '../../core/fake-ext';
import { MachineSilence } from './machine-silence';
import { BaseProcessManager } from './process-manager';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Answer = () => Promise<unknown>;
const none: Answer = () => new Promise(() => {});
const lost: Answer = () => Promise.reject(new UnansweredError('lost'));
const refusal: Answer = () => Promise.reject({ code: 1 });
const done: Answer = async () => undefined;

/** Whoever gives the command, on a page or a native screen. */
test.each<['cancel' | 'cancelUpload' | 'pause', Answer, boolean]>([
  ['cancel', none, true],
  ['cancel', lost, true],
  ['cancelUpload', lost, true],
  ['pause', lost, true],
  ['cancel', refusal, false],
  ['cancel', done, false],
])('%s with the answer %o', async (command, answer, isSilent) => {
  const ext = createFakeExt();
  const job = new BaseProcessManager(ext);
  job.doCancelProcess = job.doCancelUpload = job.doPauseProcess = answer;
  ext.deviceInfo = { currentStatus: 'START_PROCESS' };
  job[command]().catch(() => undefined);
  await vi.advanceTimersByTimeAsync(3000);
  expect(job.isMachineSilent.value).toBe(isSilent);
  ext.deviceInfo = { power: 10 };
  expect(job.isMachineSilent.value).toBe(isSilent);
  ext.deviceInfo = { currentStatus: 'START_PROCESS' };
  expect(job.isMachineSilent.value).toBe(false);
});

test.each(['cancel', 'pause'] as const)(
  'a machine that does not answer a %s is asked until it tells',
  async (command) => {
    const ext = createFakeExt();
    const job = new BaseProcessManager(ext);
    job.doCancelProcess = job.doPauseProcess = none;
    ext.connected = true;
    let questions = 0;
    ext.initDeviceInfo = async () => {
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
  const ext = Object.assign(new EventEmitter(), { connected: false, logError() {} });
  const ask = vi.fn(async () => undefined);
  const silence = new MachineSilence(ext as never, ask);
  const order = () => Promise.reject(new UnansweredError('lost'));
  await expect(silence.listen(order)).rejects.toThrow();
  expect([silence.isSilent.value, ask.mock.calls.length]).toEqual([true, 0]);
  ext.connected = true;
  ext.emit('connected');
  await vi.waitFor(() => expect(silence.isSilent.value).toBe(false));
});

test.each<[string, MachineState, string[], string[], boolean?]>([
  ['has lost the report of a start', 'IDLE', ['Work'], ['IDLE', 'START_PROCESS']],
  ['has lost the report of an end', 'START_PROCESS', ['P_IDLE'], ['START_PROCESS', 'IDLE']],
  ['is asked between two steps of its job', 'START_PROCESS', ['P_IDLE', 'Work'], ['START_PROCESS']],
  ['rests behind its job', 'FINISH_PROCESS', ['P_IDLE'], ['FINISH_PROCESS']],
  ['calls a cancelled job done', 'CANCEL_PROCESS', ['P_WORK_DONE'], ['CANCEL_PROCESS']],
  ['tells by the LAN', 'START_PROCESS', ['P_IDLE'], ['START_PROCESS'], true],
])('what is shown of a machine that %s', async (_, currentStatus, modes, shown, isLocalConnected = false) => {
  const ext = createFakeExt();
  const job = new BaseProcessManager(ext);
  const requestByCloud = async () => ({ curMode: { mode: modes.length > 1 ? modes.shift() : modes[0] } });
  ext.connector = { isCloudConnected: true, isLocalConnected, requestByCloud } as never;
  ext.connected = true;
  ext.deviceInfo = { connected: true, currentStatus };
  const stages = new Set<string>();
  job.onStateChange(({ stage }) => void stages.add(stage));
  ext.emit('connected');
  await vi.advanceTimersByTimeAsync(100_000);
  expect([...stages]).toEqual(shown);
});
