import { watch } from 'vue';
import { STEP_REST_MS } from '../../contract/job-stages';
import type { DeviceExtBase } from '../base/device-ext-base';

type Worker = Pick<DeviceExtBase, 'connected' | 'device' | 'deviceInfo' | 'isInProcessing'>;

/**
 * Calls back when the machine has ended its work, of whichever phone. Not after a lost connection, as the next one asks
 * anyway. The machine may only rest between two steps, so the caller has to check again.
 */
export function afterWork(ext: Worker, then: () => void, isAtWork = () => ext.isInProcessing): void {
  const { device } = ext;
  const stop = watch(
    () => ext.deviceInfo.connected === false || !isAtWork(),
    (isOver) => {
      if (!isOver) return;
      stop();
      // Leaves another phone's calibration time to restore what it has changed.
      setTimeout(() => ext.connected && ext.device === device && then(), STEP_REST_MS);
    },
  );
}
