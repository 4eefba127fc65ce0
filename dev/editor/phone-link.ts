import { withTimeout } from '@/common/timing';
import { bootEntry } from '@/main/bridge/boot';
import { fileHelper } from '@/main/services/file-helper';

const PATIENCE_MS = 5000;

type Phone = typeof import('@/main/services/facade').QoApi;

let link: Promise<Phone> | undefined;

/**
 * Connects to the simulated phone. The editor also works without it. It ignores the phone's request to reload, as the
 * drawing would be lost.
 */
export function linkPhone(): Promise<Phone> {
  link ??= new Promise((resolve) => {
    bootEntry({
      async loadMainModule() {
        await import('@/main/services/start');
        resolve((await import('@/main/services/facade')).QoApi);
      },
      getAPPHomePath: () => fileHelper.getAPPHomePath(),
      reload: () => {},
    });
  });
  return withTimeout(link, PATIENCE_MS, new Error('There is no phone: npm start brings one along'));
}
