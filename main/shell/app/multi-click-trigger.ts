/** A click function that runs `action` at the `count`-th click within one time window of the first. */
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
