/*
 * Measures a text at the size of its font data: the visible ink, the em boxes and the advances of
 * its signs, its lines and the whole. `measureTextJSON` settles the style and font data,
 * `measureLines` aligns and stacks the lines, and `measureLine` walks through the signs of one
 * line and joins their boxes. If the curve info has an arc for a line, the boxes follow the bent
 * signs, while the straight em boxes stay where the line was before.
 */
import { translation } from '../geometry/matrix';
import { MatrixBBox } from '../geometry/matrix-bbox';
import { addPointToBounds, emptyBounds } from '../geometry/rects';
import { alignOffset } from '../geometry/sizes';
import type { Bounds, Matrix } from '../geometry/types';
import { defaultTextStyle } from '../vocab/defaults';
import { type CurveArc, type CurveInfo, glyphCentre } from './curve';
import type { FontData, FontInfo, GlyphRecord } from './font-data';
import { fontHooks } from './font-hooks';
import { splitTextToLines } from './graphemes';
import { calcLineAdvWidth, spacesOf, walkLine } from './placement';
import type { TextStyle } from './text-style';
import { REFERENCE_EM, REFERENCE_FONT_SIZE } from './units';

/** The box of the visible part, with its sides as numbers, and the space that it takes. */
export interface Metric {
  bbox: MatrixBBox;
  x: number;
  y: number;
  width: number;
  height: number;
  advWidth: number;
  advHeight: number;
}

export interface CharMetrics extends Metric {
  /** Empty for the end of a line. */
  char: string;
  /** The index in the whole text, where each line break counts as one character. */
  index: number;
  /** From the ascent to the descent, and as wide as the sign with the gap after it. */
  emBox: MatrixBBox;
  /** The same box before the line was bent. */
  straightEmBox: MatrixBBox;
}

export interface LineMetrics extends Metric {
  /**
   * Keyed by the index in the whole text. The end of the line has an entry too, with an empty
   * sign.
   */
  charMetrics: Map<number, CharMetrics>;
  emBox: MatrixBBox;
  straightEmBox: MatrixBBox;
  lineOffsetX: number;
  /** The height of the baseline. */
  lineOffsetY: number;
  lineHeight: number;
  charStartIndex: number;
}

export interface LinesMetrics extends Metric {
  /** The visible width of the widest line. */
  maxWidth: number;
  maxAdvWidth: number;
  lineMetrics: LineMetrics[];
  emBox: MatrixBBox;
}

export interface TextMetrics extends LinesMetrics {
  fontData: FontData;
  /**
   * The font size divided by the reference size. The boxes and advances here are not yet
   * multiplied by it.
   */
  fontScale: number;
  glyphSpace: number;
  lineSpace: number;
}

export function createMetric(
  minX: number,
  minY: number,
  maxX: number,
  maxY: number,
  advWidth: number,
  advHeight: number,
): Metric {
  const bbox = new MatrixBBox({ minX, minY, maxX, maxY });
  return { bbox, x: minX, y: minY, width: maxX - minX, height: maxY - minY, advWidth, advHeight };
}

interface LineOptions {
  glyphSpace?: number;
  lineOriginX?: number;
  lineOriginY?: number;
  charStartIndex?: number;
  linePath?: CurveArc;
  curveInfo?: CurveInfo;
}

/** What all signs of a line have in common. */
interface LineFrame extends Required<Pick<LineOptions, 'glyphSpace' | 'lineOriginX' | 'lineOriginY'>> {
  fontInfo: FontInfo;
  linePath?: CurveArc;
  curveInfo?: CurveInfo;
}

/** The boxes are computed only on demand: a long text is measured after every key, but few of its boxes are ever used. */
class SignMetrics implements CharMetrics {
  /**
   * Each box is kept after its first use, so the frame, the arc and the glyph must not change
   * afterwards.
   */
  private ink?: MatrixBBox;
  private em?: MatrixBBox;
  private straightEm?: MatrixBBox;

  constructor(
    private readonly frame: LineFrame,
    readonly char: string,
    readonly index: number,
    private readonly offset: number,
    private readonly glyph: GlyphRecord | undefined,
  ) {}

  /**
   * This and the next three values are relative to the sign's own origin on the baseline. Only the
   * boxes include its place in the line.
   */
  get x(): number {
    return this.glyph?.bbox.minX ?? 0;
  }

  /**
   * The glyph's box has its y axis pointing up, so its top is at -maxY. Without a glyph, the sign
   * has no width but the height of a capital.
   */
  get y(): number {
    return this.glyph ? -this.glyph.bbox.maxY : -this.frame.fontInfo.capHeight;
  }

  get width(): number {
    return this.glyph ? this.glyph.bbox.maxX - this.glyph.bbox.minX : 0;
  }

