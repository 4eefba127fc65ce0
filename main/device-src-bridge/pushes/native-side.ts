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

/**
 * Loading is tried several times, as without pushes the screens would show a running machine as idle. If all tries fail, the
 * waiting pushes are lost, and the next push starts a new load.
 */
async function pushes(): Promise<NativePushes> {
  await started;
  loading ??= askPatiently(loadPushes).catch((error) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

/**
 * Sends all pushes that have waited so far, and lets later ones through. They wait because their declarations need the
 * validation library, which would slow down the first page.
 */
export function startTellingNative(): void {
  start();
}

/** Sends something to the native side, in the order of the calls. Never fails. */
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

/** Returns a function that sends the current value to the native side, unless that was the last one sent. */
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
