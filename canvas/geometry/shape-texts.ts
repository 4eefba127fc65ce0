/*
 * Builds the path texts of parametrized shapes. Each entry fills in defaults, converts its
 * parameters to what the geometry functions expect, such as radians and a hole given as a fraction
 * of the outer radius, and passes the result to one of two writers. Shapes with curves and shapes
 * with straight edges get different separators.
 */
import type { PathCommand } from './path-command';
import { POLYGON_PATH_TEXT, polygonCommands, SPACED_PATH_TEXT, writePath } from './path-text';
import { degToRad } from './points';
import { heartPath, regularPolygonPoints, sectorPath, starPoints, trapezoidPoints } from './shapes';
import type { Point } from './types';

/** The parameters of the shapes. `outerRadius` is 0.5 and `innerRadius` 0 by default. */
export interface ShapeParams {
  arc: { outerRadius?: number; innerRadius?: number; startAngle: number; endAngle: number };
  circleRing: { outerRadius?: number; innerRadius?: number };
  regularPolygon: { outerRadius?: number; innerRadius?: number; count: number };
  star: { outerRadius?: number; innerRadius?: number; count: number; innerScale: number };
  trapezoid: { height?: number; top: number; bottom: number };
  heart: { pointiness: number; tilt: number; plumpness: number };
}

const curvesText = (commands: PathCommand[]) => writePath(commands, SPACED_PATH_TEXT);

export function polygonsText(polygons: Point[][]): string {
  // All outlines go into one list of commands, so a polygon and its hole end up in a single text.
  return writePath(
    polygons.flatMap((points) => polygonCommands(points)),
    POLYGON_PATH_TEXT,
  );
}

/** The path text of each shape at unit size, which a component's template scales. */
export const SHAPE_TEXTS: { [S in keyof ShapeParams]: (params: ShapeParams[S]) => string } = {
  // Sectors and rings are centred on the origin, whereas the polygons and stars below lie in a box
  // that begins there.
  arc: ({ outerRadius = 0.5, innerRadius = 0, startAngle, endAngle }) =>
    curvesText(sectorPath(outerRadius, innerRadius / outerRadius, degToRad(startAngle), degToRad(endAngle))),
  circleRing: ({ outerRadius = 0.5, innerRadius = 0 }) =>
    curvesText(sectorPath(outerRadius, innerRadius / outerRadius, 0, 2 * Math.PI)),
  regularPolygon: ({ outerRadius = 0.5, innerRadius = 0, count }) =>
    polygonsText(regularPolygonPoints({ count, ...boxAndHole(outerRadius, innerRadius) })),
  star: ({ outerRadius = 0.5, innerRadius = 0, count, innerScale }) =>
    polygonsText(starPoints({ count, innerScale, ...boxAndHole(outerRadius, innerRadius) })),
  trapezoid: ({ height = 1, top, bottom }) =>
    polygonsText([trapezoidPoints({ width: 1, height, top, bottom })]),
  heart: ({ pointiness, tilt, plumpness }) => curvesText(heartPath(pointiness, tilt, plumpness)),
};

/**
 * Radii of 0.5 and 0.25 become a box of 1 × 1 and a hole factor of 0.5. If both are 0, the factor
 * is NaN, which `withHole` treats as no hole.
 */
function boxAndHole(outerRadius: number, innerRadius: number) {
  return { width: 2 * outerRadius, height: 2 * outerRadius, innerRadius: innerRadius / outerRadius };
}
