import { onMounted, onUnmounted } from 'vue';
import { singleFlight } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';

const LOOK_MS = 5000;

/**
 * For machines that don't report what another phone has changed: an alarm that is off would be shown as on for as long as
 * the page is open. Not during a calibration, which switches some settings off for itself, nor during an update, which must
 * not be disturbed.
 */
export function useRenewedSettings(
  ext: Pick<DeviceExtBase, 'connected' | 'firmware' | 'renewSettings' | 'runs'>,
): void {
  const look = singleFlight(() => ext.renewSettings());
  const isLeftAlone = () => !ext.connected || ext.runs.isUnderWay() || ext.firmware?.isUpdatingFirmware;
  const looks = setInterval(() => isLeftAlone() || look(), LOOK_MS);
  onMounted(look);
  onUnmounted(() => clearInterval(looks));
}
