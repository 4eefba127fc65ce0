/*
 * Measures a filled path by flattening its contours to points, splitting the filled region into
 * triangles and adding up their areas. The tessellator applies the fill rule, so the sum needs no
 * handling of holes.
 */
import { tessellateContours } from '../kit/tessellator';
import type { CurveOptions } from './curve-settings';
import { FillRule } from './fill-rule';
import { parsePathString } from './path-data';
import { polygonArea } from './segments';

/** The area that a path fills. The fill rule decides about overlaps and holes. */
export function pathArea(
  text: string,
  fillRule: FillRule = FillRule.NONZERO,
  options?: CurveOptions,
): number {
  const contours = [...parsePathString(text).iterateContoursAsPathData()].map((contour) =>
    contour.getPoints(options),
  );
  const { elements, vertices } = tessellateContours({ contours, fillRule });
  let area = 0;
  for (let at = 0; at < elements.length; at += 3) {
    const corners = [...elements.slice(at, at + 3)];
    // Each corner indexes a pair in the flat vertex list: corner 3 is at 6 and 7.
    area += polygonArea(corners.flatMap((corner) => [vertices[2 * corner]!, vertices[2 * corner + 1]!]));
  }
  return area;
}
