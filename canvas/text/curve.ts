import { applyMatrix, matrixOf, rotation, translation } from '../geometry/matrix';
import { rotatePoint } from '../geometry/points';
import { addPointToBounds, boundsToRect, emptyBounds } from '../geometry/rects';
import type { Matrix, Point, Rect } from '../geometry/types';
import { type FontData, type GlyphRecord, glyphOf, signsIn } from './font-data';
import { type PlacedGlyph, spacesOf } from './placement';
import type { TextStyle } from './text-style';

/** An arc along which a line of text runs. Lengths along it correspond to x on the straight line. */
export class CurveArc {
  /** The centre. */
  readonly c: Point;
  /** The point where the arc touches the straight line. */
  readonly a: Point;
  /** The point at length 0. */
  readonly o: Point;
  readonly oNormalsRotation: number;

  constructor(
    readonly radius: number,
    readonly ccw: boolean,
    anchor: Point,
  ) {
    const side = ccw ? -1 : 1;
    this.a = anchor;
    this.c = { x: anchor.x, y: anchor.y + side * radius };
    this.oNormalsRotation = (-side * anchor.x) / radius;
    this.o = rotatePoint(anchor, this.oNormalsRotation, this.c);
  }

  /** The transform at a length along the arc. If a point is given, it is moved onto the arc. */
  getTransformAt(length: number, point?: Point): { position: Point; rotation: number; matrix: Matrix } {
    const angle = ((this.ccw ? -1 : 1) * length) / this.radius;
    const position = rotatePoint(this.o, angle, this.c);
    const turn = this.oNormalsRotation + angle;
    const from = point ?? this.o;
    const matrix = matrixOf(
      translation(-from.x, -from.y),
      rotation(point ? turn : angle),
      translation(position.x, position.y),
    );
    return { position, rotation: turn, matrix };
  }
}

export interface CurveInfo {
  /** 0 for a straight text, 1 if the centre lies below it, -1 if it lies above. */
  curveDir: number;
  curveAnchor: Point;
  curveRadius?: number;
  /** One arc for each line, all with the same centre. */
  linePaths?: CurveArc[];
  glyphOffsetX?: number;
  /** The height at which a sign sits on the arc: its baseline, or the height of capitals. */
  glyphOffsetY?: number;
  /** The index of the line nearest to the centre. */
  curveBaselineIndex?: number;
  /** The arc through the anchor and the handle. */
  handlePath?: CurveArc;
}

/** The radius of the circle through the anchor and the handle. Its centre lies directly above or below the anchor. */
export function calcCurveRadiusByHandle({ x, y }: Point): number {
  return (x * x + y * y) / (2 * Math.abs(y));
}

export function calcCurveAnchorX(align: string, { x, width }: Rect): number {
  if (align === 'right') return x + width;
  return align === 'center' ? x + width / 2 : x;
}

export const calcCurveAnchorY = ({ y, height }: Rect): number => y + height / 2;

/** Used instead of a radius of 0. A line exactly at the centre would have no direction. */
const NO_RADIUS = 1e-6;

export function calcTextCurvePath(
  signedRadius: number,
  offset = 0,
  anchorX = 0,
  anchorY = 0,
): CurveArc | null {
  if (signedRadius === 0) return null;
  const radius = Math.abs(signedRadius) + offset || NO_RADIUS;
  return new CurveArc(radius, signedRadius < 0, { x: anchorX, y: anchorY });
}

/** The middle of the glyph, at which it is placed on an arc. */
export function glyphCentre(glyph: GlyphRecord | undefined): number {
  const middle = glyph ? (glyph.bbox.minX + glyph.bbox.maxX) / 2 : 0;
  return Number.isFinite(middle) ? middle : (glyph?.advanceWidth ?? 0) / 2;
}

/** The box of the glyphs when they lie on straight lines. */
function straightBounds(glyphs: readonly PlacedGlyph[], lines: readonly string[], fontData: FontData): Rect {
  const bounds = emptyBounds();
  forEachGlyph(glyphs, lines, fontData, ({ x, y }, { bbox, dPath }) => {
    if (!dPath) return;
    addPointToBounds(bounds, x + bbox.minX, y - bbox.maxY);
    addPointToBounds(bounds, x + bbox.maxX, y - bbox.minY);
  });
  return bounds.minX > bounds.maxX ? { x: 0, y: 0, width: 0, height: 0 } : boundsToRect(bounds);
}

function forEachGlyph(
  glyphs: readonly PlacedGlyph[],
  lines: readonly string[],
  fontData: FontData,
  visit: (placed: PlacedGlyph, glyph: GlyphRecord, line: number) => void,
): void {
  let next = 0;
  lines.forEach((line, at) => {
    for (const sign of signsIn(line, fontData)) {
      const glyph = glyphOf(fontData, sign);
      const placed = glyph && glyphs[next++];
      if (placed) visit(placed, glyph, at);
    }
  });
}

/** Bends glyphs that lie on straight lines, according to the style. */
export function updateTextCurveEffect(
  glyphs: readonly PlacedGlyph[],
  style: Pick<TextStyle, 'align' | 'curveX' | 'curveY' | 'letterSpacing' | 'leading'>,
  lines: readonly string[],
  fontData: FontData,
): CurveInfo {
  const bounds = straightBounds(glyphs, lines, fontData);
  const x = calcCurveAnchorX(style.align, bounds);
  const y = calcCurveAnchorY(bounds);
  const curveAnchor = { x, y };
  const curveDir = Math.sign(style.curveY) || 0;
  if (curveDir === 0) return { curveDir, curveAnchor };

  const { lineHeight, capHeight } = fontData.fontInfo;
  const curveRadius = curveDir * calcCurveRadiusByHandle({ x: style.curveX, y: style.curveY });
  const pitch = lineHeight + spacesOf(style).lineSpace;
  const glyphOffsetY = curveDir > 0 ? 0 : -capHeight;
  const linePaths = lines.map((_, at) => {
    const reference = at * pitch + glyphOffsetY;
    return calcTextCurvePath(curveRadius, -curveDir * (reference - y), x, reference)!;
  });
  const info: CurveInfo = {
    curveDir,
    curveRadius,
    linePaths,
    glyphOffsetX: 0,
    glyphOffsetY,
    curveAnchor,
    curveBaselineIndex: curveDir > 0 ? lines.length - 1 : 0,
    handlePath: calcTextCurvePath(curveRadius, 0, x, y)!,
  };
  applyTextCurve(glyphs, info, lines, fontData);
  return info;
}

export function applyTextCurve(
  glyphs: readonly PlacedGlyph[],
  { linePaths = [], glyphOffsetX = 0, glyphOffsetY = 0 }: CurveInfo,
  lines: readonly string[],
  fontData: FontData,
): void {
  forEachGlyph(glyphs, lines, fontData, (placed, glyph, line) => {
    const centre = { x: glyphCentre(glyph), y: glyphOffsetY };
    const { rotation: turn, matrix } = linePaths[line]!.getTransformAt(
      placed.x + centre.x - glyphOffsetX,
      centre,
    );
    const origin = applyMatrix(matrix, { x: 0, y: 0 });
    placed.rotation = turn;
    placed.x = origin.x;
    placed.y = origin.y;
  });
}
