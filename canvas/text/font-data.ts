import { splitGraphemes, splitTextToLines } from './graphemes';

// All lengths are millimetres at the reference size.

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
  /** SVG path data: y points down, the baseline lies at 0. */
  dPath: string;
  advanceWidth: number;
  advanceHeight: number;
  leftBearing: number;
  topBearing: number;
  /** Here y points up. */
  bbox: { minX: number; minY: number; maxX: number; maxY: number };
}

/** What a text needs of its font. Records of designs carry it, so that they show the same without the font. */
export interface FontData {
  fontInfo: FontInfo;
  /** By sign, as `splitGraphemes` gives them. */
  glyphData: Record<string, GlyphRecord> | null;
}

export function glyphOf({ glyphData }: FontData, sign: string): GlyphRecord | undefined {
  return glyphData && Object.hasOwn(glyphData, sign) ? glyphData[sign] : undefined;
}

/** The font's data with no other glyphs than those of the text. */
export function trimFontData(fontData: FontData, text: string): FontData {
  const { glyphData } = fontData;
  if (!glyphData) return fontData;
  const trimmed: Record<string, GlyphRecord> = {};
  for (const sign of signsOf(text)) {
    const glyph = glyphOf(fontData, sign);
    if (glyph) trimmed[sign] = glyph;
  }
  return { ...fontData, glyphData: trimmed };
}

/** Each sign of the text once, without line breaks. */
export function signsOf(text: string): Set<string> {
  const signs = new Set<string>();
  for (const line of splitTextToLines(text)) for (const sign of splitGraphemes(line)) signs.add(sign);
  return signs;
}
