import { MockKey } from './mock-key';
import { normalizeFirmwareVersion } from './package-versions';

/** What a test has stored under the key, else the real value. */
export function readStoredOverride(key: string, value = ''): string {
  return localStorage.getItem(key) || value;
}

export interface ResolvedFirmwareVersion {
  version: string;
  /** The version that the query uses. */
  mockVersion: string;
  /** Missing while the version isn't known. */
  contentVersion?: string;
}

export function resolveFirmwareVersion(version: string): ResolvedFirmwareVersion {
  const mockVersion = readStoredOverride(MockKey.FirmwareVer, version);
  return { version, mockVersion, contentVersion: normalizeFirmwareVersion(mockVersion) };
}

/** A query needs the version of at least one package. */
export function hasPackageContentVersion(packages?: readonly { contentVersion?: unknown }[] | null): boolean {
  const isVersion = (version: unknown) => typeof version === 'string' && version.trim() !== '';
  return Array.isArray(packages) && packages.some(({ contentVersion }) => isVersion(contentVersion));
}

export function sumFileSize(files: readonly { fileSize: number }[]): number {
  return files.reduce((sum, { fileSize }) => sum + (fileSize || 0), 0);
}
