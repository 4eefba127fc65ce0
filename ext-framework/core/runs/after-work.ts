import { watch } from 'vue';
import { STEP_REST_MS } from '../../contract/job-stages';
import type { DeviceExtBase } from '../base/device-ext-base';

/**
 * Calls back once the machine has ended its work, whichever phone's that is, unless the link is lost meanwhile: the next
 * connection asks by itself. It may only have rested between two steps, and be at work again.
 */
export function afterWork(ext: DeviceExtBase, then: () => void, isAtWork = () => ext.isInProcessing): void {
  const { device } = ext;
  const stop = watch(
    () => ext.deviceInfo.connected === false || !isAtWork(),
    (isOver) => {
      if (!isOver) return;
      stop();
      // Another phone's calibration first puts back by itself what it has changed.
      setTimeout(() => ext.connected && ext.device === device && then(), STEP_REST_MS);
    },
  );
}
