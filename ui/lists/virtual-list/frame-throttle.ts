/** Runs a function at most once per frame, with the arguments of the last call. */
export function frameThrottle<A extends unknown[]>(run: (...args: A) => void) {
  let frame = 0;
  let latest: A | undefined;

  function throttled(...args: A): void {
    latest = args;
    frame ||= requestAnimationFrame(() => {
      const due = latest!;
      throttled.cancel();
      run(...due);
    });
  }

  throttled.cancel = () => {
    cancelAnimationFrame(frame);
    frame = 0;
    latest = undefined;
  };
  return throttled;
}
