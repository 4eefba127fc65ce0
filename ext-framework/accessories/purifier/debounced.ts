interface Debounced<A extends unknown[]> {
  (...args: A): void;
  /** Drops a call that still waits, and answers its arguments. */
  cancel(): A | undefined;
}

/** Runs once no further call has come for `ms`, with the arguments of the last one. */
export function debounced<A extends unknown[]>(run: (...args: A) => unknown, ms: number): Debounced<A> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waiting: A | undefined;
  const cancel = () => {
    clearTimeout(timer);
    const dropped = waiting;
    waiting = undefined;
    return dropped;
  };
  const call = (...args: A) => {
    cancel();
    waiting = args;
    timer = setTimeout(() => {
      waiting = undefined;
      run(...args);
    }, ms);
  };
  return Object.assign(call, { cancel });
}
