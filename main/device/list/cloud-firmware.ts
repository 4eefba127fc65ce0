import { compareVersion } from '@/common/versions';
import { modelOf } from '../models';

/** Such a machine can be reached over the LAN alone, whatever the cloud says of it. */
export function isCloudFirmwareTooOld(deviceCode = '', firmwareVersion = ''): boolean {
  return compareVersion(firmwareVersion, modelOf(deviceCode)?.firmware?.cloudFrom) === -1;
}
