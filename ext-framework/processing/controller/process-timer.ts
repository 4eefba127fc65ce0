import { type Ref, ref } from 'vue';
import { IntervalTimer } from '@/common/timing';
import { WorkClock } from '../process-manager/work-clock';

/** Pages show whole seconds. The ticks only read the clock, so their rate does not change the time. */
const TICK_MS = 100;

export interface ProcessTimer {
  /** Milliseconds: elapsed, or remaining when counting down, which goes on below 0. */
  readonly timeUse: Ref<number>;
  /** `since` is when the time began to run, now by default. */
  start(since?: number): void;
  startCountdown(seconds: number, since?: number): void;
  /** What has ended while the phone slept has not worked for all that time: then the estimate is nearer. */
  pause(estimateMs?: number): void;
  reset(): void;
  /** Puts a countdown to where it stands after the elapsed seconds. */
  setStart(total: number, elapsed: number): void;
  setTimeUse(seconds: number): void;
}

/** Times one job, up or down. */
export function useProcessTimer(onTick?: (timeUse: number) => void): ProcessTimer {
  const timeUse = ref(0);
  const clock = new WorkClock();
  /** How much of the clock's time is in `timeUse`. */
  let shownMs = 0;
  let isCountingDown = false;
  /** Where a pause has stopped it. */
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
