import { watch } from 'vue';
import { createAbortHandle } from '@/common/abort-handle';
import type { DeviceInfo } from '../../contract/device-info';

/**
 * A signal that aborts as soon as the condition is true. If it is true already, it aborts at once, or with `isAnew` only the
 * next time.
 */
export function abortWhen(isSo: () => boolean, { isAnew = false } = {}) {
  const { signal, cancel } = createAbortHandle();
  const dispose = watch(isSo, (isNow) => isNow && cancel(), { immediate: !isAnew, flush: 'sync' });
  return { signal, cancel, dispose };
}

export const abortOnDisconnect = (ext: { readonly deviceInfo: DeviceInfo }) =>
  abortWhen(() => ext.deviceInfo.connected === false);
