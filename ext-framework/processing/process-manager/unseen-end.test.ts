/*
 * Checks when the user is told of a job whose end nobody saw, both for jobs with a stored record
 * (`tellUnseenEnd`) and for jobs known only from the reports of the machine (`watchForUnseenEnd`).
 * A fake ext plays the machine: a test sets its `deviceInfo`, moves the fake timers past the
 * waits, and counts the calls of `emitExtMsg`. Without `ask`, the decision falls after the
 * settling time of 3 s; with it, the long rest and an answer of the machine come first.
 */
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import { type ProcessingTaskRecord, ProcessingTaskStore } from '../../contract/task-store';
import { createFakeExt } from '../../core/fake-ext';
import { tellUnseenEnd, watchForUnseenEnd } from './unseen-end';

// Only the two timeout functions are faked. `Date` and other ways of scheduling stay real, so the
// fake database isn't held up by the stopped timers.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

// The columns are the text for the title, the stage in the record, the state after the settling
// time, and the number of messages. `BEFORE_START` gives 0 although the machine is idle, as the
// job had not begun.
it.each([
  ['is idle after a job that ran', 'START_PROCESS', 'IDLE', 1],
  ['sleeps after a job that was paused', 'PAUSE_PROCESS', 'SLEEP', 1],
  ['tells in time that it still works', 'START_PROCESS', 'START_PROCESS', 0],
  ['never began the job', 'BEFORE_START', 'IDLE', 0],
  ['is lost again', 'START_PROCESS', 'DISCONNECT', 0],
] as const)(
  'the user is told once of a job that has ended unseen: a machine that %s',
  async (_, stage, currentStatus, times) => {
    const store = new ProcessingTaskStore(new IDBFactory());
    const job = { taskId: 'T1', snCode: 'A1', stage } as ProcessingTaskRecord;
    await store.put(job);
    const ext = createFakeExt();
    const told = vi.spyOn(ext, 'emitExtMsg');
    ext.deviceInfo = { connected: true, currentStatus: 'IDLE', name: 'Mine' };
    // Both calls get the same begun job and wait side by side. The first to reach the store
    // changes the stage to `IDLE`, so `endRecord` answers false to the second and one message
    // remains.
    const telling = [tellUnseenEnd(ext, job, store), tellUnseenEnd(ext, job, store)];
    // Set while both calls still wait, so this state decides and not the `IDLE` from before.
    ext.deviceInfo = { currentStatus, connected: currentStatus !== 'DISCONNECT' };
    await vi.advanceTimersByTimeAsync(3000);
    await Promise.all(telling);
    expect(told).toHaveBeenCalledTimes(times);
  },
);

/** A machine that reports to be idle, although a job of this phone had begun. */
async function findIdle() {
  const store = new ProcessingTaskStore(new IDBFactory());
  const job = { taskId: 'T1', snCode: 'A1', stage: 'START_PROCESS' } as ProcessingTaskRecord;
  await store.put(job);
  const ext = createFakeExt();
  const told = vi.spyOn(ext, 'emitExtMsg');
  ext.deviceInfo = { connected: true, currentStatus: 'IDLE' };
  return { ext, job, store, told };
}

// The wait before asking must last longer than 15 s, or `ask` would still answer `IDLE`, and must
// be over by 20 s, or `telling` would never settle.
it('a job that rests for long between two steps is not reported as ended', async () => {
  const { ext, job, store, told } = await findIdle();
  let currentStatus: ReportedState = 'IDLE';
  const ask = async () => ext.updateDeviceInfo({ currentStatus });
  const telling = tellUnseenEnd(ext, job, store, { ask });
  await vi.advanceTimersByTimeAsync(15_000);
  // Changes only what `ask` will answer. The ext goes on showing `IDLE` until it has asked.
  currentStatus = 'START_PROCESS';
  await vi.advanceTimersByTimeAsync(5000);
  await telling;
  expect([told.mock.calls, ext.deviceInfo.currentStatus]).toEqual([[], 'START_PROCESS']);
  // The record keeps its stage, as `endRecord` is only reached once the machine is found free.
  expect(await store.get('T1')).toMatchObject({ stage: 'START_PROCESS' });
});

it('a job that goes on during a sleep of the phone is not reported as ended, even before its machine answers', async () => {
  const { ext, job, store, told } = await findIdle();
  const ask = vi.fn(async () => ext.updateDeviceInfo({ currentStatus: 'START_PROCESS' }));
  // A lost link is no answer, so the state `IDLE` isn't believed yet: `tellOnceFree` waits another
  // 3 s and asks again, and then learns of `START_PROCESS`.
  ask.mockRejectedValueOnce(new Error('the link is not back yet'));
  const telling = tellUnseenEnd(ext, job, store, { ask });
  await vi.advanceTimersByTimeAsync(25_000);
  await telling;
  expect([told.mock.calls, ext.deviceInfo.currentStatus]).toEqual([[], 'START_PROCESS']);
});

