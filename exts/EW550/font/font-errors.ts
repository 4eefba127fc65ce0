import { isRecord } from '@/common/records';

/** Why a write with new material names has failed. */
export const FontSupplementError = {
  PRESET_MISMATCH: {
    code: 'EW_FONT_PRESET_MISMATCH',
    message: 'preset fingerprint mismatch between app charset and device firmware',
  },
  BUILD_FAILED: { code: 'EW_FONT_BUILD_FAILED', message: 'font supplement backend build failed' },
  SEND_REJECTED: { code: 'EW_FONT_SEND_REJECTED', message: 'device rejected font package request' },
  DEVICE_BUSY: { code: 'EW_FONT_DEVICE_BUSY', message: 'device busy with another font update' },
  DOWNLOAD_FAILED: { code: 'EW_FONT_DOWNLOAD_FAILED', message: '' },
  VERIFY_FAILED: { code: 'EW_FONT_VERIFY_FAILED', message: '' },
  UPDATE_FAILED: { code: 'EW_FONT_UPDATE_FAILED', message: '' },
  REPORT_TIMEOUT: { code: 'EW_FONT_REPORT_TIMEOUT', message: '' },
  WRITE_VERIFY_FAILED: {
    code: 'EW_MATERIAL_VERIFY_FAILED',
    message: 'material write verify-read mismatch (slot possibly overwritten by device derivation)',
  },
} as const;

export interface FailureRecord {
  code: string;
  message: string;
}

/** Plain records, like the failures of the framework's checks. */
export function fontFailure(name: keyof typeof FontSupplementError, message?: string): FailureRecord {
  const { code, message: usual } = FontSupplementError[name];
  return { code, message: message ?? usual };
}

/** The machine writes its codes as numbers or as text. */
export function numericCode(value: unknown): number | undefined {
  const code = (value as { code?: unknown } | null | undefined)?.code;
  if (typeof code === 'number') return code;
  return typeof code === 'string' && /^\d+$/.test(code) ? Number(code) : undefined;
}

/** The payload of an answer, which may lie one level deeper. */
export function infoRecord(reply: unknown): Record<string, unknown> | undefined {
  if (!isRecord(reply)) return undefined;
  if (isRecord(reply.info)) return reply.info;
  return isRecord(reply.data) && isRecord(reply.data.info) ? reply.data.info : undefined;
}
