import { applyMatrix, invertMatrix } from '../../geometry/matrix';
import type { MatrixBBox } from '../../geometry/matrix-bbox';
import { pointDistance } from '../../geometry/points';
import { pointToSegmentDistance } from '../../geometry/segments';
import type { Point } from '../../geometry/types';
import type { CurveInfo } from '../../text/curve';
import { endOfLetter, splitTextToLines } from '../../text/graphemes';
import type { CharMetrics, LineMetrics, MeasuredText, TextMetrics } from '../../text/metrics';
import { TextLayout } from '../../text/text-layout';

export interface LineHandle {
  lineIndex: number;
  line: LineMetrics;
  value: LineMetrics;
}

export interface CharHandle {
  lineIndex: number;
  /** The index in the line. */
  colIndex: number;
  charIndex: number;
  char: CharMetrics;
  value: CharMetrics;
}

/** The caret's place for a point. */
export interface GlyphHit {
  charIndex: number;
  lineIndex: number;
  onRightSide: boolean;
}

interface CharFilters {
  lineFilter?: (line: LineMetrics, lineIndex: number) => boolean;
  charFilter?: (char: CharMetrics, index: number) => boolean;
}

/**
 * The index in the upper-case text for each letter as typed. They differ as "ß" becomes "SS". Undefined if both texts have
 * the same length.
 */
function capitalsBefore(typed: string): number[] | undefined {
  if (typed.toUpperCase().length === typed.length) return undefined;
  const starts = [0];
  for (const unit of typed.split('')) starts.push(starts.at(-1)! + unit.toUpperCase().length);
  return starts;
}

/** Finds the signs of a text by their index or by a point. Created anew after every change. */
export class TextMetricsHandles {
  readonly metrics: TextMetrics | undefined;
  private readonly curveInfo: CurveInfo | undefined;
  /** The text as typed, with each line break as one character. */
  private readonly typed: string;
  private readonly starts: number[] | undefined;

  constructor(text: MeasuredText) {
    this.metrics = TextLayout.measureTextDisplay(text);
    this.curveInfo = text.curveInfo;
    this.typed = splitTextToLines(text.text).join('\n');
    this.starts = text.style.isUppercase ? capitalsBefore(this.typed) : undefined;
  }

  /** The sign at an index of the typed text. Undefined inside of a sign with several characters. */
  getChar(typedIndex: number): CharMetrics | undefined {
    const index = this.starts?.[typedIndex] ?? typedIndex;
    // The last line that begins at or before the index.
    const line = this.metrics?.lineMetrics.findLast(({ charStartIndex }) => charStartIndex <= index);
    return line?.charMetrics.get(index);
  }

  *iterateLineHandles(filter?: CharFilters['lineFilter']): Generator<LineHandle> {
    for (const [lineIndex, line] of (this.metrics?.lineMetrics ?? []).entries()) {
      if (!filter || filter(line, lineIndex)) yield { lineIndex, line, value: line };
    }
  }

  *iterateCharHandles({ lineFilter, charFilter }: CharFilters = {}): Generator<CharHandle> {
    for (const { lineIndex, line } of this.iterateLineHandles(lineFilter)) {
      let colIndex = 0;
      for (const char of line.charMetrics.values()) {
        if (!charFilter || charFilter(char, char.index))
          yield { lineIndex, colIndex, charIndex: char.index, char, value: char };
        colIndex++;
      }
    }
  }

  /** The sign under the point, in the text's own coordinates. */
  findExactGlyph(point: Point): GlyphHit | undefined {
    const lineFilter = ({ emBox }: LineMetrics) => emBox.contains(point);
    for (const handle of this.iterateCharHandles({ lineFilter })) {
      if (handle.char.emBox.contains(point)) return this.hitOf(handle, point);
    }
    return undefined;
  }

  /** The sign nearest to the point, in the line at the point's height, even if the line ends far away. */
  findNearestGlyph(point: Point): GlyphHit | undefined {
    const lines = this.linesAt(point);
    let nearest: CharHandle | undefined;
    let least = Number.POSITIVE_INFINITY;
    for (const handle of this.iterateCharHandles({ lineFilter: (line) => lines.includes(line) })) {
      const { emBox } = handle.char;
      if (emBox.contains(point)) return this.hitOf(handle, point);
      const distance = distanceToBox(point, emBox);
      if (distance < least) [nearest, least] = [handle, distance];
    }
    return nearest && this.hitOf(nearest, point);
  }

  private hitOf({ char, lineIndex }: CharHandle, point: Point): GlyphHit {
    const { emBox, index, char: sign } = char;
    const { x } = emBox.matrix ? applyMatrix(invertMatrix(emBox.matrix), point) : point;
    const onRightSide = Math.abs(x - emBox.maxX) < Math.abs(x - emBox.minX);
    const at = onRightSide ? index + sign.length : index;
    const typedIndex = this.starts?.findIndex((start) => start >= at) ?? at;
    return { charIndex: endOfLetter(this.typed, typedIndex), lineIndex, onRightSide };
  }

  private linesAt(point: Point): LineMetrics[] {
    const lines = this.metrics?.lineMetrics ?? [];
    const height = this.heightOf(point);
    const isAt = ({ emBox, straightEmBox: { minY, maxY } }: LineMetrics) =>
      height === undefined ? emBox.contains(point) : minY <= height && height <= maxY;
    const hit = lines.filter(isAt);
    if (hit.length > 0) return hit;
    const distance = ({ emBox, straightEmBox: { minY, maxY } }: LineMetrics) =>
      height === undefined
        ? distanceToBox(point, emBox)
        : Math.min(Math.abs(height - minY), Math.abs(height - maxY));
    let nearest: LineMetrics | undefined;
    for (const line of lines) if (!nearest || distance(line) < distance(nearest)) nearest = line;
    return nearest ? [nearest] : [];
  }

  /** The point's height if the text weren't bent. */
  private heightOf(point: Point): number | undefined {
    const { curveDir = 0, linePaths, glyphOffsetY = 0 } = this.curveInfo ?? {};
    if (curveDir === 0) return point.y;
    const first = linePaths?.[0];
    return first && curveDir * (first.radius - pointDistance(point, first.c)) + glyphOffsetY;
  }
}

function distanceToBox(point: Point, box: MatrixBBox): number {
  const corners = box.toPoints();
  return Math.min(
    ...corners.map((corner, at) =>
      pointToSegmentDistance(point, corner, corners[(at + 1) % corners.length]!),
    ),
  );
}
