interface Debounced<A extends unknown[]> {
  (...args: A): void;
  /** What was called for does not happen any more. */
  cancel(): void;
}

/** Runs once, with the arguments of the last call, when none has come for `ms`. */
export function debounced<A extends unknown[]>(run: (...args: A) => unknown, ms: number): Debounced<A> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const cancel = () => clearTimeout(timer);
  const call = (...args: A) => {
    cancel();
    timer = setTimeout(() => run(...args), ms);
  };
  return Object.assign(call, { cancel });
}
