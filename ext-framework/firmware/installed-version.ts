import { compareVersion } from '@/common/versions';
import { normalizeFirmwareVersion } from './package-versions';

/** The verification can't succeed, so waiting is of no use. */
export class FirmwareVerifyDataMissingError extends Error {
  override readonly name = 'FirmwareVerifyDataMissingError';
  readonly isFirmwareVerifyDataMissing = true;
}

export function isVerifyDataMissing(error: unknown): boolean {
  return Boolean((error as FirmwareVerifyDataMissingError | null | undefined)?.isFirmwareVerifyDataMissing);
}

const numbersOf = (version: string) => version.match(/\d+/g)?.join('.') ?? '';

/**
 * Whether the machine runs the target version or a newer one. Packages give versions in a short form, or in full as machines
 * do. In full, "40.52.021.00.ht1" is newer than "40.52.021.00.ht0". A text such as "unknown", which boards may report after
 * a failed update, doesn't count as a version.
 */
export function isInstalled(version: string, target: string): boolean {
  const wanted = numbersOf(target);
  const isFull = wanted.split('.').length > 4;
  const installed = isFull ? numbersOf(version) : (normalizeFirmwareVersion(version) ?? '');
  return installed !== '' && compareVersion(installed, wanted) >= 0;
}
