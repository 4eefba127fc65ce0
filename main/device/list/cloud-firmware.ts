import { compareVersion } from '@/common/versions';
import { modelOf } from '../models';

export function isCloudFirmwareTooOld(deviceCode = '', firmwareVersion = ''): boolean {
  return compareVersion(firmwareVersion, modelOf(deviceCode)?.firmware?.cloudFrom) === -1;
}
