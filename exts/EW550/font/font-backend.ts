/*
 * Asks an HTTP service for preset charsets and font packages, and turns its replies into typed
 * results. Both public methods go through send, which adds the address and the token and reduces
 * the reply to a record. They then check the code and the fields themselves. A reply that falls
 * short becomes a FontBackendError, while errors of the HTTP client pass through unchanged.
 */
import { HttpClient, type HttpRequest } from '@/common/http-client';
import { isRecord, type PlainRecord } from '@/common/records';
import type { PresetRecord } from './preset';

const SERVICE = '/kelto-api/v1/device/user/font';
const TIMEOUT_MS = 30_000;

/** The service has answered, but without what was asked for. */
export class FontBackendError extends Error {
  override readonly name = 'FontBackendError';

  constructor(
    readonly code: unknown,
    message: string,
  ) {
    super(message);
  }
}

/** A package of glyphs that the machine can fetch. */
export interface FontPackageResult {
  url: string;
  pkgLen: number;
  pkgCrc32: string;
  glyphCnt: number;
  truncated: boolean;
  presetFingerprint: string;
  /** The characters that the service can't draw. */
  missing: string[];
}

export interface FontPackageRequest {
  chars: string;
  presetFingerprint: string;
}

interface Reply {
  code?: unknown;
  message?: string;
  data?: unknown;
}

/** The maker's font service. Both getters are called for every request, as the user may have signed in meanwhile. */
export class FontPackageBackend {
  private readonly http = new HttpClient({ timeout: TIMEOUT_MS });

  constructor(private readonly access: { getApiBase(): string; getUtoken(): string }) {}

  async fetchPresetCharset(fingerprint: string): Promise<PresetRecord> {
    const { code, message = '', data } = await this.send('preset', { params: { fingerprint } });
    // The code has to be the number 0; the text '0' counts as a failure.
    if (code === 0 && isRecord(data) && data.preset24) return data.preset24 as PresetRecord;
    throw new FontBackendError(code, `preset charset fetch failed: code=${code} msg=${message}`);
  }

  async buildFontPackage({ chars, presetFingerprint }: FontPackageRequest): Promise<FontPackageResult> {
    const request = { method: 'POST', data: { chars, presetFingerprint } };
    const { code, message = '', data } = await this.send('package', request);
    if (code !== 0 || !isRecord(data)) {
      throw new FontBackendError(code, `font package build failed: code=${code} msg=${message}`);
    }
    // A reply with code 0 can still lack a field, so the error thrown here carries the code 0.
    if (!isPackage(data)) {
      const fields = 'url/pkgLen/pkgCrc32/glyphCnt';
      throw new FontBackendError(code, `font package response missing required fields (${fields})`);
    }
    const { url, pkgLen, pkgCrc32, glyphCnt, truncated, missing } = data;
    // Only an exact true counts as truncated, an absent fingerprint falls back to the requested
    // one, and a missing that is no list becomes an empty one.
    return {
      url,
      pkgLen,
      pkgCrc32,
      glyphCnt,
      truncated: truncated === true,
      presetFingerprint: String(data.presetFingerprint ?? presetFingerprint),
      missing: Array.isArray(missing) ? missing : [],
    };
  }

  private async send(name: string, request: HttpRequest): Promise<Reply> {
    const { getApiBase, getUtoken } = this.access;
    // Trailing slashes of the base are cut, since SERVICE begins with its own.
    const url = `${getApiBase().replace(/\/+$/, '')}${SERVICE}/${name}`;
    const { data } = await this.http.send({ ...request, url, headers: { utoken: getUtoken() } });
    // A reply that is no record becomes {}, whose undefined code then fails the callers' check for
    // 0.
    return isRecord(data) ? data : {};
  }
}

type Package = PlainRecord & Pick<FontPackageResult, 'url' | 'pkgLen' | 'pkgCrc32' | 'glyphCnt'>;

const isPackage = (data: PlainRecord): data is Package =>
  typeof data.url === 'string' &&
  typeof data.pkgLen === 'number' &&
  typeof data.pkgCrc32 === 'string' &&
  typeof data.glyphCnt === 'number';
