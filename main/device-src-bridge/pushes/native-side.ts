import { askPatiently } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[KwsExtService]');

async function loadPushes() {
  const [{ devicePushes }, { messagePushes, SILENT_MESSAGES }] = await Promise.all([
    import('./device-pushes'),
    import('./message-pushes'),
  ]);
  return { ...devicePushes, messagePushes, SILENT_MESSAGES };
}

type NativePushes = Awaited<ReturnType<typeof loadPushes>>;

let start!: () => void;
const started = new Promise<void>((resolve) => {
  start = resolve;
});
let loading: Promise<NativePushes> | undefined;

/** Without pushes the screens would show an idle machine: those of a failed load wait for the next one. */
async function pushes(): Promise<NativePushes> {
  await started;
  loading ??= askPatiently(loadPushes).catch((error) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

/**
 * Lets the pushes out that have gathered so far, and all that follow. Their declarations bring the validation
 * library with them, which the first page does without.
 */
export function startTellingNative(): void {
  start();
}

/** Tells the native side something, in the order of the calls. Never fails. */
export async function tellNative(
  push: (to: NativePushes) => unknown,
  failure = 'a push failed',
): Promise<void> {
  try {
    await push(await pushes());
  } catch (error) {
    logger.error(failure, error);
  }
}

/** A call of the result tells the native side the value of that moment, unless it is the one told last. */
export function tellWhenNew<T>(
  read: () => T,
  push: (to: NativePushes, value: T) => unknown,
  failure?: string,
): () => void {
  let told: string | undefined;
  return () =>
    void tellNative((to) => {
      const value = read();
      const text = JSON.stringify(value);
      if (text === told) return undefined;
      told = text;
      return push(to, value);
    }, failure);
}
