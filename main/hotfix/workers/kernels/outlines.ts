import { BoolOp, boolOp, type PathInfo } from '@/canvas/geometry/bool-op';
import { FillRule } from '@/canvas/geometry/fill-rule';
import { joinContours } from '@/canvas/geometry/join-contours';
import { toKitTransform } from '@/canvas/geometry/kit-paths';
import { PathData, parsePathString } from '@/canvas/geometry/path-data';
import { getOutlinePathSync } from '@/canvas/geometry/path-outline';
import { polygonArea } from '@/canvas/geometry/segments';
import { readSvgShapes } from '@/canvas/geometry/svg-shapes';

const SAME_PLACE = 0.001;

/**
 * The outline around all shapes of an SVG document or of plain path data, as an SVG document with one path. Leaves out areas
 * and holes that are smaller than `smallestArea`.
 */
export function generateOutline(svg: string, offset: number, smallestArea: number): string {
  const { path: whole, fillRule } = unite([svg]);
  if (offset === 0 || whole.commands.length === 0) {
    return toSvg(withoutSmallAreas(whole, smallestArea), fillRule);
  }
  const { outlinePath } = getOutlinePathSync({
    dataSource: whole.toString(),
    fillRules: [fillRule],
    offset: Math.abs(offset),
    dir: [offset > 0 ? 'external' : 'inner'],
    join: 'round',
  });
  if (outlinePath[0] === undefined) throw new Error('The outline could not be computed');
  return toSvg(withoutSmallAreas(parsePathString(outlinePath[0]), smallestArea), FillRule.NONZERO);
}

/** The union of all documents, as a document with one path. */
export function uniteSvgs(svgs: string[]): string {
  const { path, fillRule } = unite(svgs);
  return toSvg(path, fillRule);
}

function unite(svgs: string[]): { path: PathData; fillRule: FillRule } {
  const pathInfos = svgs.flatMap((svg): PathInfo[] =>
    svg.includes('<')
      ? Array.from(readSvgShapes(svg), (shape) => [shape.dPath, toKitTransform(shape.matrix), shape.fillRule])
      : [[svg]],
  );
  const { dPath, fillRule } = boolOp({ op: BoolOp.UNION, pathInfos });
  // A single outline is returned unchanged by the union. If it stayed open, its stroke would have a notch.
  return { path: PathData.fromCommands(joinContours(parsePathString(dPath), SAME_PLACE)), fillRule };
}

function withoutSmallAreas(path: PathData, smallestArea: number): PathData {
  const contours = [...path.iterateContoursAsPathData()];
  return PathData.fromCommands(
    contours
      .filter((contour) => polygonArea(contour.getPoints()) >= smallestArea)
      .flatMap(({ commands }) => commands),
  );
}

function toSvg(path: PathData, fillRule: FillRule): string {
  const { x, y, width, height } = path.getCurveBounds();
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${x} ${y} ${width} ${height}" width="${width}" height="${height}">` +
    `<path d="${path}" fill-rule="${fillRule}"/></svg>`
  );
}
