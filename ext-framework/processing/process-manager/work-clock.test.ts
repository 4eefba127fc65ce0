/*
 * Checks that the working time of a job stays right when the phone's clock is set back or the
 * phone sleeps. `WorkClock` and the timer of `useProcessTimer` run side by side and must agree;
 * the last test goes through `DeliveryProcessManager` instead.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { watchForSleep } from '@/common/sleep-watch';
import type { MachineState } from '../../contract/machine-state';
import { createFakeExt, fakeLink } from '../../core/fake-ext';
import { useProcessTimer } from '../controller/process-timer';
import type { DeliveringExt } from '../delivery/delivering-ext';
import { DeliveryProcessManager } from './delivery-process-manager';
import { WorkClock } from './work-clock';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Moves the date without running any timers, as a sleep or a changed clock would.
 */
const setClock = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000);

test('a clock that is set back takes nothing from the time of a job', () => {
  const clock = new WorkClock();
  const timer = useProcessTimer();
  clock.start();
  timer.start();
  const read = () => [clock.elapsedMs, timer.timeUse.value];
  vi.advanceTimersByTime(60_000);
  expect(read()).toEqual([60_000, 60_000]);
  setClock(-3600);
  vi.advanceTimersByTime(1000);
  // A range, because the second in which the clock jumped may be lost: `WorkClock` counts the
  // negative step as 0 and measures on from the new time.
  for (const elapsed of read()) expect(60_000 <= elapsed && elapsed <= 61_000).toBe(true);
  vi.advanceTimersByTime(5000);
  for (const elapsed of read()) expect(65_000 <= elapsed && elapsed <= 66_000).toBe(true);
  timer.reset();
});

// The numbers are seconds asleep, seconds awake afterwards, and the expected time. After 2 s of
// work and 100 s of sleep, 102 s is cut to the estimate of 75 s. After 60 s awake the wake-up is
// no longer fresh, so 2 + 100 + 60 = 162 s stays.
test.each([
  ['ends during a sleep of the phone', 100, 0, 75],
  ['ends during a sleep, which the lost link shows late', 100, 15, 75],
  ['goes on after a sleep', 100, 60, 162],
  ['ends without a sleep', 0, 100, 102],
])('the shown time of a job of 75 s that %s', (_, asleep, awake, expected) => {
  const clock = new WorkClock();
  const timer = useProcessTimer();
  clock.start();
  timer.start();
  vi.advanceTimersByTime(2000);
  void clock.elapsedMs;
  if (asleep) setClock(asleep);
  for (let second = 0; second < awake; second++) {
    // Read every second, as a gap of more than 10 s between two reads would count as a sleep.
    void clock.elapsedMs;
    vi.advanceTimersByTime(1000);
  }
  clock.stop(75_000);
  timer.pause(75_000);
  expect([clock.elapsedMs, timer.timeUse.value]).toEqual([expected * 1000, expected * 1000]);
});

test.each<[string, number, MachineState[]]>([
  ['held', 5, ['PAUSE_PROCESS']],
  ['held and cancelled', 43, ['PAUSE_PROCESS', 'CANCEL_PROCESS']],
])(
  'a job that was %s while the phone slept is shown to have worked for %i s',
  async (_, seconds, reports) => {
    const ext = createFakeExt();
    const hasEnded = () => ext.deviceInfo.currentStatus === 'CANCEL_PROCESS';
    // After a cancel this machine answers 0, so the 43 s must come from the phone: 3 s before the
    // sleep and 40 s during it.
    ext.apis = fakeLink({ processing: async () => ({ time: hasEnded() ? 0 : 5 }) }).apis;
    Object.assign(ext, { delivery: { jobs: { mayBeThere: true } } });
    const job = new DeliveryProcessManager(ext as unknown as DeliveringExt);
    const report = (currentStatus: MachineState) => {
      ext.deviceInfo = { connected: true, currentStatus };
    };
    const watch = watchForSleep();
    report('START_PROCESS');
    await vi.advanceTimersByTimeAsync(3000);
    sleepPhone(40);
    for (const stage of reports) report(stage);
    await vi.advanceTimersByTimeAsync(2000);
    expect(job.state.elapsedTimeMs).toBe(seconds * 1000);
    watch.end();
    job.destroy();
  },
);
