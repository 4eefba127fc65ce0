import { maskedJson } from '@/common/masked-json';
import { isRecord } from '@/common/records';

const MAX_TEXT = 2000;

function sizeOf(value: unknown): number | undefined {
  if (value instanceof Blob) return value.size;
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value.byteLength;
  return typeof value === 'string' && value.length > MAX_TEXT ? value.length : undefined;
}

function withoutContent(value: unknown): unknown {
  const size = sizeOf(value);
  return size === undefined ? value : `<${size} bytes>`;
}

/** What a log line shows of a request or reply: no credentials, and of a file only its size. */
export function logCopy(value: unknown): string {
  const shown = isRecord(value) ? { ...value, data: withoutContent(value.data) } : withoutContent(value);
  return maskedJson(shown).slice(0, MAX_TEXT);
}

/** Shows enough of a token to tell two apart. */
export function maskToken(token: string): string {
  return token.length > 12 ? `${token.slice(0, 3)}***${token.slice(-3)}` : '***';
}
