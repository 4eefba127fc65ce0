import { BoolOp, boolOp } from '../geometry/bool-op';
import { FillRule } from '../geometry/fill-rule';
import { toKitTransform } from '../geometry/kit-paths';
import { matrixOf, scaling } from '../geometry/matrix';
import { type PathData, parsePathString } from '../geometry/path-data';
import type { Matrix } from '../geometry/types';
import { type Triangles, tessellateContours } from '../kit/tessellator';
import { isPaintOpaque } from '../paint/display-style';
import { MM_PER_PT } from '../vocab/constants';
import type { StrokePaint } from '../vocab/display-style';
import { fanTriangles } from './fan';
import { buildContourLine, type TriangleLists } from './line-geometry';
import { type Contour, CURVE_TOLERANCE, outlineOf, transformContours } from './outline';

/** The path kit rounds curves as pixels need it: a millimetre becomes this many of its units. */
const KIT_UNITS = 32;

const NO_TRIANGLES: Triangles = { elements: new Uint32Array(0), vertices: new Float32Array(0) };

export function fillTriangles(contours: Contour[], fillRule: FillRule): Triangles {
  const fan = contours.length === 1 && fanTriangles(contours[0]!);
  if (fan) return fan;
  const readable = contours.filter((contour) => !contour.some(Number.isNaN));
  return tessellateContours({ contours: readable, fillRule }) ?? NO_TRIANGLES;
}

export interface StrokedPath {
  path: PathData;
  /** The path, cut into lines. */
  contours: Contour[];
  fillRule: FillRule;
}

/** The stroke along the path as the matrix makes it, in millimetres and as wide as its paint says. */
export function strokeTriangles(
  { path, contours, fillRule }: StrokedPath,
  matrix: Matrix,
  paint: StrokePaint,
): Triangles {
  const width = paint.width * MM_PER_PT;
  // Lines overlap where a stroke meets itself, which shows in a faint one. And a stroke on one side is cut off at the
  // outline: no line beside it would fit into corners and curves. Both cost ten times as much.
  if (isOneSided(paint) || !isPaintOpaque(paint)) {
    const area = strokeArea(path, fillRule, matrix, { ...paint, width });
    return fillTriangles(outlineOf(area.path, CURVE_TOLERANCE).contours, area.fillRule);
  }
  const lists: TriangleLists = { vertices: [], indices: [] };
  for (const contour of transformContours(contours, matrix)) {
    buildContourLine(contour, { ...paint, width }, lists);
  }
  return { elements: new Uint32Array(lists.indices), vertices: new Float32Array(lists.vertices) };
}

function isOneSided({ alignment }: StrokePaint): boolean {
  return alignment === 0 || alignment === 1;
}

function strokeArea(path: PathData, fillRule: FillRule, matrix: Matrix, paint: StrokePaint) {
  const toMillimetres = scaling(1 / KIT_UNITS);
  const area = path.clone().transform(matrixOf(matrix, scaling(KIT_UNITS)));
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
