import { compareVersion } from '@/common/versions';

/** The lowest firmware that works over the cloud. */
const CLOUD_FROM = new Map([
  ['LR320', '40.52.018.00.ht0'],
  ['LR330', '40.53.008.00.ht0'],
]);

export function isCloudFirmwareTooOld(deviceCode = '', firmwareVersion = ''): boolean {
  return compareVersion(firmwareVersion, CLOUD_FROM.get(deviceCode)) === -1;
}