  get height(): number {
    return this.glyph ? this.glyph.bbox.maxY - this.glyph.bbox.minY : this.frame.fontInfo.capHeight;
  }

  get advWidth(): number {
    return this.glyph?.advanceWidth ?? 0;
  }

  get advHeight(): number {
    return this.glyph?.advanceHeight ?? 0;
  }

  get bbox(): MatrixBBox {
    const { x, y, width, height } = this;
    this.ink ??= new MatrixBBox({ minX: x, minY: y, maxX: x + width, maxY: y + height }, this.matrix);
    return this.ink;
  }

  get emBox(): MatrixBBox {
    this.em ??= new MatrixBBox(this.emSides, this.matrix);
    return this.em;
  }

  get straightEmBox(): MatrixBBox {
    this.straightEm ??= new MatrixBBox(this.emSides, this.straightMatrix);
    return this.straightEm;
  }

  /**
   * Shared by the straight and the bent box, which differ only in their matrix. The descent is
   * negative, so its side lies below the baseline: an ascent of 10 and a descent of -3 give -10 to
   * 3.
   */
  private get emSides(): Bounds {
    const { fontInfo, glyphSpace } = this.frame;
    const maxX = this.glyph ? this.glyph.advanceWidth + glyphSpace : 0;
    return { minX: 0, minY: -fontInfo.ascent, maxX, maxY: -fontInfo.descent };
  }

  private get straightMatrix(): Matrix {
    return translation(this.frame.lineOriginX + this.offset, this.frame.lineOriginY);
  }

  /**
   * Follows the same rule as `applyTextCurve`: the middle of the glyph is set on the arc, at the
   * length that it had on the straight line. If only one of the two changes, the boxes no longer
   * fit the drawn glyphs.
   */
  private get matrix(): Matrix {
    const { linePath, curveInfo, lineOriginX } = this.frame;
    if (!linePath) return this.straightMatrix;
    const { glyphOffsetX = 0, glyphOffsetY = 0 } = curveInfo ?? {};
    const centre = glyphCentre(this.glyph);
    const length = lineOriginX + this.offset + centre - glyphOffsetX;
    return linePath.getTransformAt(length, { x: centre, y: glyphOffsetY }).matrix;
  }
}

/** Measures every sign of a line, and its end, where the caret can be, too. */
export function measureLine(
  line: string,
  fontData: FontData,
  {
    glyphSpace = 0,
    lineOriginX = 0,
    lineOriginY = 0,
    charStartIndex = 0,
    linePath,
    curveInfo,
  }: LineOptions = {},
): LineMetrics {
  const { fontInfo } = fontData;
  const { ascent, descent, lineHeight } = fontInfo;
  const frame: LineFrame = { fontInfo, glyphSpace, lineOriginX, lineOriginY, linePath, curveInfo };
  const charMetrics = new Map<number, CharMetrics>();
  const ink = emptyBounds();
  const em = emptyBounds();
  let advHeight = 0;

  const add = (sign: string, index: number, x: number, glyph?: GlyphRecord) => {
    const metrics = new SignMetrics(frame, sign, charStartIndex + index, x, glyph);
    charMetrics.set(metrics.index, metrics);
    advHeight = Math.max(advHeight, metrics.advHeight);
    const { x: left, y: top, width, height } = metrics;
    // A glyph record can have a box without finite sides. Such a sign adds no ink, as it would
    // spoil the sums, but it still takes its space.
    const hasInk = Number.isFinite(width);
    // On an arc each box is turned differently, so it has to be computed. A straight line needs
    // only sums, which avoids creating boxes for its signs.
    if (linePath) {
      if (hasInk) join(ink, metrics.bbox.getMatrixBounds());
      join(em, metrics.emBox.getMatrixBounds());
    } else if (hasInk) {
      const startX = lineOriginX + x + left;
      addPointToBounds(ink, startX, lineOriginY + top);
      addPointToBounds(ink, startX + width, lineOriginY + top + height);
    }
  };
  const end = walkLine(line, fontData, glyphSpace, add);
  // The end has a finite width of 0, so it counts as ink. An empty line therefore gets a box
  // without width, as high as a capital, instead of an empty one.
  add('', line.length, end);

  const straightEm = {
    minX: lineOriginX,
    minY: lineOriginY - ascent,
    maxX: lineOriginX + end,
    maxY: lineOriginY - descent,
  };
  return {
    ...createMetric(ink.minX, ink.minY, ink.maxX, ink.maxY, end, advHeight),
    charMetrics,
    emBox: new MatrixBBox(linePath ? em : straightEm),
    straightEmBox: new MatrixBBox(straightEm),
    lineOffsetX: lineOriginX,
    lineOffsetY: lineOriginY,
    lineHeight,
    charStartIndex,
  };
}

