import {
  type Availability,
  type CheckedExt,
  checkDeviceAvailability,
  getCheckKeysByMethod,
} from '@/ext-framework/core/checks/guard';
import type { DeviceCheckKey } from './check-keys';

/** Whether a job may be sent now. If not, the user is told why. */
export async function checkUpload(
  ext: CheckedExt,
  ignored: readonly DeviceCheckKey[] = [],
): Promise<{ canUpload: boolean } & Pick<Availability, 'failedKey'>> {
  const keys = getCheckKeysByMethod(ext, 'uploadGCode').filter((key) => !ignored.includes(key as never));
  const { available: canUpload, failedKey } = await checkDeviceAvailability(ext, keys);
  return { canUpload, failedKey };
}
