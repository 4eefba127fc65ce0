/** Returns a click handler that runs `action` at the `count`-th click, if all clicks come within one time window. */
export function createMultiClickTrigger(count: number, timeWindow: number, action: () => void): () => void {
  let clicks = 0;
  let newest: ReturnType<typeof setTimeout> | undefined;
  const reset = () => {
    clearTimeout(newest);
    clicks = 0;
  };
  return () => {
    clicks++;
    if (clicks === count) {
      reset();
      action();
    }
    newest = setTimeout(reset, timeWindow);
  };
}
