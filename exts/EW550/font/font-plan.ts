import { countedCodePoints, uniqueCodePoints } from './characters';
import { normalizeFingerprint, type ResolvedPreset } from './preset';

/** How many glyphs the machine's supplement can hold. */
const CAPACITY = 224;
/** How much text the font service accepts in one request. */
const MOST_BYTES = 2048;

/** The machine's information on its font. */
export interface DeviceFont {
  /** The number of the supplement in use; 0 without one. */
  activeSeq: number;
  active?: boolean;
  presetFingerprint: string;
}

export type FontPlan =
  | { kind: 'SKIP_FONT'; fontSeq: number }
  | { kind: 'NEED_PACK'; fontSeq: number; charset: string[]; fellBackToExact: boolean }
  | { kind: 'ABORT_FINGERPRINT_MISMATCH'; deviceFp: string; localFp: string };

export interface PlanRequest {
  deviceFont: DeviceFont;
  preset24: ResolvedPreset;
  namesBefore: readonly string[];
  namesAfter: readonly string[];
  capacityChars?: number;
}

/** Decides whether the machine can draw the new names, or which glyphs it needs first. */
export function planFontSupplement({
  deviceFont,
  preset24,
  namesBefore,
  namesAfter,
  capacityChars = CAPACITY,
}: PlanRequest): FontPlan {
  const deviceFp = normalizeFingerprint(deviceFont.presetFingerprint);
  const localFp = normalizeFingerprint(preset24.fingerprint);
  if (deviceFp !== localFp) return { kind: 'ABORT_FINGERPRINT_MISMATCH', deviceFp, localFp };

  const activeSeq = Number.isFinite(deviceFont.activeSeq) ? deviceFont.activeSeq : 0;
  const hasSupplement = activeSeq > 0 && deviceFont.active !== false;
  // The present supplement was made for the names that the machine has.
  const supplied = new Set(hasSupplement ? namesBefore.flatMap(countedCodePoints) : []);
  const isOutside = (point: number) => !preset24.codepoints.has(point);
  const needed = uniqueCodePoints(namesAfter).filter(isOutside);
  if (needed.every((point) => supplied.has(point))) return { kind: 'SKIP_FONT', fontSeq: activeSeq };

  // The new package replaces the last one, and the press shows the old names until the write has ended. So it needs the
  // glyphs of both.
  const all = uniqueCodePoints([...namesAfter, ...namesBefore]).filter(isOutside);
  const fellBackToExact = all.length > capacityChars;
  const charset = (fellBackToExact ? needed : all).map((point) => String.fromCodePoint(point));
  return { kind: 'NEED_PACK', fontSeq: activeSeq + 1, charset, fellBackToExact };
}

/** Takes as many characters as fit into one request. After one that no longer fits, a shorter one may still fit. */
export function capCharsToBytes(charset: readonly string[]): { chars: string; droppedLocally: string[] } {
  const encoder = new TextEncoder();
  const droppedLocally: string[] = [];
  let chars = '';
  let bytes = 0;
  for (const character of charset) {
    const { length } = encoder.encode(character);
    if (bytes + length > MOST_BYTES) {
      droppedLocally.push(character);
      continue;
    }
    bytes += length;
    chars += character;
  }
  return { chars, droppedLocally };
}
