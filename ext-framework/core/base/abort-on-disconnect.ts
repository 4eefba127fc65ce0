import { watch } from 'vue';
import { createAbortHandle } from '@/common/abort-handle';
import type { DeviceInfo } from '../../contract/device-info';

/** A signal that aborts as soon as it is so, also when it already is. */
export function abortWhen(isSo: () => boolean) {
  const { signal, cancel } = createAbortHandle();
  const dispose = watch(isSo, (isNow) => isNow && cancel(), { immediate: true, flush: 'sync' });
  return { signal, cancel, dispose };
}

export const abortOnDisconnect = (ext: { readonly deviceInfo: DeviceInfo }) =>
  abortWhen(() => ext.deviceInfo.connected === false);
