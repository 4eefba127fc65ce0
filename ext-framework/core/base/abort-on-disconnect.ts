import { watch } from 'vue';
import { createAbortHandle } from '@/common/abort-handle';
import type { DeviceInfo } from '../../contract/device-info';

/** A signal that aborts once the device is disconnected, also when it already is. */
export function abortOnDisconnect(ext: { readonly deviceInfo: DeviceInfo }): {
  signal: AbortSignal;
  dispose(): void;
} {
  const { signal, cancel } = createAbortHandle();
  const dispose = watch(
    () => ext.deviceInfo.connected === false,
    (isLost) => {
      if (isLost) cancel();
    },
    { immediate: true, flush: 'sync' },
  );
  return { signal, dispose };
}
