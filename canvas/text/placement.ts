import { alignOffset } from '../geometry/sizes';
import type { Point } from '../geometry/types';
import { type FontData, type GlyphRecord, glyphOf, signsIn } from './font-data';
import type { TextStyle } from './text-style';
import { calSpaceByFontSize, REFERENCE_FONT_SIZE, SPACING_UNIT } from './units';

/** What is moved: the display of a sign, or any record. */
export interface PlacedGlyph {
  x: number;
  y: number;
  /** Radians. */
  rotation: number;
}

/** The gaps between signs and between lines, at the reference size. */
export function spacesOf({ letterSpacing, leading }: Pick<TextStyle, 'letterSpacing' | 'leading'>) {
  return {
    glyphSpace: calSpaceByFontSize(REFERENCE_FONT_SIZE, letterSpacing * SPACING_UNIT),
    lineSpace: calSpaceByFontSize(REFERENCE_FONT_SIZE, leading * SPACING_UNIT),
  };
}

/** A sign of a line: where it starts in the line's text and on the line. One without a glyph takes no room. */
type VisitSign = (sign: string, index: number, x: number, glyph: GlyphRecord | undefined) => void;

/** Walks along a line; answers where the next sign would stand. Runs at every key for every sign: makes nothing. */
export function walkLine(line: string, fontData: FontData, glyphSpace: number, visit?: VisitSign): number {
  let x = 0;
  let index = 0;
  for (const sign of signsIn(line, fontData)) {
    const glyph = glyphOf(fontData, sign);
    visit?.(sign, index, x, glyph);
    index += sign.length;
    if (glyph) x += glyph.advanceWidth + glyphSpace;
  }
  return x;
}

/** The advance width of each line and of the widest, with the gap after a line's last sign unless it is removed. */
export function calcLineAdvWidth(
  lines: readonly string[],
  fontData: FontData,
  glyphSpace: number,
  removeLastCharSpace = false,
): { linesWidth: number[]; maxWidth: number } {
  const linesWidth = lines.map((line) => {
    let glyphs = 0;
    const end = walkLine(line, fontData, glyphSpace, (_sign, _index, _x, glyph) => {
      if (glyph) glyphs++;
    });
    return removeLastCharSpace && glyphs > 0 ? end - glyphSpace : end;
  });
  return { linesWidth, maxWidth: linesWidth.reduce((widest, width) => Math.max(widest, width), 0) };
}

/** Puts the glyphs, one for each sign that has an outline, on straight lines. The first baseline lies at the origin. */
export function updateGlyphPositions(
  glyphs: readonly PlacedGlyph[],
  lines: readonly string[],
  fontData: FontData,
  style: Pick<TextStyle, 'letterSpacing' | 'leading' | 'align'>,
  origin: Point = { x: 0, y: 0 },
): { maxWidth: number; linesWidth: number[] } {
  const { glyphSpace, lineSpace } = spacesOf(style);
  const widths = calcLineAdvWidth(lines, fontData, glyphSpace, true);
  const pitch = fontData.fontInfo.lineHeight + lineSpace;
  let next = 0;
  lines.forEach((line, at) => {
    const start = origin.x + alignOffset(style.align, widths.maxWidth, widths.linesWidth[at]!);
    walkLine(line, fontData, glyphSpace, (_sign, _index, x, glyph) => {
      const placed = glyph && glyphs[next++];
      if (!placed) return;
      placed.x = start + x;
      placed.y = origin.y + at * pitch;
      placed.rotation = 0;
    });
  });
  return widths;
}
