interface Debounced<A extends unknown[]> {
  (...args: A): void;
  /** Drops a call that still waits. */
  cancel(): void;
}

/** Runs once no further call has come for `ms`, with the arguments of the last one. */
export function debounced<A extends unknown[]>(run: (...args: A) => unknown, ms: number): Debounced<A> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => clearTimeout(timer);
  const call = (...args: A) => {
    cancel();
    timer = setTimeout(() => run(...args), ms);
  };
  return Object.assign(call, { cancel });
}
