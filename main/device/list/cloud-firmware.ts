import { compareVersion } from '@/common/versions';
import { modelOf } from '../models';

/** Machines with such old firmware can be reached over the LAN only, whatever the cloud reports. */
export function isCloudFirmwareTooOld(deviceCode = '', firmwareVersion = ''): boolean {
  return compareVersion(firmwareVersion, modelOf(deviceCode)?.firmware?.cloudFrom) === -1;
}
