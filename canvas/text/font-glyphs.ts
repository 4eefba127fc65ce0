/*
 * Turns the outlines and measures that opentype.js reads from a font into glyph records and font
 * info, scaled from font units to the reference em. A sign is reduced to the characters to draw,
 * each of which becomes a piece with an outline, a box and an advance. Pieces follow one another
 * by their advances, except accents, which are set on the first piece. At the end all pieces are
 * joined into one path, from which the box and bearings are taken.
 */
import type { DrawCommand, Font } from 'opentype.js/dist/opentype.mjs';
import { PathData } from '../geometry/path-data';
import type { Rect } from '../geometry/types';
import type { FontInfo, GlyphRecord } from './font-data';
import { REFERENCE_EM } from './units';

/** Characters that only affect other signs or line breaks, and are invisible themselves. */
const INVISIBLE = /\p{Default_Ignorable_Code_Point}/gu;
const MARK = /^\p{M}$/u;
const DECIMALS = 10_000;

/**
 * Adding 0 turns a negative zero, as the rounding of -0.00001 gives, into a plain 0.
 */
const rounded = (value: number) => Math.round(value * DECIMALS) / DECIMALS + 0;

export function readFontInfo({ unitsPerEm, ascender, descender, tables }: Font): FontInfo {
  const length = (units: number) => rounded((units * REFERENCE_EM) / unitsPerEm);
  const { lineGap } = tables.hhea;
  return {
    unitsPerEm,
    lineHeight: length(ascender - descender + lineGap),
    ascent: length(ascender),
    descent: length(descender),
    capHeight: length(tables.os2?.sCapHeight || 0.7 * unitsPerEm),
    xHeight: length(tables.os2?.sxHeight || 0.5 * unitsPerEm),
    lineGap: length(lineGap),
  };
}

/** The characters that are drawn for a sign. Most letters with accents are a single character. */
export function charactersOf(sign: string): string[] {
  return [...sign.normalize('NFC').replace(INVISIBLE, '')];
}

interface Piece {
  path: PathData;
  box: Rect;
  advance: number;
}

/** The outline of a sign. Undefined if the font lacks one of its characters. */
export function readGlyph(
  sign: string,
  fontFor: (character: string) => Font | undefined,
  { ascent, xHeight }: FontInfo,
): GlyphRecord | undefined {
  const pieces: Piece[] = [];
  for (const character of charactersOf(sign)) {
    const font = fontFor(character);
    const glyph = font?.charToGlyph(character);
    // Index 0 is the font's glyph for missing characters. One such character makes the whole sign
    // undefined, so a sign is never drawn in part.
    if (!font || !glyph?.index) return undefined;
    const path = new PathData();
    for (const command of glyph.getPath(0, 0, REFERENCE_EM).commands) path.addCommand(toPathCommand(command));
    const advance = ((glyph.advanceWidth ?? 0) * REFERENCE_EM) / font.unitsPerEm;
    const piece = { path, box: path.getCurveBounds(), advance };
    // A mark with no piece before it is placed like any other character.
    const base = pieces[0];
    if (base && MARK.test(character)) pieces.push(placeMark(piece, base.box, xHeight));
    else
      pieces.push(
        moved(
          piece,
          pieces.reduce((sum, before) => sum + before.advance, 0),
          0,
        ),
      );
  }
  if (pieces.length === 0) return undefined;

  const whole = PathData.fromCommands(pieces.flatMap(({ path }) => path.commands));
  // The path's y axis points down but the record's box points up, so the sides swap: a y of -7
  // with a height of 9 gives a maxY of 7 and a minY of -2.
  const { x, y, width, height } = whole.getCurveBounds();
  return {
    dPath: whole.transform(undefined, { fractionPrecision: 4 }).toString(),
    advanceWidth: rounded(pieces.reduce((sum, { advance }) => sum + advance, 0)),
    advanceHeight: REFERENCE_EM,
    leftBearing: rounded(x),
    topBearing: rounded(ascent + y),
    bbox: { minX: rounded(x), minY: rounded(-y - height), maxX: rounded(x + width), maxY: rounded(-y) },
  };
}

function toPathCommand(command: DrawCommand): { type: DrawCommand['type']; values: number[] } {
  const { type } = command;
  if (type === 'Z') return { type, values: [] };
  if (type === 'Q') return { type, values: [command.x1, command.y1, command.x, command.y] };
  if (type === 'C')
    return { type, values: [command.x1, command.y1, command.x2, command.y2, command.x, command.y] };
  return { type, values: [command.x, command.y] };
}

const moved = ({ path, box, advance }: Piece, dx: number, dy: number): Piece => ({
  path: path.transform({ a: 1, b: 0, c: 0, d: 1, tx: dx, ty: dy }),
  box: { ...box, x: box.x + dx, y: box.y + dy },
  advance,
});

/** Places an accent for which there is no combined letter: over the middle of the letter, and higher if that is tall. */
function placeMark(mark: Piece, base: Rect, xHeight: number): Piece {
  const dx = base.x + base.width / 2 - mark.box.x - mark.box.width / 2;
  // A mark counts as above if its lower edge is higher than half the x-height; others, such as a
  // cedilla, keep their height. With an x-height of 5, a letter whose top is at -7 raises the mark
  // by 2, while one with its top at -4 leaves it in place.
  const isAbove = mark.box.y + mark.box.height < -xHeight / 2;
  const dy = isAbove ? Math.min(0, base.y + xHeight) : 0;
  return { ...moved(mark, dx, dy), advance: 0 };
}