// The second rest begins at 19 s, after 10 s of rest and 9 s of work. At 34 s it is only 15 s old,
// so nothing may be told, though the first `IDLE` was long ago. At 59 s it has lasted 40 s, which
// is enough.
it('a job that rests twice is not reported as ended, and its real end is reported once', async () => {
  const ext = createFakeExt();
  const told = vi.spyOn(ext, 'emitExtMsg');
  const show = (currentStatus: ReportedState) => {
    ext.deviceInfo = { connected: true, currentStatus };
  };
  // This `ask` succeeds without changing the state, so the machine confirms that it is idle.
  const end = watchForUnseenEnd(ext, () => true, { reportsEnds: true, ask: async () => undefined });
  show('START_PROCESS');
  show('IDLE');
  await vi.advanceTimersByTimeAsync(10_000);
  show('START_PROCESS');
  await vi.advanceTimersByTimeAsync(9000);
  show('IDLE');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(told).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(25_000);
  expect(told).toHaveBeenCalledOnce();
  end();
});

it('a job that is cancelled right after a gap stays shown as cancelled', async () => {
  const store = new ProcessingTaskStore(new IDBFactory());
  const job = { taskId: 'T1', snCode: 'A1', stage: 'START_PROCESS' } as ProcessingTaskRecord;
  await store.put(job);
  const ext = createFakeExt();
  ext.deviceInfo = { connected: true, currentStatus: 'START_PROCESS' };
  const telling = tellUnseenEnd(ext, job, store, {
    // Would put `IDLE` over the cancel if it were called. It isn't, as the state is no longer
    // `IDLE` when the settling time is over.
    ask: async () => ext.updateDeviceInfo({ currentStatus: 'IDLE' }),
  });
  ext.deviceInfo = { currentStatus: 'CANCEL_PROCESS' };
  await vi.advanceTimersByTimeAsync(3000);
  await telling;
  expect(ext.deviceInfo.currentStatus).toBe('CANCEL_PROCESS');
});

// `WAIT_START` counts as free, since there the next job only waits for its start. With
// `FINISH_PROCESS` the machine tells the end itself, which clears the lost job before the `IDLE`
// that follows.
it.each<[string, boolean, ReportedState[], number]>([
  ['has ended unseen', true, ['START_PROCESS', 'DISCONNECT', 'IDLE'], 1],
  ['has made way for the next one', true, ['START_PROCESS', 'DISCONNECT', 'WAIT_START'], 1],
  ['goes on', true, ['START_PROCESS', 'DISCONNECT', 'IDLE', 'START_PROCESS'], 0],
  ['tells its end late', true, ['START_PROCESS', 'DISCONNECT', 'FINISH_PROCESS', 'IDLE'], 0],
  ['was seen to end', true, ['START_PROCESS', 'CANCEL_PROCESS', 'IDLE', 'DISCONNECT', 'IDLE'], 0],
  ['was of another phone', false, ['START_PROCESS', 'DISCONNECT', 'IDLE'], 0],
])(
  'the user is told of a job without a record only if it has ended unseen: a job that %s',
  async (_, isOwn, reports, times) => {
    const ext = createFakeExt();
    const told = vi.spyOn(ext, 'emitExtMsg');
    const end = watchForUnseenEnd(ext, () => isOwn);
    // The reports follow each other without a pause. Each one moves the state of the watcher, but
    // after 3 s only the last one tells whether the machine is free.
    for (const currentStatus of reports)
      ext.deviceInfo = { connected: currentStatus !== 'DISCONNECT', currentStatus };
    await vi.advanceTimersByTimeAsync(3000);
    expect(told).toHaveBeenCalledTimes(times);
    end();
  },
);

// With `reportsEnds`, an `IDLE` straight after work makes the job "untold" even without a lost
// connection. A cancel that comes within the 3 s clears it again, so the waiting call finds no
// news.
it.each<[string, ReportedState[], number]>([
  ['is only found idle', ['START_PROCESS', 'IDLE'], 1],
  ['was cancelled', ['START_PROCESS', 'CANCEL_PROCESS', 'IDLE'], 0],
  ['reports its cancel after a rest', ['START_PROCESS', 'IDLE', 'CANCEL_PROCESS'], 0],
])(
  'on a machine that reports each end, the user is told of a job only if that report is missing: it %s',
  async (_, reports, times) => {
    const ext = createFakeExt();
    const told = vi.spyOn(ext, 'emitExtMsg');
    const end = watchForUnseenEnd(ext, () => true, { reportsEnds: true });
    for (const currentStatus of reports) ext.deviceInfo = { connected: true, currentStatus };
    await vi.advanceTimersByTimeAsync(3000);
    expect(told).toHaveBeenCalledTimes(times);
    end();
  },
);
