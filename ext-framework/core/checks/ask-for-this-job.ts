import { abortWhen } from '../base/abort-on-disconnect';

/** Closes a question when another job begins: it may belong to another phone, and the answer isn't meant for it. */
export function askForThisJob<T>(
  ext: { readonly isInProcessing: boolean },
  ask: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const { signal, dispose } = abortWhen(() => ext.isInProcessing, { isAnew: true });
  return ask(signal).finally(dispose);
}
