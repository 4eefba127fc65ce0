/*
 * Checks which status a page shows while the printer reports its modes, with a fake printer and
 * fake timers. `follow` plays a series of steps and collects each change of `currentStatus`; the
 * table compares that whole series, while the later tests push reports themselves and look at the
 * resulting device info. Time passes only where a test advances it, so a status expected right
 * after a push must have been set without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { readTaskList } from '../api/task-answers';
import { createFakeUvPrinter } from '../fake-printer';
import type { UvInfo } from '../uv-info';
import { markRangingScanStarted } from './device-state';

beforeEach(() => void vi.useFakeTimers());
// Takes back the fake timers and stubbed globals, so that no test inherits them from the one
// before.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * A string like the modes, so `follow` has to compare with it before its general case for strings,
 * or it would be pushed as a mode.
 */
const SLEEP = 'the phone sleeps';

type Step = string | number | UvInfo;

/** Modes that the printer reports, pauses in milliseconds, and what is known meanwhile. */
function follow(steps: readonly Step[], taskId = 'A') {
  const { ext, push } = createFakeUvPrinter();
  const shown: unknown[] = [];
  // Updates that leave the status as it was are skipped, so `shown` has no equal neighbours and
  // other fields may change unnoticed.
  ext.on('UPDATE_DEVICE_INFO', ({ currentStatus }) => {
    if (currentStatus !== shown.at(-1)) shown.push(currentStatus);
  });
  for (const step of steps) {
    if (step === SLEEP) sleepPhone(60);
    else if (typeof step === 'number') vi.advanceTimersByTime(step);
    else if (typeof step === 'string') push('DEVICE_STATE', { mode: step, taskId });
    else ext.updateDeviceInfo(step);
  }
  return { ext, shown };
}

// A pause or rest has to last before it is shown: 1400 ms are too short, 1500 ms are enough. Being
// told again doesn't restart the wait, as Idle, 1000 ms, Idle and 500 ms more already give IDLE. A
// status set directly during the wait, such as FINISH_PROCESS, must not be replaced by the pending
// rest.
test.each<[string, Step[], string[]]>([
  ['a pause only when it lasts', ['WorkPlay', 'WorkPause', 1400, 'WorkPlay', 2000], ['START_PROCESS']],
  ['a pause that lasts', ['WorkPlay', 'WorkPause', 1500], ['START_PROCESS', 'PAUSE_PROCESS']],
  [
    'no pause that was over before the phone woke',
    ['WorkPlay', 'WorkPause', SLEEP, 'WorkPlay', 2000],
    ['START_PROCESS'],
  ],
  [
    'no rest that was over before the phone woke',
    ['WorkPlay', 'Idle', SLEEP, 'WorkPlay', 2000],
    ['START_PROCESS'],
  ],
  ['no rest between two works', ['WorkPlay', 'Idle', 1400, 'WorkPlay', 2000], ['START_PROCESS']],
  [
    'a rest, although it is told again and again',
    ['WorkPlay', 'Idle', 1000, 'Idle', 500],
    ['START_PROCESS', 'IDLE'],
  ],
  [
    'a rest that is told once more behind a late word of the beginning',
    ['WorkReady', 'Idle', { currentStatus: 'START_PROCESS' }, 500, 'Idle', 1500],
    ['BEFORE_START', 'START_PROCESS', 'IDLE'],
  ],
  [
    'an end that came while the rest was not sure yet',
    ['WorkPlay', 'Idle', { currentStatus: 'FINISH_PROCESS' }, 2000],
    ['START_PROCESS', 'FINISH_PROCESS'],
  ],
  ...['Sleep', 'LowPower', 'Measure', 'Calibration'].map((mode): [string, Step[], string[]] => [
    `that it is back, also at ${mode}`,
    [{ currentStatus: 'DISCONNECT' }, mode],
    ['DISCONNECT', 'IDLE'],
  ]),
  ['nothing new in states of its own', ['WorkPlay', 'Upgrade', 'Sleep', 'Motion'], ['START_PROCESS']],
])('a page shows %s', (_, steps, expected) => {
  // The whole series is compared, so a status that flashes up in between fails the test even if
  // the last one is right.
  expect(follow(steps).shown).toEqual(expected);
});

// The second Sleep in a row is silent, but the one after Idle is announced again, which makes two
// messages out of three Sleep reports.
test('a sleeping printer is announced once', () => {
  const { ext, push } = createFakeUvPrinter();
  const info = vi.spyOn(ext.message, 'info');
  for (const mode of ['Sleep', 'Sleep', 'Idle', 'Sleep']) push('DEVICE_STATE', { mode });
  expect(info).toHaveBeenCalledTimes(2);
});

