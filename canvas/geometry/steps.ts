/**
 * Work that can run at once or with pauses. It yields values that may be promises, so that the synchronous and the
 * asynchronous form of an operation share the code.
 */
export type Steps<T> = Generator<unknown, T, unknown>;

export type Later<T> = T | Promise<T>;

/** Waits for a value inside of steps: `const result = yield* settled(mayBeAPromise)`. */
export function* settled<T>(value: Later<T>): Generator<Later<T>, T, unknown> {
  return (yield value) as T;
}

/** Runs steps that yield no promises. */
export function runNow<T>(steps: Steps<T>): T {
  let step = steps.next();
  while (!step.done) step = steps.next(step.value);
  return step.value;
}

export async function runLater<T>(steps: Steps<T>): Promise<T> {
  let step = steps.next();
  while (!step.done) {
    try {
      const value = await step.value;
      step = steps.next(value);
    } catch (error) {
      step = steps.throw(error);
    }
  }
  return step.value;
}
