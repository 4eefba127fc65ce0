import { alignOffset } from '../geometry/sizes';
import type { Point } from '../geometry/types';
import { type FontData, type GlyphRecord, glyphOf, signsIn } from './font-data';
import type { TextStyle } from './text-style';
import { calSpaceByFontSize, REFERENCE_FONT_SIZE, SPACING_UNIT } from './units';

/** The object to be placed: a sign's display, or any record. */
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

/**
 * Called for each sign, with its index in the line's text and its place on the line. A sign without a glyph takes no space.
 */
type VisitSign = (sign: string, index: number, x: number, glyph: GlyphRecord | undefined) => void;

/**
 * Goes along a line and returns the place after its last sign. Creates no objects, as it runs for every sign after every
 * key.
 */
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

/** The width of each line, and of the widest one. The gap after a line's last sign is included unless it is removed. */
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

/** Places the glyphs on straight lines. There is one for each sign with an outline. The first baseline is at the origin. */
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
