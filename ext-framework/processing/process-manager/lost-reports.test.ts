/*
 * Runs a process manager on a fake machine and checks that it finds the real stage again when a
 * report is lost, or when the machine calls itself idle between two steps. The tests set
 * `deviceInfo` or emit `connected` to play the machine's reports, and replace `requestByCloud` or
 * `initDeviceInfo` to play its answers. A fake clock then runs past the waits between the
 * questions, so the order of reports and clock steps decides what each test covers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MachineState } from '../../contract/machine-state';
import { createFakeExt } from '../../core/fake-ext';
import { BaseProcessManager } from './process-manager';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<[string, MachineState, string[], string[], boolean?]>([
  ['has lost the report of a start', 'IDLE', ['Work'], ['IDLE', 'START_PROCESS']],
  ['has lost the report of an end', 'START_PROCESS', ['P_IDLE'], ['START_PROCESS', 'IDLE']],
  ['is asked between two steps of its job', 'START_PROCESS', ['P_IDLE', 'Work'], ['START_PROCESS']],
  ['rests after its job', 'FINISH_PROCESS', ['P_IDLE'], ['FINISH_PROCESS']],
  ['calls a cancelled job done', 'CANCEL_PROCESS', ['P_WORK_DONE'], ['CANCEL_PROCESS']],
  ['reports over the LAN, whatever the cloud says', 'START_PROCESS', ['P_IDLE'], ['START_PROCESS'], true],
])(
  'the page shows the real state of a machine that %s',
  async (_, currentStatus, modes, shown, isLocalConnected = false) => {
    const ext = createFakeExt();
    const job = new BaseProcessManager(ext);
    // The answers are used up in order and the last one repeats. With `P_IDLE` and then `Work`,
    // the second answer contradicts the first, so the job stays on the page.
    const requestByCloud = async () => ({ curMode: { mode: modes.length > 1 ? modes.shift() : modes[0] } });
    ext.connector = { isCloudConnected: true, isLocalConnected, requestByCloud } as never;
    ext.connected = true;
    ext.deviceInfo = { connected: true, currentStatus };
    // Keeps each stage once, in the order of its first showing. A single expected stage thus means
    // that no other one appeared, even briefly.
    const stages = new Set<string>();
    job.onStateChange(({ stage }) => void stages.add(stage));
    ext.emit('connected');
    // The first regular question comes after 30 s, so this leaves time for an idle answer, its
    // confirmation and later rounds.
    await vi.advanceTimersByTimeAsync(100_000);
    expect([...stages]).toEqual(shown);
  },
);

function createJob() {
  const ext = createFakeExt();
  const job = new BaseProcessManager(ext);
  ext.connected = true;
  const show = (currentStatus: MachineState) => {
    ext.deviceInfo = { connected: true, currentStatus };
    // Returned so that `show` can also serve as the answer of `initDeviceInfo`.
    return ext.deviceInfo;
  };
  return { ext, job, show };
}

test.each<[string, MachineState]>([
  ['job', 'START_PROCESS'],
  ['frame', 'FRAME_WORKING'],
])('a %s is shown again after its machine has reported to be idle between two steps', async (_, stage) => {
  const { ext, job, show } = createJob();
  // The first answer is lost.
  ext.initDeviceInfo = vi.fn(async () => show(stage)).mockRejectedValueOnce(new Error('no answer'));
  show(stage);
  show('IDLE');
  await vi.advanceTimersByTimeAsync(6000);
  expect(job.state.stage).toBe(stage);
});

test.each<[string, MachineState[], MachineState]>([
  ['rests for long between two steps', ['START_PROCESS', 'IDLE'], 'START_PROCESS'],
  ['has slept', ['PAUSE_PROCESS', 'SLEEP', 'IDLE'], 'PAUSE_PROCESS'],
  ['another phone has focused in between', ['START_PROCESS', 'AUTOFOCUS', 'IDLE'], 'START_PROCESS'],
  ['reports something else during its rest', ['START_PROCESS', 'IDLE', 'AUTOFOCUS', 'IDLE'], 'START_PROCESS'],
  ['was lost, and rests when it is found again', ['START_PROCESS', 'DISCONNECT', 'IDLE'], 'START_PROCESS'],
])('the job of a machine that %s is shown again', async (_, told, stage) => {
  const { ext, job, show } = createJob();
  let isResting = true;
  ext.initDeviceInfo = async () => show(isResting ? 'IDLE' : stage);
  // Sleep, focusing and a lost link don't make the watcher forget the job, so the idle report
  // behind them still counts as a rest.
  for (const each of told) show(each);
  await vi.advanceTimersByTimeAsync(7000);
  expect(job.state.stage).toBe('IDLE');
  isResting = false;
  // The waits between looks grow to 10 s, so a shorter step could miss the next one.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(job.state.stage).toBe(stage);
});

test.each<[string, MachineState[]]>([
  ['goes on', []],
  ['is paused at its next step', ['PAUSE_PROCESS', 'START_PROCESS']],
])('a job keeps its time behind a long rest between two steps, also when it %s', async (_, states) => {
  const { job, show } = createJob();
  Object.assign(job, { readWorkedMs: async () => 60_000 });
  for (const each of ['START_PROCESS', 'IDLE', 'START_PROCESS', ...states] as const) show(each);
  await vi.advanceTimersByTimeAsync(5000);
  // The 60 s that the machine tells plus the 5 s that have passed since.
  expect(job.state.elapsedTimeMs).toBe(65_000);
});

test('a job is shown whose machine was found between two steps, but nothing is asked while another job is sent', async () => {
  const { ext, job, show } = createJob();
  const ask = vi.fn(async () => show('START_PROCESS'));
  ext.initDeviceInfo = ask;
  show('IDLE');
  ext.orders.begin('job');
  ext.emit('connected');
  await vi.advanceTimersByTimeAsync(4000);
  expect(ask).not.toHaveBeenCalled();
  // While the order was open, the looks passed without a question. A later look now asks.
  ext.orders.withdraw('job');
  await vi.advanceTimersByTimeAsync(5000);
  expect(job.state.stage).toBe('START_PROCESS');
});

test('a machine that is found idle and does not answer is not asked forever', async () => {
  const { ext, show } = createJob();
  const ask = vi.spyOn(ext, 'initDeviceInfo').mockRejectedValue(new Error('no answer'));
  show('IDLE');
  ext.emit('connected');
  await vi.advanceTimersByTimeAsync(600_000);
  // Each failed question counts as settled here, so the looks end after the last of their four
  // waits.
  expect(ask.mock.calls.length).toBeLessThan(10);
});
