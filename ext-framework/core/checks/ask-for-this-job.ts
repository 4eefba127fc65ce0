import { abortWhen } from '../base/abort-on-disconnect';

/** Takes a question away when a further job begins: that may be another phone's, and the answer isn't meant for it. */
export function askForThisJob<T>(
  ext: { readonly isInProcessing: boolean },
  ask: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const { signal, dispose } = abortWhen(() => ext.isInProcessing, { isAnew: true });
  return ask(signal).finally(dispose);
}
