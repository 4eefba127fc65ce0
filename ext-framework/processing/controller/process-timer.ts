import { type Ref, ref } from 'vue';
import { IntervalTimer } from '@/common/timing';
import { WorkClock } from '../process-manager/work-clock';

/** Pages show whole seconds. The ticks only read the clock, so their rate does not change the time. */
const TICK_MS = 100;

export interface ProcessTimer {
  /** In milliseconds: the elapsed time, or the remaining time of a countdown, which may go below 0. */
  readonly timeUse: Ref<number>;
  /** `since` is the time from which on to count, by default now. */
  start(since?: number): void;
  startCountdown(seconds: number, since?: number): void;
  /** If the job has ended while the phone slept, it has not run for all of that time. Then the estimate is used. */
  pause(estimateMs?: number): void;
  reset(): void;
  /** Sets a countdown to its value after the elapsed seconds. */
  setStart(total: number, elapsed: number): void;
  setTimeUse(seconds: number): void;
}

/** Times one job, up or down. */
export function useProcessTimer(onTick?: (timeUse: number) => void): ProcessTimer {
  const timeUse = ref(0);
  const clock = new WorkClock();
  /** The part of the clock's time that `timeUse` already contains. */
  let shownMs = 0;
  let isCountingDown = false;
  /** The value of `timeUse` when the timer was paused. */
  let saved: number | undefined;

  const tick = () => {
    const { elapsedMs } = clock;
    const delta = elapsedMs - shownMs;
    shownMs = elapsedMs;
    if (delta === 0) return;
    timeUse.value += isCountingDown ? -delta : delta;
    onTick?.(timeUse.value);
  };
  const ticker = new IntervalTimer(TICK_MS, tick);

  const resume = (since?: number) => {
    if (clock.isRunning) return;
    clock.start();
    clock.takeUp(clock.elapsedMs, since);
    timeUse.value = saved ?? timeUse.value;
    saved = undefined;
    ticker.start();
  };

  const takeUp = (elapsedMs: number) => {
    clock.takeUp(elapsedMs);
    shownMs = elapsedMs;
  };

  return {
    timeUse,
    start(since) {
      isCountingDown = false;
      resume(since);
    },
    startCountdown(seconds, since) {
      if (timeUse.value === 0) {
        isCountingDown = true;
        timeUse.value = seconds * 1000;
      }
      resume(since);
    },
    pause(estimateMs) {
      if (!clock.isRunning) return;
      ticker.stop();
      clock.stop(estimateMs);
      tick();
      saved = timeUse.value;
    },
    reset() {
      clock.reset();
      shownMs = 0;
      isCountingDown = false;
      ticker.stop();
      timeUse.value = 0;
      saved = undefined;
    },
    setStart(total, elapsed) {
      if (total <= 0) return;
      takeUp(elapsed * 1000);
      timeUse.value = (total - elapsed) * 1000;
      if (saved !== undefined) saved -= elapsed * 1000;
    },
    setTimeUse(seconds) {
      takeUp(seconds * 1000);
      timeUse.value = seconds * 1000;
    },
  };
}
