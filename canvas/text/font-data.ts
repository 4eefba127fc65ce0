import { splitGraphemes, splitLetters, splitTextToLines } from './graphemes';

// All lengths are in millimetres at the reference size.

export interface FontInfo {
  unitsPerEm: number;
  lineHeight: number;
  ascent: number;
  /** Negative below the baseline. */
  descent: number;
  capHeight: number;
  xHeight: number;
  lineGap: number;
}

export interface GlyphRecord {
  /** SVG path data. The y axis points down, and the baseline is at 0. */
  dPath: string;
  advanceWidth: number;
  advanceHeight: number;
  leftBearing: number;
  topBearing: number;
  /** Here the y axis points up. */
  bbox: { minX: number; minY: number; maxX: number; maxY: number };
}

/** The part of a font that a text needs. It is saved with a design, which so looks the same without the font. */
export interface FontData {
  fontInfo: FontInfo;
  /** By sign, as split by `splitGraphemes`. */
  glyphData: Record<string, GlyphRecord> | null;
}

export function glyphOf({ glyphData }: FontData, sign: string): GlyphRecord | undefined {
  return glyphData && Object.hasOwn(glyphData, sign) ? glyphData[sign] : undefined;
}

/** The signs of a line as the font data have them. In some older designs, a letter and all its vowel signs are one sign. */
export function signsIn(line: string, fontData: FontData): readonly string[] {
  const signs = splitGraphemes(line);
  if (signs.every((sign) => glyphOf(fontData, sign))) return signs;
  const letters = splitLetters(line);
  const shown = (parts: readonly string[]) =>
    parts.reduce((sum, part) => (glyphOf(fontData, part) ? sum + part.length : sum), 0);
  return shown(letters) > shown(signs) ? letters : signs;
}

/** The font data with only the text's glyphs. */
export function trimFontData(fontData: FontData, text: string): FontData {
  const { glyphData } = fontData;
  if (!glyphData) return fontData;
  const trimmed: Record<string, GlyphRecord> = {};
  for (const sign of signsOf(text, fontData)) {
    const glyph = glyphOf(fontData, sign);
    if (glyph) trimmed[sign] = glyph;
  }
  return { ...fontData, glyphData: trimmed };
}

/** Each sign of the text once, without line breaks. */
export function signsOf(text: string, fontData?: FontData | null): Set<string> {
  const split = (line: string) => (fontData ? signsIn(line, fontData) : splitGraphemes(line));
  return new Set(splitTextToLines(text).flatMap(split));
}
