import type { ResolvedPreset } from './preset';

/** All Unicode spaces except the ordinary one and the no-break space, which the machine's font has. */
const UNICODE_SPACES = /[\u1680\u2000-\u200a\u202f\u205f\u3000]/g;

export const normalizeSpaces = (text: string): string => text.replace(UNICODE_SPACES, ' ');

/** Control characters, emoji and spaces never need a glyph. */
function counts(character: string): boolean {
  const point = character.codePointAt(0) ?? 0;
  return point >= 32 && point <= 0xffff && normalizeSpaces(character) === character;
}

export const countedCodePoints = (text: string): number[] =>
  [...text].filter(counts).map((character) => character.codePointAt(0)!);

/** In the order of their first appearance. */
export const uniqueCodePoints = (texts: readonly string[]): number[] => [
  ...new Set(texts.flatMap(countedCodePoints)),
];

export function charsOutsidePreset(
  input: string | readonly string[],
  { codepoints }: Pick<ResolvedPreset, 'codepoints'>,
): string[] {
  const missing = uniqueCodePoints([...input]).filter((point) => !codepoints.has(point));
  return missing.map((point) => String.fromCodePoint(point));
}
