import { watch } from 'vue';
import { createAbortHandle } from '@/common/abort-handle';
import type { DeviceInfo } from '../../contract/device-info';

/** A signal that aborts as soon as it is so, also when it already is, unless it has to become so anew. */
export function abortWhen(isSo: () => boolean, { isAnew = false } = {}) {
  const { signal, cancel } = createAbortHandle();
  const dispose = watch(isSo, (isNow) => isNow && cancel(), { immediate: !isAnew, flush: 'sync' });
  return { signal, cancel, dispose };
}

export const abortOnDisconnect = (ext: { readonly deviceInfo: DeviceInfo }) =>
  abortWhen(() => ext.deviceInfo.connected === false);

/** Takes a question away when a further job begins: that may be another phone's, and the answer isn't meant for it. */
export function askForThisJob<T>(
  ext: { readonly isInProcessing: boolean },
  ask: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const { signal, dispose } = abortWhen(() => ext.isInProcessing, { isAnew: true });
  return ask(signal).finally(dispose);
}
