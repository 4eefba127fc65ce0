/** A new abort signal with the function that aborts it. */
export function createAbortHandle(): { signal: AbortSignal; cancel: () => void } {
  const controller = new AbortController();
  return { signal: controller.signal, cancel: () => controller.abort() };
}
