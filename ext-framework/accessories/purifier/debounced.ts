/** Runs once, with the arguments of the last call, when none has come for `ms`. */
export function debounced<A extends unknown[]>(
  run: (...args: A) => unknown,
  ms: number,
): (...args: A) => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (...args) => {
    clearTimeout(timer);
    timer = setTimeout(() => run(...args), ms);
  };
}
