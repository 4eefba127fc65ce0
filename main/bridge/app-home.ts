import { backoff, sleep } from '@/common/timing';
import { logger } from './logger';

declare global {
  var appDataPath: string | undefined;
}

/** The phone's folder for the app's data, without a "/" at its end; empty until it is known. */
export function getAppDataPath(): string {
  return (globalThis.appDataPath || globalThis.LinkNative?.getAPPHomePath() || '').replace(/\/+$/, '');
}

/** Stores the phone's answer. All paths of the page are built from it. */
export function setAppDataPath(path: string): void {
  globalThis.appDataPath = path.replace(/\/+$/, '');
}

const RETRY = { base: 1000, cap: 30_000 };

/** Asks the phone for the folder until it answers, as no file can be written without it. */
export async function findAppDataPath(ask: () => Promise<string>): Promise<void> {
  for (let failures = 1; ; failures++) {
    try {
      const path = await ask();
      if (path) return setAppDataPath(path);
    } catch (error) {
      logger.error('getAPPHomePath', error);
    }
    await sleep(backoff(failures, RETRY));
  }
}

/** The full path of a file in the app data folder. */
export function toAppPath(path: string): string {
  return `${getAppDataPath()}/${path.replace(/^\//, '')}`;
}
