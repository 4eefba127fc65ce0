import type { FirmwareCheckResult } from '../../contract/firmware';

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
export const emptyFirmwareCheckResult = () =>
  ({
    shouldUpdate: false,
    latestVersion: '',
    changeLog: [],
    files: [],
    totalSize: 0,
  }) satisfies Partial<FirmwareCheckResult>;

/** The first three and the last number of a version text such as "40.52.018.00.ht0". */
export function versionNumbers(version = ''): number[] {
  const numbers = version.match(/\d+/g)?.map(Number) ?? [];
  return numbers.filter((_, at) => at < 3 || at === numbers.length - 1);
}

export function normalizeFirmwareVersion(version?: string): string | undefined {
  return versionNumbers(version).join('.') || undefined;
}

/** No package without a version, unless the caller wants the lowest one sent instead. */
export function buildCheckPackages(
  version: string | undefined,
  contentId: string,
  fallback = false,
): PackageVersion[] {
  const contentVersion = normalizeFirmwareVersion(version) ?? (fallback ? ZERO_VERSION : undefined);
  return contentVersion ? [{ contentId, contentVersion }] : [];
}

/** The package of an accessory by what it reports of itself. */
export function getAccessoriesFirmware(
  info: { package_version?: string; zerore_d3_uradirazedaz?: string },
  contentId: string | (() => string),
): PackageVersion[] {
  return [
    {
      contentId: typeof contentId === 'function' ? contentId() : contentId,
      contentVersion: info.package_version || info.zerore_d3_uradirazedaz || '',
    },
  ];
}
