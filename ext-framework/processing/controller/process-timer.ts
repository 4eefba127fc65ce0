import { type Ref, ref } from 'vue';
import { IntervalTimer } from '@/common/timing';

/** Pages show whole seconds. The ticks only read the clock, so their rate does not change the time. */
const TICK_MS = 100;

export interface ProcessTimer {
  /** Milliseconds: elapsed, or remaining when counting down, which goes on below 0. */
  readonly timeUse: Ref<number>;
  /** `since` is when the time began to run, now by default. */
  start(since?: number): void;
  startCountdown(seconds: number, since?: number): void;
  pause(): void;
  reset(): void;
  /** Puts a countdown to where it stands after the elapsed seconds. */
  setStart(total: number, elapsed: number): void;
  setTimeUse(seconds: number): void;
}

/** Times one job, up or down. */
export function useProcessTimer(onTick?: (timeUse: number) => void): ProcessTimer {
  const timeUse = ref(0);
  let lastTick = 0;
  let isRunning = false;
  let isCountingDown = false;
  /** Where a pause has stopped it. */
  let saved: number | undefined;

  const tick = () => {
    const now = Date.now();
    // Somebody may have set the phone's clock back.
    const delta = Math.max(now - lastTick, 0);
    lastTick = now;
    if (delta === 0) return;
    timeUse.value += isCountingDown ? -delta : delta;
    onTick?.(timeUse.value);
  };
  const ticker = new IntervalTimer(TICK_MS, tick);

  const resume = (since = Date.now()) => {
    if (isRunning) return;
    isRunning = true;
    lastTick = since;
    timeUse.value = saved ?? timeUse.value;
    saved = undefined;
    ticker.start();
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
    pause() {
      if (!isRunning) return;
      isRunning = false;
      ticker.stop();
      tick();
      saved = timeUse.value;
    },
    reset() {
      isRunning = false;
      isCountingDown = false;
      ticker.stop();
      timeUse.value = 0;
      saved = undefined;
    },
    setStart(total, elapsed) {
      if (total <= 0) return;
      timeUse.value = (total - elapsed) * 1000;
      if (saved !== undefined) saved -= elapsed * 1000;
    },
    setTimeUse(seconds) {
      timeUse.value = seconds * 1000;
    },
  };
}
