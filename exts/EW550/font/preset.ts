/*
 * Checks font records against a fingerprint computed from their characters and turns them into the
 * form used for lookups. The fingerprint is a CRC-32 over the sorted code points, so their order
 * in a record doesn't matter. The built-in record passes the same check while the module loads,
 * and a mismatch there would make the import throw.
 */
import { builtinPresetRecord } from './builtin-charset';
import { crc32 } from './crc32';

/** A font that a machine's firmware carries, as the cloud and the stored copies describe it. */
export interface PresetRecord {
  px_size: number;
  line_height: number;
  base_line: number;
  fingerprint: string;
  codepoints: number[];
}

export interface ResolvedPreset {
  fingerprint: string;
  pxSize: number;
  lineHeight: number;
  baseLine: number;
  codepoints: ReadonlySet<number>;
}

export function computeCharsetFingerprint(codepoints: readonly number[]): string {
  // Sorts a copy, and by number: [100, 66] becomes '66,100', whereas the default sort would put
  // 100 first.
  const text = [...codepoints].sort((a, b) => a - b).join(',');
  return `0x${crc32(new TextEncoder().encode(text)).toString(16).padStart(8, '0')}`;
}

export const normalizeFingerprint = (fingerprint?: string | null): string =>
  String(fingerprint ?? '')
    .trim()
    .toLowerCase();

/** Fails if the characters don't match the fingerprint. */
export function validatePresetRecord(record: PresetRecord): ResolvedPreset {
  const { codepoints, px_size: pxSize, line_height: lineHeight, base_line: baseLine } = record;
  const fingerprint = normalizeFingerprint(record.fingerprint);
  if (!Array.isArray(codepoints) || computeCharsetFingerprint(codepoints) !== fingerprint) {
    throw new Error(`the charset is not that of the fingerprint ${fingerprint}`);
  }
  return { fingerprint, pxSize, lineHeight, baseLine, codepoints: new Set(codepoints) };
}

export const builtinPreset = validatePresetRecord(builtinPresetRecord);
