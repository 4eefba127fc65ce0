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
