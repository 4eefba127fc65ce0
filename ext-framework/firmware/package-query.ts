import { HttpClient } from '@/common/http-client';
import type { FirmwareFile } from '../contract/firmware';
import type { PackageVersion } from './package-versions';

const TIMEOUT_MS = 15_000;

/** One package of the answer. */
export interface FirmwarePackage {
  id: string;
  version: string;
  /** Values of `UpdateAdvice`; a machine's own package may have a list of them. */
  advice?: number | number[];
  description?: { en?: string; zh?: string; title?: string };
  extra?: { minMobileAppVersion?: unknown; importantVersion?: unknown; [field: string]: unknown };
  contents?: Omit<FirmwareFile, 'id' | 'checked' | 'advice' | 'blob'>[];
}

export interface FirmwareCheckRequest {
  domain: string;
  region: 'en';
  contentId?: string;
  /** Serial number of the machine. */
  deviceId?: string;
  /** For a question about several packages. */
  packages?: PackageVersion[];
  /** For a question about one package. */
  contentVersion?: string;
}

const http = new HttpClient({ method: 'POST', timeout: TIMEOUT_MS });

/** Asks the package service what is newer. */
export async function queryPackages<T>(url: string, request: FirmwareCheckRequest): Promise<T | undefined> {
  const { data } = await http.send<{ code: number; data?: T }>({ url, data: request });
  if (data.code !== 0) throw ['check should update version code', data.code];
  return data.data;
}
