import { type FirmwareCheckResult, wholeVersion } from '../contract/firmware';

/** One package of a firmware query. */
export interface PackageVersion {
  contentId: string;
  contentVersion: string;
}

/** How urgently the package service wants a package installed. */
export const UpdateAdvice = { DEFAULT: 0, FORCE: 1, SILENCE: 2 } as const;

/** Sent for an accessory that reports no version. */
export const ZERO_VERSION = '0.0.0.0';

/** The answer of a check that offers nothing. */
export const EMPTY_FIRMWARE_CHECK_RESULT = {
  shouldUpdate: false,
  latestVersion: '',
  changeLog: [],
  files: [],
  totalSize: 0,
} satisfies Partial<FirmwareCheckResult>;

/** A copy that the caller may change. */
export const emptyFirmwareCheckResult = () => ({ ...EMPTY_FIRMWARE_CHECK_RESULT, changeLog: [], files: [] });

/** The first three numbers and the last one of a version such as "40.52.018.00.ht0". Undefined without a text. */
export function parseVersion(version: unknown): number[] | undefined {
  if (typeof version !== 'string' || !version) return undefined;
  const numbers = version.match(/\d+/g)?.map(Number) ?? [];
  return numbers.filter((_, at) => at < 3 || at === numbers.length - 1);
}

export function normalizeFirmwareVersion(version?: string): string | undefined {
  return parseVersion(version)?.join('.') || undefined;
}

/** A package without a version is left out, unless the caller wants the lowest version to be sent instead. */
export function buildCheckPackages(
  version: string | undefined,
  contentId: string,
  fallback = false,
): PackageVersion[] {
  const contentVersion = normalizeFirmwareVersion(version) ?? (fallback ? ZERO_VERSION : undefined);
  return contentVersion ? [{ contentId, contentVersion }] : [];
}

/** A single number is compared by its digits, unlike other versions: "123" is 1.2.3. */
export function compareFirmwareVersion(a: string, b: string): 1 | -1 | 0 {
  const [left, right] = [digitsOf(a), digitsOf(b)];
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const difference = (left[at] ?? 0) - (right[at] ?? 0);
    if (difference) return difference > 0 ? 1 : -1;
  }
  return 0;
}

function digitsOf(version: string): number[] {
  const parts = version.replace(/[^\d.]/g, '').split('.');
  return (parts.length === 1 ? [...parts[0]!] : parts).map(Number);
}

/** The package of an accessory, from what it reports about itself. Empty if it has reported nothing. */
export function getAccessoriesFirmware(
  info: Parameters<typeof wholeVersion>[0] | undefined,
  contentId: string | (() => string),
): PackageVersion[] {
  try {
    return [
      {
        contentId: typeof contentId === 'function' ? contentId() : contentId,
        contentVersion: wholeVersion(info!),
      },
    ];
  } catch (error) {
    console.error('Error in getAccessoriesFirmware:', error);
    return [];
  }
}