function join(bounds: Bounds, { minX, minY, maxX, maxY }: Bounds): void {
  addPointToBounds(bounds, minX, minY);
  addPointToBounds(bounds, maxX, maxY);
}

interface LinesOptions {
  lineSpace?: number;
  glyphSpace?: number;
  align?: string;
  curveInfo?: CurveInfo;
  /** Leaves out the gap after the last sign of each line. */
  removeLastCharSpace?: boolean;
}

export function measureLines(
  lines: readonly string[],
  fontData: FontData,
  lineHeight: number,
  { lineSpace = 0, glyphSpace = 0, align = 'left', curveInfo, removeLastCharSpace }: LinesOptions = {},
): LinesMetrics {
  // All widths are needed before the first line can be placed, since lines are aligned within the
  // widest one.
  const { linesWidth, maxWidth } = calcLineAdvWidth(lines, fontData, glyphSpace, removeLastCharSpace);
  let charStartIndex = 0;
  // The first baseline is at 0, so most of the first line has negative heights. With a line height
  // of 14 and a space of 2, the third baseline is at 32.
  const lineMetrics = lines.map((line, at) => {
    const metrics = measureLine(line, fontData, {
      glyphSpace,
      lineOriginX: alignOffset(align, maxWidth, linesWidth[at]!),
      lineOriginY: at * (lineHeight + lineSpace),
      charStartIndex,
      linePath: curveInfo?.linePaths?.[at],
      curveInfo,
    });
    // The 1 stands for the line break, even if that is "\r\n". In "ab\ncd" the lines start at 0
    // and 3, and index 2 is the end of the first.
    charStartIndex += line.length + 1;
    return metrics;
  });
  const ink = emptyBounds();
  const em = emptyBounds();
  for (const { bbox, emBox } of lineMetrics) {
    join(ink, bbox);
    join(em, emBox);
  }
  // Sums the tallest advance of each line, not the distances between baselines. An empty line adds
  // 0, but the space around it still counts: three lines of 10 with a space of 2 give 34.
  const heights = lineMetrics.reduce((sum, { advHeight }) => sum + advHeight, 0);
  const advHeight = heights + Math.max(0, lines.length - 1) * lineSpace;
  return {
    ...createMetric(ink.minX, ink.minY, ink.maxX, ink.maxY, maxWidth, advHeight),
    maxWidth: lineMetrics.reduce((widest, { width }) => Math.max(widest, width), 0),
    maxAdvWidth: maxWidth,
    lineMetrics,
    emBox: new MatrixBBox(em),
  };
}

/** Uses the given font data, or asks for the font's. Undefined without either. */
export function measureTextJSON(
  text: string,
  style: Partial<TextStyle>,
  fontData?: FontData | null,
  curveInfo?: CurveInfo,
  removeLastCharSpace = false,
): TextMetrics | undefined {
  const full: TextStyle = { ...defaultTextStyle, ...style };
  const { fontFamily, fontSubfamily, fontSource, isUppercase, align } = full;
  const shown = isUppercase ? text.toUpperCase() : text;
  // The hook gets the text as typed along with `isUppercase`, and has to provide the capitals
  // itself. Font data passed in must already contain the signs as shown.
  const data =
    fontData ??
    fontHooks.measureText({
      fontFamily,
      fontSubfamily,
      fontSource,
      text,
      fontSize: REFERENCE_EM,
      isUppercase,
    });
  // This also happens while a font is still loading, so callers must be ready to measure again
  // later.
  if (!data) return undefined;
  const spaces = spacesOf(full);
  // A size that is NaN or infinite counts as the reference size, which gives a scale of 1.
  const fontSize = Number.isFinite(full.fontSize) ? full.fontSize : REFERENCE_FONT_SIZE;
  return {
    ...measureLines(splitTextToLines(shown), data, data.fontInfo.lineHeight, {
      ...spaces,
      align,
      curveInfo,
      removeLastCharSpace,
    }),
    ...spaces,
    fontData: data,
    fontScale: fontSize / REFERENCE_FONT_SIZE,
  };
}

/** The fields of a text display that are needed to measure it. */
export interface MeasuredText {
  text: string;
  style: TextStyle;
  fontData: FontData | null;
  curveInfo?: CurveInfo;
}

export function measureTextDisplay(
  { text, style, fontData, curveInfo }: MeasuredText,
  removeLastCharSpace = false,
): TextMetrics | undefined {
  // If the display has no font data, the font hooks are asked for them.
  return measureTextJSON(text, style, fontData, curveInfo, removeLastCharSpace);
}
