import { createTaggedLogger } from '@/common/log';
import { BoolOp, boolOp } from '../geometry/bool-op';
import { FillRule } from '../geometry/fill-rule';
import { toKitTransform } from '../geometry/kit-paths';
import { matrixOf, scaling } from '../geometry/matrix';
import { type PathData, parsePathString } from '../geometry/path-data';
import type { Matrix } from '../geometry/types';
import { isPathKitReady } from '../kit/path-kit';
import type { Triangles } from '../kit/tessellator';
import { isPaintOpaque } from '../paint/display-style';
import { MM_PER_PT } from '../vocab/constants';
import type { StrokePaint } from '../vocab/display-style';
import { fillTriangles } from './fill-triangles';
import { buildContourLine, type TriangleLists } from './line-geometry';
import { type Contour, CURVE_TOLERANCE, contoursContain, outlineOf, transformContours } from './outline';

const log = createTaggedLogger('[display]');

/**
 * How many units of the path kit a millimetre becomes. The kit rounds curves to what pixels need. But curves that are much
 * finer keep it busy for minutes if the stroke is wide, and `strokeKitPath` enlarges them, too.
 */
const KIT_UNITS = 4;

/** With more points, a path that crosses itself would keep the kit busy for seconds. */
const MOST_KIT_POINTS = 300;

export interface StrokedPath {
  path: PathData;
  /** The same path, cut into lines. */
  contours: Contour[];
  fillRule: FillRule;
}

export interface StrokeTriangles extends Triangles {
  /** True if the stroke was made without the path kit, and has to be drawn again when that is loaded. */
  isMakeshift?: boolean;
}

/** The stroke of the path after applying the matrix, in millimetres. Its width stays as the paint says. */
export function strokeTriangles(stroked: StrokedPath, matrix: Matrix, paint: StrokePaint): StrokeTriangles {
  const millimetres = { ...paint, width: paint.width * MM_PER_PT };
  // The path kit is ten times slower and only used in two cases. If the stroke is translucent, overlapping lines would show.
  // And a stroke on one side has to be cut off at the outline, as separate lines wouldn't fit at corners and curves.
  const needsKit = isOneSided(paint) || !isPaintOpaque(paint);
  if (!needsKit || isDense(stroked, matrix)) {
    return lineTriangles(stroked, matrix, millimetres);
  }
  if (!isPathKitReady()) return { ...lineTriangles(stroked, matrix, millimetres), isMakeshift: true };
  try {
    const area = strokeArea(stroked, matrix, millimetres);
    return fillTriangles(outlineOf(area.path, CURVE_TOLERANCE).contours, area.fillRule);
  } catch (error) {
    log.warn('A stroke is drawn as a plain line:', error);
    return lineTriangles(stroked, matrix, millimetres);
  }
}

function isOneSided({ alignment }: StrokePaint): boolean {
  return alignment === 0 || alignment === 1;
}

/** Counted as the canvas would draw the path. For pictures for printers, curves are cut into many more lines. */
function isDense({ path, contours }: StrokedPath, { a, b, c, d }: Matrix): boolean {
  if (countPoints(contours) <= MOST_KIT_POINTS) return false;
  const scale = Math.max(Math.hypot(a, b), Math.hypot(c, d));
  return countPoints(outlineOf(path, CURVE_TOLERANCE / scale).contours) > MOST_KIT_POINTS;
}

function countPoints(contours: Contour[]): number {
  return contours.reduce((sum, { length }) => sum + length / 2, 0);
}

function lineTriangles({ contours, fillRule }: StrokedPath, matrix: Matrix, paint: StrokePaint): Triangles {
  const lists: TriangleLists = { vertices: [], indices: [] };
  const moved = transformContours(contours, matrix);
  for (const contour of moved) {
    const isTurned = isOneSided(paint) && !isAreaOnRight(contour, moved, fillRule);
    const alignment = isTurned ? 1 - paint.alignment : paint.alignment;
    buildContourLine(contour, { ...paint, alignment }, lists);
  }
  return { elements: new Uint32Array(lists.indices), vertices: new Float32Array(lists.vertices) };
}

/** Whether the filled area lies to the right of the contour's direction. This is checked next to its longest line. */
function isAreaOnRight(contour: Contour, contours: Contour[], fillRule: FillRule): boolean {
  let longest = 0;
  let beside = { x: 0, y: 0 };
  for (let at = 2; at < contour.length; at += 2) {
    const fromX = contour[at - 2]!;
    const fromY = contour[at - 1]!;
    const dx = contour[at]! - fromX;
    const dy = contour[at + 1]! - fromY;
    const length = Math.hypot(dx, dy);
    if (length <= longest) continue;
    longest = length;
    beside = { x: fromX + dx / 2 - dy / 1000, y: fromY + dy / 2 + dx / 1000 };
  }
  return contoursContain(contours, fillRule, beside);
}

function strokeArea({ path, fillRule }: StrokedPath, matrix: Matrix, paint: StrokePaint) {
  const toMillimetres = scaling(1 / KIT_UNITS);
  const area = path
    .clone()
    .unArc()
    .closeMeetingEnds()
    .transform(matrixOf(matrix, scaling(KIT_UNITS)));
  const width = (isOneSided(paint) ? 2 : 1) * paint.width * KIT_UNITS;
  const line = area.clone().stroke({ ...paint, width });
  if (!isOneSided(paint)) return { path: line.transform(toMillimetres), fillRule: FillRule.NONZERO };
  const result = boolOp({
    op: paint.alignment === 0 ? BoolOp.INTERSECTION : BoolOp.DIFFERENCE,
    pathInfos: [
      [line.toPathKitCmds(), null, FillRule.NONZERO],
      [area.toPathKitCmds(), null, fillRule],
    ],
    matrix: toKitTransform(toMillimetres),
  });
  return { path: parsePathString(result.dPath), fillRule: result.fillRule };
}