// `follow` pushes its modes with task A, the one that has finished, so that Idle leaves
// FINISH_PROCESS in place even after 2000 ms. An Idle that names task B replaces it at once.
test('a finished print stays on the page until the printer has ended another one', () => {
  const { ext } = follow(['WorkPlay', { currentStatus: 'FINISH_PROCESS', taskId: 'A' }, 'Idle', 2000]);
  expect(ext.deviceInfo.currentStatus).toBe('FINISH_PROCESS');
  ext.deviceCmdParsing({ url: '/platform/device/state', data: { mode: 'Idle', taskId: 'B' } });
  expect(ext.deviceInfo.currentStatus).toBe('IDLE');
});

// Task B is already under way when three late reports arrive: A is cancelled in the task data, the
// printer is idle without a task, and A's cancel event follows. None of them may take away the
// ownership of B, which the queue still lists as printing.
test('the next print stays this phone’s, though the cancel of the one before is reported late', async () => {
  const queue = { print_tasks: [{ id: 'B', status: 'PRINTING', index: 0 }] };
  const { ext, push } = createFakeUvPrinter({ getDeviceTasks: () => readTaskList(queue) });
  const { processManager: job } = ext;
  for (const taskId of ['A', 'B']) {
    job.registerLocalTaskId(taskId);
    await job.startUploadingTask({ taskId } as never);
  }
  job.forwardUploadProgress(100);
  push('TASK_DATA_UPDATE', { info: { id: 'A', status: 'CANCELED' } });
  push('DEVICE_STATE', { mode: 'Idle', taskId: '' });
  push('PROCESS_EVENT', { action: 'cancel', taskId: 'A' });
  await ext.taskQueue.readTasks();
  expect(job.isOwnTask('B')).toBe(true);
});

// The mock lets task reports through to the page. The mode stays WorkPlay throughout, so the
// PRINTING report alone has to bring back START_PROCESS.
test('a running print is shown as such, also after a late report of its transfer', () => {
  const { ext } = follow(['WorkPlay']);
  vi.spyOn(ext.taskQueue, 'shouldExposeTaskStatus').mockReturnValue(true);
  ext.shownPrint.taskReported('A', 'TRANSFERRING');
  expect(ext.deviceInfo.currentStatus).toBe('TRANSFERRING');
  // The printer doesn't report its mode again.
  ext.shownPrint.taskReported('A', 'PRINTING');
  expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
});

// With the scan marked as started, Motion, Idle and Measure must end in MEASURE. Once Scan has
// been reported, the next Idle counts without any wait.
test('while a height is measured the printer does not count as idle', () => {
  const { ext, push } = createFakeUvPrinter();
  markRangingScanStarted(ext);
  for (const mode of ['Motion', 'Idle', 'Measure']) push('DEVICE_STATE', { mode });
  expect(ext.deviceInfo).toMatchObject({ currentStatus: 'MEASURE', currentDeviceMode: 'Measure' });
  push('DEVICE_STATE', { mode: 'Scan' });
  push('DEVICE_STATE', { mode: 'Idle' });
  expect(ext.deviceInfo.currentStatus).toBe('IDLE');
});

// The pause is 1000 ms old when the connection is lost, 500 ms short of being shown. Had its timer
// survived, PAUSE_PROCESS would replace DISCONNECT within the next 5000 ms.
test('a state that was still uncertain does not change that of a lost printer', () => {
  const { ext } = follow(['WorkPlay', 'WorkPause', 1000]);
  ext.onDisconnect();
  vi.advanceTimersByTime(5000);
  expect(ext.deviceInfo).toMatchObject({ currentStatus: 'DISCONNECT', currentDeviceMode: '' });
});

// Neither case pushes a CLEAN_RESULT. The 2000 ms leave room for the Idle to last long enough to
// count as a rest.
test.each<[string, (printer: ReturnType<typeof createFakeUvPrinter>) => void]>([
  ['the printer rests', ({ push }) => push('DEVICE_STATE', { mode: 'Idle' })],
  ['it is lost', ({ ext }) => ext.onDisconnect()],
])('a cleaning whose end was not reported is over when %s', (_, end) => {
  const printer = createFakeUvPrinter();
  const { ext, push } = printer;
  push('DEVICE_STATE', { mode: 'Clean' });
  push('CLEAN_START', { info: { estimate_time: 120 } });
  expect(ext.deviceInfo.cleaningState).toMatchObject({ status: 'cleaning' });
  end(printer);
  vi.advanceTimersByTime(2000);
  expect(ext.deviceInfo.cleaningState).toMatchObject({ status: 'idle' });
});
