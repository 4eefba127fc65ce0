/*
 * Writes coordinates as path text and builds the path data of a hatch from its edges. Each point
 * used is also handed to `onPoint`, through which the caller measures it. Edges of other types are
 * left out.
 */
import type { Point } from '@/canvas/geometry/types';
import type { HatchEntity } from './drawing';

/** Most numbers in the paths have five decimals. Some entities contain the full numbers. */
export const fixed = (value: number) => value.toFixed(5);
export const fixedPair = ({ x, y }: Point) => `${fixed(x)},${fixed(y)}`;

/** Consecutive lines are joined. Splines are treated as cubic curves through their control points. */
export function hatchPathData({ paths, typeOfPath }: HatchEntity, onPoint: (point: Point) => void): string {
  const tokens: string[] = [];
  paths.forEach(({ points = [], controlPoints = [], numberOfControlPoints = [] }, index) => {
    if (typeOfPath[index] === 1 && points.length === 2) {
      points.forEach(onPoint);
      const [from, to] = points.map(fixedPair);
      // Compares the rounded texts, so ends that agree to five decimals join. A line left on its
      // own would enclose no area to fill.
      if (tokens.at(-1) !== `L${from}`) tokens.push(`M${from}`);
      tokens.push(`L${to}`);
    } else if (typeOfPath[index] === 4) {
      numberOfControlPoints.forEach((count, spline) => {
        const polygon = (controlPoints[spline] ?? []).slice(0, count);
        if (polygon.length === 0) return;
        polygon.forEach(onPoint);
        tokens.push(`M${fixedPair(polygon[0]!)}`, ...curveTokens(polygon));
      });
    }
  });
  return tokens.join(' ');
}

function curveTokens(polygon: Point[]): string[] {
  const { length } = polygon;
  // Seven points give curves through points 1 to 3 and 4 to 6. Eight give 1 to 3 and 5 to 7,
  // passing over point 4.
  const isWhole = (length - 1) % 3 === 0;
  const tokens: string[] = [];
  for (let at = 1; at < (isWhole ? length : length - 2); at += isWhole ? 3 : 4) {
    tokens.push(
      `C${polygon
        .slice(at, at + 3)
        .map(fixedPair)
        .join(' ')}`,
    );
  }
  return tokens;
}
